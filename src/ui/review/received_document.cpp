/*
 * Gathers what is stored about a received invoice into one ReceivedDocument, lists the newest ones
 * and provides the page that people read. read_received_document() takes the record first, then
 * the files, the parsed invoice, the check and the finance gate, and derives the vendor and the
 * texts from them. A broken invoice does not stop the reading: its reason is kept in the document.
 * draw_received_page() and save_received_page() work with or without a store, and only with one do
 * they leave a trace in the database.
 */
#include "ui/review/received_document.h"

#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/page.h"
#include "einvoice/incoming/stored_checks.h"
#include "einvoice/incoming/vendor_data.h"
#include "foundation/files/file_copy.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/vendor_proposal.h"
#include "pdf/export/pdf_output.h"
#include "sales/files/artifact_store.h"
#include "ui/review/received_texts.h"

#include <algorithm>

namespace orvedo::ui {

namespace fs = std::filesystem;

namespace {

constexpr const char* PDF_SOURCE = "ZUGFERD_PDF";
constexpr size_t LATEST = 10;

const Logger LOG("received_invoices");

void read_invoice(ReceivedDocument& document, const database::SQLiteStore& store)
{
    // A PDF that is there but yields no XML gets the message about the attachment; in the other
    // cases the received file counts as gone.
    if (document.xml.empty()) {
        document.problem = document.is_pdf() && !document.file.empty()
            ? einvoice::NO_ATTACHMENT
            : "Die empfangene Datei ist nicht mehr vorhanden.";
        return;
    }
    try {
        document.invoice
            = std::make_shared<einvoice::ReceivedInvoice>(einvoice::read_invoice_file(document.xml, store));
    } catch (const std::exception& error) {
        // The document is still shown without its invoice, so the reason is kept instead of
        // passing the exception on.
        document.problem = error.what();
    }
}

// The name under which the document was stored stands for a seller whom the invoice does not name.
void propose_vendor(ReceivedDocument& document, const database::SQLiteStore& store)
{
    const parties::Vendors vendors(store);
    if (document.invoice)
        document.vendor = einvoice::vendor_of(*document.invoice);
    if (trimmed(document.vendor.name).empty())
        document.vendor.name = trimmed_at(document.record, "vendor_name_raw");
    const auto assigned = trimmed_at(document.record, "vendor_number");
    // An assigned number wins in both fields. Without one the vendor gets a free number as a
    // proposal, while known_vendor takes what find_vendor() gives for the seller.
    document.vendor.vendor_number = text_or(assigned, parties::free_vendor_number(vendors, document.id));
    document.known_vendor = text_or(assigned, parties::find_vendor(vendors, document.vendor));
}

// The page is there, whether or not the database takes a note of it.
void record_page(const database::SQLiteStore& store, const std::string& id, const fs::path& page)
{
    try {
        einvoice::IncomingDocuments(store).append_incoming_document_event(
            id, "updated", {{"source_type", "EINV_XML"}, {"vis_pdf_path", from_path(page)}});
    } catch (const std::exception& error) {
        LOG.warning("Page of {} not recorded: {}", id, error.what());
    }
}

fs::path stored_page(const std::string& id)
{
    // An artifact path may be known although its file has gone, so the disk is asked too. Callers
    // take the empty path to mean that there is no page yet.
    const auto path = sales::resolve_artifact_path(id, sales::KIND_INCOMING_VIS_PDF);
    return path && is_file(*path) ? *path : fs::path();
}

}

bool ReceivedDocument::is_pdf() const
{
    return text_at(record, "source_type") == PDF_SOURCE;
}

bool is_received_as(const database::SQLiteStore& store, const std::string& id, std::string_view source_type)
{
    const auto record = einvoice::IncomingDocuments(store).get_incoming_document(id);
    return record && to_upper(trimmed_at(*record, "source_type")) == source_type;
}

std::optional<ReceivedDocument> read_received_document(
    const database::SQLiteStore& store, const std::string& id, std::string_view source_type)
{
    const auto record = einvoice::IncomingDocuments(store).get_incoming_document(id);
    if (!record || to_upper(trimmed_at(*record, "source_type")) != source_type)
        return {};
    ReceivedDocument document{.id = id, .record = *record};
    document.file = einvoice::received_file(id, source_type);
    document.xml = einvoice::received_xml(id, source_type);
    document.file_bytes = pdf::file_size(document.file);
    document.xml_bytes = pdf::file_size(document.xml);
    // A PDF is its own page. For XML this stays empty until a page has been drawn and kept.
    document.page = document.is_pdf() ? document.file : stored_page(id);
    // Has to come before propose_vendor(), which takes the seller from the parsed invoice.
    read_invoice(document, store);
    document.check = einvoice::load_check(store, id);
    document.gate = einvoice::read_finance_gate(store, id);
    propose_vendor(document, store);
    document.content = content_text(document);
    document.report = received_report_text(document.check);
    return document;
}

std::vector<ReceivedEntry> read_latest(const database::SQLiteStore& store, std::string_view source_type)
{
    const einvoice::IncomingDocuments documents(store);
    auto records = documents.list_incoming_documents();
    // Filtered before the list is cut, or documents of the other kind would use up places among
    // the ten.
    std::erase_if(records, [&](const Json& record) { return text_at(record, "source_type") != source_type; });
    // Newest first. The times are compared as text, and records with the same time keep the order
    // in which they were listed.
    std::ranges::stable_sort(
        records, std::ranges::greater(), [](const Json& record) { return text_at(record, "created_at"); });
    // The smaller number keeps resize() from adding empty records: 3 stay 3, and 25 become 10.
    records.resize(std::min(records.size(), LATEST));
    std::vector<ReceivedEntry> entries;
    for (const auto& record : records) {
        const auto id = text_at(record, "id");
        // At most one "validated" event is asked for. An invoice without one gets an empty object
        // as meta, and so empty texts for its verdict.
        const auto checks = documents.list_incoming_document_events(id, {"validated"}, 1);
        const auto& meta = checks.empty() ? Json::object() : object_at(checks.front(), "meta");
        entries.push_back({id, text_at(record, "source_filename"), text_at(meta, "status"),
            text_at(meta, "conformance_text"), text_at(meta, "assessment_text")});
    }
    return entries;
}

DrawnReceivedPage draw_received_page(const ReceivedDocument& document, const database::SQLiteStore* store,
    const std::function<bool()>& cancelled)
{
    // A page that is already kept with the document saves the drawing altogether.
    if (auto page = stored_page(document.id); !page.empty())
        return {std::move(page)};
    const auto folder = einvoice::drawing_folder(document.id);
    const auto drawing = folder / "Rechnung.pdf";
    // Without a store the drawing stays in its folder, so a second call can use it again. With a
    // store it is drawn anew and then registered.
    if (!store && is_file(drawing))
        return {drawing};
    fs::create_directories(folder);
    const auto drawn = einvoice::draw_page({.xml = document.xml, .target = drawing, .cancelled = cancelled});
    if (!drawn.ok)
        return {{}, drawn.message};
    if (!store)
        return {drawing};
    const auto kept
        = sales::register_artifact(document.id, sales::KIND_INCOMING_VIS_PDF, "INCOMING", drawing);
    // The drawing is good even if it could not be kept, so the caller gets both the page and the
    // problem.
    if (!kept.ok)
        return {
            drawing, "Die Seite wurde nicht beim Beleg gespeichert: " + text_or(kept.error, kept.error_code)};
    // With an error code remove() does not throw, so a leftover file cannot spoil a page that is
    // already kept. The folder goes only when it is empty.
    std::error_code error;
    fs::remove(drawing, error);
    fs::remove(folder, error); // unless a check is running
    // Asked again because the drawing has just been removed: from here on the kept copy is the
    // page.
    auto page = stored_page(document.id);
    record_page(*store, document.id, page);
    return {std::move(page)};
}

fs::path proposed_page_file(const ReceivedDocument& document)
{
    // Only the stem goes into the proposal: "Rechnung-17.xml" gives "Rechnung-17".
    const auto name = to_path(text_at(document.record, "source_filename"));
    return *pdf::PdfOutputService().choose_save_as_path(
        {.kind = pdf::PdfOutputKind::INCOMING, .context = {{"file_stem", from_path(name.stem())}}});
}

void save_received_page(
    const database::SQLiteStore* store, const std::string& id, const fs::path& page, const fs::path& target)
{
    // The copy comes first: if it throws, the history does not name a file that was never written.
    copy_file_atomic(page, target);
    if (store)
        record_page(*store, id, target);
}

}
