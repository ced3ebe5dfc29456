/*
 * Takes in an XML or PDF file from outside and later has the kept file checked. For taking in, an
 * Intake tests the file, keeps it as an artifact under a fresh id, reads the invoice and writes
 * the record with its first events last; when one of these later steps fails, what was kept under
 * that id is deleted again. Expected failures are thrown as Refused, and guarded turns these and
 * standard exceptions into the error code and message of a ReceivedFile. check_received finds the
 * files by id, has check_files judge them together and stores each outcome by itself.
 */
#include "einvoice/incoming/intake.h"

#include "database/failure_text.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/pdf_steps.h"
#include "einvoice/incoming/reader.h"
#include "einvoice/incoming/stored_checks.h"
#include "einvoice/incoming/view_log.h"
#include "foundation/files/work_folder.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/files/embedded_files.h"
#include "platform/file.h"
#include "sales/files/artifact_store.h"

#include <deque>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("incoming_intake");

constexpr const char* XML_SOURCE = "EINV_XML";
constexpr const char* PDF_SOURCE = "ZUGFERD_PDF";
constexpr const char* DOCUMENT_TYPE = "INCOMING";
constexpr const char* NO_INVOICE = "NO_XML_ATTACHMENT";
constexpr const char* NOT_STORED = "IncomingDoc konnte nicht persistiert werden.";

// Why nothing is stored.
struct Refused {
    std::string code;
    std::string message;
};

// Beside the drawings of documents, since others may draw the same one meanwhile.
fs::path new_work_path()
{
    return drawing_folder(random_uuid());
}

Json to_json(const Number& number)
{
    // An unset amount is stored as null, not as 0.
    return number ? Json(number->to_double()) : Json();
}

// For one file and one call of run. The id is drawn in the constructor, since files are kept under
// it before the record exists. The store and `cancelled` are held by reference and must outlive
// the object.
class Intake {
public:
    Intake(const database::SQLiteStore& store, const fs::path& file, const std::function<bool()>& cancelled)
        : store_(store), documents_(store), file_(file), cancelled_(cancelled),
          name_(from_path(file.filename())), id_(random_uuid())
    {
    }

    ReceivedFile run()
    {
        const auto extension = to_lower(from_path(file_.extension()));
        if (!is_file(file_))
            throw Refused{"file_missing", "Die Datei wurde nicht gefunden: " + name_};
        if (extension != ".xml" && extension != ".pdf")
            throw Refused{"unknown_type", "Eine E-Rechnung ist eine XML- oder PDF-Datei: " + name_};
        if (fs::file_size(file_) == 0)
            throw Refused{"file_empty", "Die Datei ist leer: " + name_};
        if (!holds_files_of(store_))
            throw Refused{
                "not_stored", "Inzwischen ist eine andere Datenbank geöffnet. Bitte erneut versuchen."};
        const WorkFolder work(new_work_path());
        std::string sent_before;
        try {
            // Files first, record second: store_document needs what reading found, and
            // find_sent_before looks the new record up by its id.
            extension == ".xml" ? take_xml() : take_pdf(work.path());
            store_document();
            sent_before = documents_.find_sent_before(id_);
        } catch (...) {
            // Without its record a stored file is of no use.
            documents_.delete_incoming_document(id_);
            throw;
        }
        // An empty status means that there is no verdict yet; check_received provides it. A PDF
        // without an invoice has its own already.
        return {.id = id_,
            .status = has_invoice_ ? "" : NO_INVOICE,
            .message = has_invoice_ ? unread_ : NO_ATTACHMENT,
            .sent_before = sent_before};
    }

private:
    void take_xml()
    {
        source_type_ = XML_SOURCE;
        const Json file{{"xml_file", name_}};
        log_view_step("extract_start", file);
        try {
            const auto document = parse_foreign_xml_file(file_);
            read(document);
            log_view_step("extract_ok", file);
        } catch (const ForeignXmlError& error) {
            log_view_step("extract_error", file, &error);
            // A damaged invoice is kept: the check says where, and its sender must be told.
            if (error.reason != ForeignXmlError::Reason::damaged)
                throw Refused{"xml_refused", error.what()};
        }
        // The file is the invoice itself, so both hashes are the same here.
        digest_ = fingerprint_ = sha256_file(file_).value_or("");
        keep(sales::KIND_XR_XML, file_);
        log_view_event("import_ok", file);
    }

    void take_pdf(const fs::path& work)
    {
        source_type_ = PDF_SOURCE;
        PdfStep extraction(PdfStep::Kind::extract, file_);
        std::optional<pdf::EmbeddedFile> xml;
        try {
            xml = pdf::read_embedded_invoice(file_, cancelled_);
        } catch (const pdf::UnreadablePdf& error) {
            throw Refused{"pdf_refused", error.what()};
        }
        digest_ = sha256_file(file_).value_or("");
        // Kept before the outcome is looked at, so that a PDF without an invoice is stored too.
        // Its fingerprint stays empty, and store_document uses the digest instead.
        keep(sales::KIND_INCOMING_PDF_RAW, file_);
        has_invoice_ = xml.has_value();
        if (!has_invoice_)
            return extraction.end({.document_id = id_, .error_code = "no_xml_attachment"});
        // Of the embedded XML alone: the same bytes sent as a plain XML file give the same
        // fingerprint, though the digest of the PDF differs.
        fingerprint_ = sha256_hex(xml->content);
        const auto extracted = work / "invoice.xml";
        platform::write_file_atomic(extracted, xml->content);
        keep(sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED, extracted);
        record_kept_pdf(id_, {file_, digest_}, {extracted, fingerprint_});
        try {
            read(parse_foreign_xml(xml->content));
        } catch (const ForeignXmlError& error) {
            LOG.warning("Eingebettete Rechnung nicht gelesen: {}", error.what());
            unread_ = error.what();
        }
        extraction.end(
            {.document_id = id_, .attachment = xml->name, .guideline_id = invoice_.invoice.specification});
    }

    void read(const XmlDocument& document)
    {
        try {
            invoice_ = read_invoice(document, store_);
        } catch (const ForeignXmlError&) {
            // Left to the caller, since take_xml refuses the file for some reasons while take_pdf
            // keeps it and notes the text. The handler below would treat it as a file without an
            // invoice.
            throw;
        } catch (const XmlError& error) {
            LOG.info("Datei ohne Rechnung: {}", error.what());
            unread_ = error.what();
        }
    }

    void keep(const char* kind, const fs::path& file)
    {
        const auto kept = sales::register_artifact(id_, kind, DOCUMENT_TYPE, file);
        // A refusal here ends the intake, and run then deletes what was kept before under this id.
        if (!kept.ok)
            throw Refused{"not_stored",
                fmt::format(
                    "Die Datei konnte nicht gespeichert werden: {}", text_or(kept.error, kept.error_code))};
    }

    void store_document()
    {
        const auto& invoice = invoice_.invoice;
        const auto& totals = invoice.totals;
        const auto& other = invoice_.other_side();
        // Each sum falls back on its neighbour: with no gross sum and 119.00 due, amount_gross and
        // amount_payable are both made from the 119.00.
        const auto either = [&](const Number& first, const Number& second) {
            return to_json(invoice_.booked(first ? first : second));
        };
        const auto one_line = [](const std::string& text) { return text_or_null(collapse_blanks(text)); };
        std::vector<std::pair<std::string, Json>> events
            = {{"captured", {{"source_type", source_type_}, {"source_filename", name_}}},
                {"updated",
                    {{"source_type", source_type_}, {"invoice_number", collapse_blanks(invoice.number)}}}};
        // get_latest_incoming_validation_status finds this verdict; since it is not GREEN, the
        // document cannot be released for finance.
        if (!has_invoice_) // no check could say more
            events.push_back({"validated",
                {{"source", "zugferd_incoming_widget"}, {"status", NO_INVOICE},
                    {"validation_status", NO_INVOICE}, {"intake_status", NO_INVOICE},
                    {"error_code", "no_xml_attachment"}, {"message", NO_ATTACHMENT}}});
        // A file whose invoice could not be read still gets a record: today as its date, EUR as
        // its currency, and null for the missing number and name.
        documents_.add_incoming_document(
            {{"id", id_}, {"source_type", source_type_}, {"doc_kind", "INCOMING_INVOICE"},
                {"status", "CAPTURED"}, {"invoice_number", one_line(invoice.number)},
                {"invoice_date", text_or(invoice.issue_date, to_iso(today()))},
                {"due_date", text_or_null(invoice.due_date)},
                {"vendor_name_raw", one_line(text_or(other.name, other.trading_name))},
                {"currency", text_or(trimmed(invoice.currency), "EUR")},
                {"amount_gross", either(totals.gross, totals.due)},
                {"amount_payable", either(totals.due, totals.gross)},
                {"amount_net", either(totals.net, totals.lines)},
                {"amount_tax", to_json(invoice_.booked(totals.vat))}, {"source_sha256", digest_},
                {"doc_fingerprint", text_or(fingerprint_, digest_)}, {"source_filename", name_},
                {"note", "Import: " + name_ + (invoice_.is_own_sale ? " (Ihr Umsatz, keine Ausgabe)" : "")}},
            events);
    }

    const database::SQLiteStore& store_;
    IncomingDocuments documents_;
    fs::path file_;
    const std::function<bool()>& cancelled_;
    std::string name_;
    std::string id_;
    const char* source_type_ = XML_SOURCE;
    std::string digest_;
    std::string fingerprint_; // of the invoice itself
    bool has_invoice_ = true; // a PDF may be without
    ReceivedInvoice invoice_;
    std::string unread_; // German: why nothing is known of it
};

// Refused is not derived from std::exception and needs its own handler. Its message is passed on
// as it is, while another failure is logged and its description put in brackets after the given
// sentence. The id is the one that a failed result shall carry.
template <class Work>
ReceivedFile guarded(const std::string& id, const char* failure, Work work)
{
    try {
        return work();
    } catch (const Refused& refusal) {
        return {id, {}, refusal.code, refusal.message};
    } catch (const std::exception& error) {
        LOG.error("Eingang: {}", error.what());
        return {id, {}, "not_stored", fmt::format("{} ({})", failure, database::describe_failure(error))};
    }
}

fs::path existing_artifact(const std::string& id, std::string_view kind)
{
    const auto path = sales::resolve_artifact_path(id, kind);
    return path && is_file(*path) ? *path : fs::path();
}

}

fs::path received_file(const std::string& id, std::string_view source_type)
{
    return existing_artifact(
        id, source_type == PDF_SOURCE ? sales::KIND_INCOMING_PDF_RAW : sales::KIND_XR_XML);
}

fs::path received_xml(const std::string& id, std::string_view source_type)
{
    // For a PDF without an invoice this is empty, while received_file can still find the PDF. For
    // a plain XML both give the same file.
    return existing_artifact(
        id, source_type == PDF_SOURCE ? sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED : sales::KIND_XR_XML);
}

ReceivedFile take_in(const std::shared_ptr<database::SQLiteStore>& store, const fs::path& file,
    const std::function<bool()>& cancelled)
{
    // Chooses the sentence for an unexpected failure, nothing more; Intake tests the type itself.
    // The id stays empty on failure, because no document is there to name.
    const bool is_xml = to_lower(from_path(file.extension())) == ".xml";
    return guarded({},
        is_xml ? "Incoming-XML konnte nicht in der Inbox persistiert werden. Bitte Logs prüfen." : NOT_STORED,
        [&] { return Intake(*store, file, cancelled).run(); });
}

ReceivedFile check_received(const std::shared_ptr<database::SQLiteStore>& store, const std::string& id,
    const std::function<bool()>& cancelled)
{
    return check_received(store, std::vector{id}, cancelled).front();
}

std::vector<ReceivedFile> check_received(const std::shared_ptr<database::SQLiteStore>& store,
    const std::vector<std::string>& ids, const std::function<bool()>& cancelled)
{
    std::vector<ReceivedFile> results;
    // These must live until the last loop is through, since the reports of the checks are written
    // into them. Each document has a folder of its own, so that reports do not meet.
    std::deque<WorkFolder> folders;
    std::vector<FileToCheck> files;
    // A document whose file is gone has a result but no entry in files. For ids A, B, C with B
    // missing, files holds A and C and places holds 0 and 2, so the second check goes to the third
    // result.
    std::vector<size_t> places; // of the files among the results
    for (const auto& id : ids)
        results.push_back(guarded(id, NOT_STORED, [&] {
            const auto document = IncomingDocuments(*store).get_incoming_document(id);
            const auto file = document ? received_file(id, text_at(*document, "source_type")) : fs::path();
            if (file.empty())
                throw Refused{"file_missing", "Die empfangene Datei ist nicht mehr vorhanden."};
            const auto stem = from_path(to_path(text_at(*document, "source_filename")).stem());
            const auto& work = folders.emplace_back(new_work_path()).path();
            files.push_back(
                {file, {.folder = work, .name = safe_segment(stem, "Rechnung"), .cancelled = cancelled}});
            // Runs before push_back adds this document's result, so the size is the index that the
            // result will get.
            places.push_back(results.size());
            return ReceivedFile{.id = id};
        }));
    const auto checks = check_files(files);
    for (size_t i = 0; i < checks.size(); ++i) {
        auto& result = results[places[i]];
        // Stored one by one: when store_check throws a standard exception, this result turns into
        // "not_stored" and the loop goes on with the others.
        result = guarded(result.id, NOT_STORED, [&] {
            store_check(*store, result.id, checks[i]);
            return ReceivedFile{result.id, checks[i].status, checks[i].error_code, checks[i].message};
        });
    }
    return results;
}

}
