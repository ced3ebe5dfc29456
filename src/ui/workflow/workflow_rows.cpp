/*
 * Turns stored documents into the records of the workflow list in three steps. read_stock collects
 * the documents with their marks, keep_fitting picks those that pass the filter, and build_rows
 * makes a Json record of each. The stock is the costly part and does not depend on the filter, so
 * one stock can serve many filters. The order set in read_stock is kept by the later steps.
 */
#include "ui/workflow/workflow_rows.h"

#include "foundation/log.h"
#include "foundation/time.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/worth/document_list.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::ArchiveRow;
using sales::DocumentType;

const Logger LOG("workflow");

constexpr const char* NOTHING = "—";
// As many as build_row appends: 13 members of the document, 7 marks with 2 members each and 3 for
// dunning. Raise it with each new member, or the row's storage is moved while it is being filled.
constexpr size_t ROW_MEMBERS = 30;
constexpr int DUE_SERIES_COUNTED = 50;

// A failure here gives 0 and a debug line, so that series which cannot be read do not cost the
// user the whole list.
int count_due_series(const database::SQLiteStore& store)
{
    try {
        return static_cast<int>(sales::Series(store).list_due_series_templates(DUE_SERIES_COUNTED).size());
    } catch (const std::exception& error) {
        LOG.debug("Fällige Serien nicht gelesen: {}", error.what());
        return 0;
    }
}

bool is_within(const ArchiveRow& row, const WorkflowFilter& filter)
{
    // ISO days compare correctly as text, so the bounds need no parsing. A date that cannot be
    // parsed falls back to its first ten characters: "2024-03-05T10:15" becomes "2024-03-05". An
    // empty day fails as soon as either bound is set; the upper one has to test for it, since an
    // empty text sorts before every day.
    const auto date = parse_date(row.date);
    const auto day = date ? to_iso(*date) : row.date.substr(0, 10);
    const auto amount = signed_amount(row, row.gross); // as the list shows it
    return (filter.date_from.empty() || day >= filter.date_from)
        && (filter.date_to.empty() || (!day.empty() && day <= filter.date_to))
        && (!filter.amount_from || amount >= *filter.amount_from)
        && (!filter.amount_to || amount <= *filter.amount_to);
}

// Members are only appended, none is looked for: a hundred thousand rows are built at a time.
using Members = Json::object_t;

// The count decides between mark and dash and is also the value to sort by. The row makes its own
// string of the mark, so a temporary text may be passed.
void add_mark(Members& row, const char* column, const char* sort_column, std::string_view mark, int count)
{
    row.emplace_back(column, count > 0 ? mark : NOTHING);
    row.emplace_back(sort_column, count);
}

void add_marks(Members& row, const sales::DocumentMarks& marks)
{
    add_mark(row, "link", "link_sort", "🔗", marks.has_links);
    add_mark(row, "attachments", "attachments_sort",
        marks.attachments > 0 ? fmt::format("📎 {}", marks.attachments) : "", marks.attachments);
    add_mark(row, "pdf", "pdf_sort", "✓", marks.files.pdf);
    add_mark(row, "xrxml", "xrxml_sort", "✓", marks.files.xml);
    add_mark(row, "zugpdf", "zugpdf_sort", "✓", marks.files.zugferd_hybrid_pdf);
    add_mark(row, "zugxml", "zugxml_sort", "✓", marks.files.zugferd_xml);
    add_mark(row, "series", "series_sort", "Ja", marks.has_series);
}

// Returns a reference into invoices or to the static empty mark, so invoices must outlive the
// result. Other types are not looked up: an offer with the same id as an invoice must not take
// over its mark.
const finance::InvoiceMark& mark_of(const ArchiveRow& document, const finance::InvoiceMarks& invoices)
{
    static const finance::InvoiceMark NO_MARK;
    const auto found
        = document.doc_type == DocumentType::INVOICE ? invoices.find(document.id) : invoices.end();
    return found == invoices.end() ? NO_MARK : found->second;
}

Json build_row(
    const ArchiveRow& document, const sales::DocumentMarks& marks, const finance::InvoiceMarks& invoices)
{
    const auto& mark = mark_of(document, invoices);
    const auto shown_status = mark.shown_status(document.status);
    const auto amount = signed_amount(document, document.gross);
    Json record = Json::object();
    // Gives direct access to the container inside the record. It works because record was made an
    // object just before; on a null value get_ref would throw.
    auto& row = record.get_ref<Members&>();
    row.reserve(ROW_MEMBERS);
    row.emplace_back("id", document.id);
    row.emplace_back("snapshot_id", document.snapshot_id);
    row.emplace_back("doc_type", document.doc_type);
    row.emplace_back("type",
        document.doc_type == DocumentType::INVOICE ? sales::get_invoice_variant_label_de(document.variant)
                                                   : sales::get_doc_type_label(document.doc_type));
    row.emplace_back("number", document.number);
    row.emplace_back("customer", document.customer.empty() ? "Unbekannt" : document.customer);
    row.emplace_back("customer_number", document.customer_number);
    row.emplace_back("date", document.date);
    // For 1234.5 and EUR this is "1234.50 EUR"; the bare number follows as amount_raw for sorting.
    row.emplace_back("amount", fmt::format("{:.2f} {}", amount, document.currency));
    row.emplace_back("amount_raw", amount);
    row.emplace_back("status", sales::get_status_label(shown_status));
    row.emplace_back("status_shown", shown_status);
    row.emplace_back("status_raw", document.status);
    add_marks(row, marks);
    row.emplace_back("dunning", mark.dunning_code());
    row.emplace_back("dunning_sort", document.doc_type == DocumentType::INVOICE ? mark.dunning_order() : -1);
    row.emplace_back("dunning_date", mark.dunning.last_date);
    return record;
}

}

DocumentStock read_stock(const sales::SalesRepository& repository, const database::SQLiteStore* store,
    shared_db::SharedCacheService* cache)
{
    DocumentStock stock;
    stock.stamp = sales::stamp_for_view(repository); // first: a later write reads it all again
    stock.documents = sales::list_for_view(repository, cache, DocumentType::INVOICE);
    if (store) {
        // At this point the stock holds nothing but invoices, so the marks are read for these
        // alone. Offers and confirmations join below.
        stock.invoices = finance::read_invoice_marks(*store, stock.documents);
        stock.due_series = count_due_series(*store);
    }
    for (const char* type : {DocumentType::OFFER, DocumentType::OC})
        std::ranges::move(sales::list_for_view(repository, cache, type), std::back_inserter(stock.documents));
    if (store) {
        // Replaced here and not in build_row, so that the filter and the rows work with the same
        // customer name.
        const parties::CustomerLabels labels(*store);
        for (auto& document : stock.documents)
            document.customer = labels.label(document.customer_number, document.customer);
    }
    // Has to wait until all three types are in the list, as each was read separately.
    sales::sort_by_last_change(stock.documents);
    stock.marks = sales::read_document_marks(repository);
    return stock;
}

std::vector<ArchiveRow> keep_fitting(const DocumentStock& stock, const WorkflowFilter& filter)
{
    // The status passed to is_found is the shown one, so a filter agrees with what the user sees.
    // Copying keeps the order of the stock, and no second sort is needed.
    std::vector<ArchiveRow> fitting;
    std::ranges::copy_if(stock.documents, std::back_inserter(fitting), [&](const ArchiveRow& row) {
        return (filter.doc_type.empty() || row.doc_type == filter.doc_type)
            && is_found(row, filter.archive, mark_of(row, stock.invoices).shown_status(row.status))
            && is_within(row, filter);
    });
    return fitting;
}

std::vector<Json> build_rows(const std::vector<ArchiveRow>& documents, const sales::DocumentMarksIndex& marks,
    const finance::InvoiceMarks& invoices)
{
    static const sales::DocumentMarks NO_MARKS;
    std::vector<Json> rows;
    rows.reserve(documents.size());
    for (const auto& document : documents) {
        // Type and id together form the key. A document without an entry gets the static empty
        // marks, hence dashes in those columns.
        const auto found = marks.find({document.doc_type, document.id});
        rows.push_back(build_row(document, found == marks.end() ? NO_MARKS : found->second, invoices));
    }
    return rows;
}

}
