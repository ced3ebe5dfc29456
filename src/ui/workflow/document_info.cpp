/*
 * Gathers what the panel shows of one list row: text lines, links, attachments and papers.
 * read_document_info() loads the document once and takes the source numbers from it, while
 * amounts, date and status come from the row as they stand there. The series line is read through
 * the store and the rest through the repository, by type and id. A failure with the series or the
 * attachments is caught and leaves the other parts intact; exceptions from the document, the links
 * or the papers reach the caller.
 */
#include "ui/workflow/document_info.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/store/document_reader.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("workflow");

constexpr const char* NOTHING = "—";
constexpr int RUNS_READ = 10;
constexpr size_t MOST_DRAFTS = 4;

std::string or_nothing(const std::string& text)
{
    return text_or(text, NOTHING);
}

// The common reference wins. Only without it does the type decide: an OC has its own field, and
// every other type is looked up under "invoice".
std::string source_offer(const Json& document, const std::string& type)
{
    const auto number = trimmed_at(document, "reference.source_offer_id");
    if (!number.empty())
        return number;
    return trimmed_at(document, type == DocumentType::OC ? "oc.offer_number" : "invoice.offer_number");
}

// Of a cancellation, correction or credit note: what it refers to.
std::string source_invoice(const Json& document)
{
    return trimmed(first_text(document, {"reference.source_invoice_id", "invoice.preceding_number"}));
}

std::string dunning_details(const Json& row)
{
    const auto date = text_at(row, "dunning_date");
    return text_at(row, "dunning") + (date.empty() ? "" : " | letzte Mahnung: " + date);
}

// What the series has drafted last, newest first.
std::string describe_drafts(const database::Records& runs)
{
    std::vector<std::string> drafts;
    // Runs that failed or made no document are passed over, so fewer drafts than runs may remain.
    for (const Json& run : runs)
        if (text_at(run, "status") == "created" && flag_at(run, "created_doc_id"))
            drafts.push_back(text_at(run, "created_doc_id"));
    if (drafts.empty())
        return "-";
    // With six drafts, left_out is 2, four stay, and the text becomes "a -> b -> c -> d -> ...
    // (+2)". Up to four drafts are shown without the ending.
    const auto left_out = drafts.size() > MOST_DRAFTS ? drafts.size() - MOST_DRAFTS : 0;
    drafts.resize(drafts.size() - left_out);
    return join(drafts, " -> ") + (left_out > 0 ? fmt::format(" -> ... (+{})", left_out) : "");
}

std::string describe_series(const sales::Series& all, const Json& series)
{
    const auto id = as_int(get(series, "id"));
    auto text = fmt::format("Vorlage: Ja (ID {}, {})\nNächster Termin: {}", id,
        flag_at(series, "active") ? "aktiv" : "pausiert", text_or(text_at(series, "next_due_date"), "-"));
    // One reading serves both lines below. The last run is the first record whatever its status,
    // so it may be one that describe_drafts() leaves out.
    const auto runs = all.list_series_runs(id, RUNS_READ);
    if (!runs.empty())
        text += fmt::format("\nLetzter Lauf: {} ({})", text_or(text_at(runs[0], "run_date"), "-"),
            text_or(to_lower(trimmed_at(runs[0], "status")), "-"));
    return text + "\nFolgebelege: " + describe_drafts(runs);
}

// Without a store, without a template and after an error the text is the same; only the error is
// logged.
std::string read_series(const database::SQLiteStore* store, const std::string& type, const std::string& id)
{
    constexpr const char* NO_SERIES = "Keine Serienvorlage";
    if (!store)
        return NO_SERIES;
    try {
        const sales::Series all(*store);
        const auto series = all.get_series_template_by_source(type, id);
        return series ? describe_series(all, *series) : NO_SERIES;
    } catch (const std::exception& error) {
        LOG.warning("Serie nicht gelesen: {}", error.what());
        return NO_SERIES;
    }
}

}

DocumentInfo read_document_info(
    const sales::SalesRepository& repository, const database::SQLiteStore* store, const Json& row)
{
    const auto type = text_at(row, "doc_type");
    const auto id = text_at(row, "id");
    // A document that can't be found becomes an empty object, so the lines taken from the row
    // still appear.
    const auto document = repository.load_document(type, id).value_or(Json::object());
    DocumentInfo info;
    info.row = row;
    info.lines = {
        {"Dokument:", text_at(row, "type") + " " + text_at(row, "number")},
        {"Status:", text_at(row, "status")},
        {"Mahn:", dunning_details(row)},
        {"Kunde:", text_at(row, "customer")},
        {"Datum:", text_at(row, "date")},
        {"Betrag:", text_at(row, "amount")},
        {"Quelle Angebot:", or_nothing(source_offer(document, type))},
        {"Quelle AB:", or_nothing(trimmed_at(document, "reference.source_oc_id"))},
        {"Quelle Rechnung:", or_nothing(source_invoice(document))},
        {"Serie:", read_series(store, type, id)},
    };
    info.links = repository.list_document_links(type, id);
    // If the second source throws, the attachments already read from the repository stay in the
    // list beside the error text.
    try {
        info.attachments = repository.list_document_attachments(type, id);
        for (auto& attachment : sales::attachments_in_document(document, get_document_attachments_root()))
            info.attachments.push_back(std::move(attachment));
    } catch (const std::exception& error) {
        info.attachments_error = error.what();
    }
    info.papers = sales::find_papers(repository, type, id, text_at(document, "meta.snapshot_id"));
    return info;
}

}
