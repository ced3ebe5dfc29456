/*
 * Reads the invoices for the archive list and describes the columns that show them. read_archive()
 * joins the invoice list, the finance marks and the flags of the stored files by invoice ID,
 * filters the result and has build_row() turn each remaining invoice into a flat JSON row.
 * archive_columns() picks its values out of these rows by member name, so a member renamed on one
 * side has to be renamed on the other.
 */
#include "ui/archive/archive_rows.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/document_marks.h"
#include "sales/worth/document_list.h"
#include "sales/worth/preceding.h"
#include "ui/widgets/lists/shared_columns.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::ui {

namespace {

using sales::ArchiveRow;
using sales::DocumentStatus;

const Logger LOG("archive");

// As many as build_row() appends, so that the storage for a row is reserved once; raise it along
// with a new member.
constexpr size_t ROW_MEMBERS = 19;
constexpr size_t YEAR = 4;

// Numbers and codes go in beside their texts, because the texts sort badly: "1000.00 EUR" would
// come before "99.50 EUR". `status_raw` keeps the stored status, `status_shown` what the finance
// mark makes of it.
Json build_row(const ArchiveRow& invoice, const sales::ArtifactFlags& files, const finance::InvoiceMark& mark)
{
    const auto shown_status = mark.shown_status(invoice.status);
    const auto amount = signed_amount(invoice, invoice.gross);
    // Appended one by one, which is faster by far than a list in braces.
    Json record = Json::object();
    // emplace_back does not look for a key that is there already, so each name may be appended
    // once only.
    auto& row = record.get_ref<Json::object_t&>();
    row.reserve(ROW_MEMBERS);
    row.emplace_back("id", invoice.id);
    row.emplace_back("doc_type", sales::DocumentType::INVOICE);
    row.emplace_back("snapshot_id", invoice.snapshot_id);
    row.emplace_back("number", invoice.number);
    row.emplace_back("date", invoice.date);
    row.emplace_back("due_date", invoice.due_date);
    row.emplace_back("customer", invoice.customer);
    row.emplace_back("amount", fmt::format("{:.2f} {}", amount, invoice.currency));
    row.emplace_back("amount_raw", amount);
    row.emplace_back("status", sales::get_status_label(shown_status));
    row.emplace_back("status_shown", shown_status);
    row.emplace_back("status_raw", invoice.status);
    row.emplace_back("pay", mark.payment_mark());
    row.emplace_back("dun", mark.dunning_code());
    row.emplace_back("dun_sort", mark.dunning_order());
    row.emplace_back("pdf", files.pdf);
    row.emplace_back("xrxml", files.xml);
    row.emplace_back("zugpdf", files.zugferd_hybrid_pdf);
    row.emplace_back("zugxml", files.zugferd_xml);
    return record;
}

// Codes not listed here, the empty one included, stay in the normal tone.
Tone payment_tone(const std::string& code)
{
    if (code == "PAID")
        return Tone::success;
    if (code == "PART")
        return Tone::warning;
    return code == "OVER" ? Tone::danger : Tone::normal;
}

}

ArchiveListing read_archive(const sales::SalesRepository& repository, const database::SQLiteStore* store,
    shared_db::SharedCacheService* cache, const ArchiveChoice& choice)
{
    ArchiveListing listing;
    listing.stamp = sales::stamp_for_view(repository); // first: a later write reads it all again
    auto invoices = sales::list_for_view(repository, cache, sales::DocumentType::INVOICE);
    finance::InvoiceMarks marks;
    // Without a store the invoices keep the customer names they came with and get default marks.
    // The labels go in before the filter runs, so it is given the names that the list shows.
    if (store) {
        marks = finance::read_invoice_marks(*store, invoices);
        const parties::CustomerLabels labels(*store);
        for (auto& invoice : invoices)
            invoice.customer = labels.label(invoice.customer_number, invoice.customer);
    }
    const auto files = sales::read_document_marks(repository);

    std::set<std::string, std::greater<>> years;
    sales::ArchiveFilter filter;
    filter.year = choice.year;
    filter.search = choice.search;
    // An empty choice stands for both statuses of the archive, not for every status there is.
    filter.status = choice.status.empty()
        ? std::vector<std::string>{DocumentStatus::FINAL, DocumentStatus::ARCHIVED}
        : std::vector{choice.status};
    sales::sort_by_last_change(invoices);
    for (const auto& invoice : invoices) {
        // Before the filter, so that choosing 2023 does not take 2024 out of the years on offer.
        if (invoice.date.size() >= YEAR)
            years.insert(invoice.date.substr(0, YEAR));
        if (!sales::archive_filter_matches(invoice, filter))
            continue;
        // The ID is the key to the files, the marks and the later actions on a row.
        if (invoice.id.empty()) {
            LOG.warning("Rechnung ohne ID nicht gezeigt: {}", invoice.number);
            continue;
        }
        const auto papers = files.find({sales::DocumentType::INVOICE, invoice.id});
        const auto mark = marks.find(invoice.id);
        listing.rows.push_back(
            build_row(invoice, papers == files.end() ? sales::ArtifactFlags() : papers->second.files,
                mark == marks.end() ? finance::InvoiceMark() : mark->second));
    }
    listing.years.assign(years.begin(), years.end());
    return listing;
}

std::vector<ColumnDef> archive_columns()
{
    // The accessor keeps the bare pointer and is called after this function has returned: pass
    // string literals only.
    const auto sorted_by = [](ColumnDef column, const char* member) {
        column.sort_accessor = [member](const Json& row) { return get(row, member); };
        return column;
    };
    const auto centred = [](const char* id, const char* label) {
        return ColumnDef{.id = id, .label = label, .anchor = Anchor::center};
    };
    auto status = centred("status", "Status");
    status.is_main = true;
    // The tone and the sort order follow the code, while the text is the label from `status`.
    status.chip = [](const Json& row) { return document_status_tone(to_qt(text_at(row, "status_shown"))); };
    auto payment = centred("pay", "Zahlung");
    payment.is_main = true;
    payment.mark = [](const Json& row) { return payment_tone(text_at(row, "pay")); };
    return {
        {.id = "number", .label = "Nummer", .is_main = true},
        {.id = "date", .label = "Datum", .is_second = true},
        {.id = "customer", .label = "Kunde", .stretch = true, .is_main = true},
        sorted_by(
            {.id = "amount", .label = "Betrag", .anchor = Anchor::right, .is_main = true}, "amount_raw"),
        sorted_by(std::move(status), "status_shown"),
        std::move(payment),
        dunning_column("dun", "dun_sort"),
        tick_column("pdf", "PDF"),
        tick_column("xrxml", "XR-XML"),
        tick_column("zugpdf", "ZUG-PDF/A"),
        tick_column("zugxml", "ZUG-XML"),
    };
}

}
