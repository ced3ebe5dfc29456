/*
 * Keeps received documents and the log of their events in SQLite, and derives from that log
 * whether an invoice is valid and released. The helpers write_document and write_event take an
 * open database, so that add_incoming_document can put both into one transaction. The derived
 * state is read in two ways, for one document through list_incoming_document_events and for all at
 * once through read_finance_gates and GateReader. Both share validation_result, acceptance_state,
 * the newest-first order and the limit of twenty validation events, and must go on agreeing.
 * Deleting clears the rows in a transaction first and the files afterwards.
 */
#include "einvoice/incoming/incoming_documents.h"

#include "database/store_sql.h"
#include "finance/bank/payment_link.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <unordered_map>

namespace orvedo::einvoice {

using namespace database;

namespace {

const Logger LOG("incoming_documents");

const std::vector<std::string> VALIDATION_EVENTS
    = {"validated", "validation_completed", "incoming_validated"};
const std::vector<std::string> ACCEPTANCE_EVENTS = {"accepted_for_finance", "rejected_for_finance"};
constexpr size_t VALIDATIONS_READ = 20;

struct Column {
    const char* name;
    const char* fallback = nullptr; // for a record that lacks the member
};
constexpr Column DOCUMENT_COLUMNS[] = {{"source_type", "OTHER_FILE"}, {"doc_kind", "OTHER"},
    {"status", "CAPTURED"}, {"vendor_number"}, {"vendor_name_raw"}, {"invoice_number"}, {"invoice_date"},
    {"due_date"}, {"currency", "EUR"}, {"amount_gross"}, {"amount_payable"}, {"amount_net"}, {"amount_tax"},
    {"source_sha256"}, {"doc_fingerprint"}, {"note"}};

// Without its folder, whichever system wrote the path.
Json file_name_of(const Json& source_filename)
{
    const auto path = trimmed(as_text(source_filename));
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the whole text is
    // the name. "C:\Post\r1.xml" gives "r1.xml"; a path that ends in a slash leaves no name and
    // gives null.
    const auto name = trimmed(path.substr(path.find_last_of("/\\") + 1));
    return text_or_null(name);
}

Json parsed_meta(const Json& event)
{
    auto meta = parse_json(text_at(event, "meta_json"));
    return meta && meta->is_object() ? std::move(*meta) : Json::object();
}

// What a validation event says; empty when it decides nothing.
std::string validation_result(const Json& meta)
{
    // The first key with a known word decides and other words are passed over, so {"status":
    // "done", "result": "green"} gives GREEN.
    for (const auto* key : {"status", "validation_status", "intake_status", "overall_status", "result"}) {
        const auto word = to_upper(trimmed_at(meta, key));
        if (word == "RED" || word == "GREEN" || word == "YELLOW" || word == "NO_XML_ATTACHMENT")
            return word;
    }
    if (to_lower(trimmed_at(meta, "error_code")) == "no_xml_attachment")
        return "NO_XML_ATTACHMENT";
    if (get(meta, "failed_asserts").is_number() && number_at(meta, "failed_asserts") > 0)
        return "RED";
    // An absent pdfa_ok does not stand in the way of GREEN, since the PDF/A check may not have
    // run. The two other flags must be true; if one is not, the result is empty and the caller
    // goes on to an older event.
    const bool pdfa_ok = is_missing(meta, "pdfa_ok") || flag_at(meta, "pdfa_ok");
    return flag_at(meta, "xsd_ok") && flag_at(meta, "schematron_ok") && pdfa_ok ? "GREEN" : "";
}

std::string acceptance_state(std::string_view event_type)
{
    return event_type == "accepted_for_finance" ? ACCEPTED_FOR_FINANCE
        : event_type == "rejected_for_finance"  ? REJECTED_FOR_FINANCE
                                                : PENDING_ACCEPTANCE;
}

// Reads the events of one document newest first.
struct GateReader {
    std::string acceptance;
    std::string validation;
    size_t validations = 0;
    bool was_released = false;

    // Depends on the order: the first decision and the first validation with a result stay, and
    // older events do not replace them. When a rejection is followed by an older release,
    // acceptance says rejected while was_released becomes true.
    void add(const Json& event)
    {
        const auto type = text_at(event, "event_type");
        if (std::ranges::find(ACCEPTANCE_EVENTS, type) != ACCEPTANCE_EVENTS.end()) {
            if (acceptance.empty())
                acceptance = acceptance_state(type);
            was_released |= type == "accepted_for_finance";
        } else if (validation.empty() && validations++ < VALIDATIONS_READ) {
            // The counter runs while nothing is decided, so a twenty-first event is not read, just
            // as get_latest_incoming_validation_status asks for twenty.
            validation = validation_result(parsed_meta(event));
        }
    }
    FinanceGate gate() const { return {text_or(acceptance, PENDING_ACCEPTANCE), validation, was_released}; }
};

// Rows of a shared database name these files: nothing outside the artifacts is touched.
void remove_artifact_file(const std::filesystem::path& root, const std::filesystem::path& path)
{
    const auto file = platform::is_absolute_path(path) ? path : root / path;
    // An empty path would name the root itself. Directories stay, since only a regular file is
    // removed.
    if (!path.empty() && is_inside(file, root) && std::filesystem::is_regular_file(file))
        std::filesystem::remove(file);
}

// The document is gone already; a file that stays behind is no reason to report a failure.
template <class Remove>
void try_to_remove(Remove remove)
{
    try {
        remove();
    } catch (const std::exception& error) {
        LOG.warning("file of a deleted document stays: {}", error.what());
    }
}

void write_document(SQLite::Database& db, const Json& document)
{
    const auto id = text_at(document, "id");
    if (id.empty())
        throw StoreError("id is required");
    auto row = Json::object();
    // Each listed column is set on an update too, so a document that lacks currency puts EUR over
    // the stored one. To write a few columns alone there is change_incoming_document.
    for (const auto& [name, fallback] : DOCUMENT_COLUMNS)
        row[name] = fallback && is_missing(document, name) ? Json(fallback) : get(document, name);
    const auto file_name = file_name_of(get(document, "source_filename"));
    // Left out of the row when there is none, so an update keeps the stored file name, unlike the
    // columns above.
    if (!file_name.is_null())
        row["source_filename"] = file_name;
    if (!query_value(db, "SELECT 1 FROM incoming_documents WHERE id = ?", {id}).is_null()) {
        update_row(db, "incoming_documents", row, "id", id);
        return;
    }
    row["id"] = id;
    insert_row(db, "incoming_documents", row, Stamps::created_and_updated);
}

void write_event(
    SQLite::Database& db, const std::string& incoming_id, const std::string& type, const Json& meta)
{
    // The time has whole seconds, so events written together can share it; readers therefore order
    // by id as well. A null meta is stored as SQL NULL, not as the text "null".
    execute(db,
        "INSERT INTO incoming_document_events (incoming_id, event_type, ts, meta_json) VALUES (?, ?, "
        "datetime('now'), ?)",
        {incoming_id, type, meta.is_null() ? Json() : Json(to_compact_json(meta))});
}

}

std::filesystem::path drawing_folder(const std::string& document_id)
{
    return get_data_dir() / "incoming" / to_path(safe_segment(document_id));
}

bool holds_files_of(const SQLiteStore& store)
{
    std::error_code error;
    // Compares the files and not the spelling of their paths. With the error code it does not
    // throw: when a file cannot be found, the answer is false.
    return std::filesystem::equivalent(store.db_path(), get_artifact_db_path(), error);
}

void renumber_vendor(SQLite::Database& db, const std::string& former, const std::string& number)
{
    if (!former.empty()) // those of nobody stay so
        update_row(db, "incoming_documents", {{"vendor_number", number}}, "vendor_number", former);
}

std::string IncomingDocuments::upsert_incoming_document(const Json& document)
{
    in_transaction(store_, [&](SQLite::Database& db) { write_document(db, document); });
    return text_at(document, "id");
}

void IncomingDocuments::add_incoming_document(
    const Json& document, const std::vector<std::pair<std::string, Json>>& events)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        write_document(db, document);
        for (const auto& [type, meta] : events)
            write_event(db, text_at(document, "id"), type, meta);
    });
}

bool IncomingDocuments::change_incoming_document(const std::string& doc_id, const Json& changes)
{
    auto db = store_.conn();
    return update_row(db, "incoming_documents", changes, "id", doc_id) > 0;
}

std::optional<Json> IncomingDocuments::get_incoming_document(const std::string& doc_id) const
{
    auto db = store_.conn();
    return if_found(query_row(db, "SELECT * FROM incoming_documents WHERE id = ?", {doc_id}));
}

Records IncomingDocuments::list_incoming_documents(const IncomingFilter& filter) const
{
    // Blank words are dropped, and an empty array switches the filter off in the query. A filter
    // of blanks alone therefore lists documents of any status, not none.
    auto status = Json::array();
    for (const auto& wanted : filter.status)
        if (!trimmed(wanted).empty())
            status.push_back(wanted);
    auto db = store_.conn();
    // The vendor number comes with a flag, because an unset one means no filter while an empty one
    // looks for documents stored with an empty number.
    return query(db,
        "SELECT * FROM incoming_documents WHERE (?1 = '[]' OR status IN (SELECT value FROM json_each(?1)))"
        " AND (?2 = 0 OR vendor_number = ?3) ORDER BY created_at DESC, rowid DESC",
        {status, int(filter.vendor_number.has_value()),
            filter.vendor_number ? Json(*filter.vendor_number) : Json()});
}

std::string IncomingDocuments::find_sent_before(const std::string& doc_id) const
{
    auto db = store_.conn();
    // The join compares with =, which is not true for NULL, so a document without number, date or
    // sum matches nothing. The vendor's name comes from the document asked about, and from the
    // other one when that is empty.
    for (const auto& other : query(db,
             "SELECT other.id, invoice_number,"
             " coalesce(nullif(d.vendor_name_raw, ''), other.vendor_name_raw) AS vendor,"
             " EXISTS (SELECT 1 FROM bank_tx_links WHERE target_type = ? AND target_id = other.id) AS is_paid"
             " FROM incoming_documents d"
             " JOIN incoming_documents other USING (invoice_number, invoice_date, amount_gross)"
             " WHERE d.id = ? AND other.id <> d.id AND invoice_number <> ''",
             {finance::TARGET_TYPE_INCOMING_DOC, doc_id}))
        if (as_flag(get(other, "is_paid"))
            || get_incoming_finance_acceptance_state(text_at(other, "id")) != REJECTED_FOR_FINANCE)
            return "Rechnung " + text_at(other, "invoice_number") + " von " + text_at(other, "vendor");
    return {};
}

bool IncomingDocuments::is_erechnung_incoming_source_type(std::string_view source_type)
{
    const auto type = to_upper(trimmed(source_type));
    return type == "EINV_XML" || type == "ZUGFERD_PDF";
}

bool IncomingDocuments::is_incoming_document_operationally_visible(const Json& document) const
{
    if (!is_erechnung_incoming_source_type(text_at(document, "source_type")))
        return true;
    const auto id = trimmed_at(document, "id");
    return !id.empty() && get_incoming_finance_acceptance_state(id) == "ACCEPTED_FOR_FINANCE"
        && get_latest_incoming_validation_status(id) == "GREEN";
}

Records IncomingDocuments::list_incoming_documents_operational(const IncomingFilter& filter) const
{
    auto documents = list_incoming_documents(filter);
    // One query for the gates instead of two for each document. In this local map the lookup below
    // creates a closed default gate for an invoice without events, so that it is left out.
    auto gates = read_finance_gates();
    std::erase_if(documents, [&](const Json& document) {
        return is_erechnung_incoming_source_type(text_at(document, "source_type"))
            && !gates[text_at(document, "id")].is_open();
    });
    return documents;
}

std::unordered_map<std::string, FinanceGate> IncomingDocuments::read_finance_gates() const
{
    auto types = Json(VALIDATION_EVENTS);
    for (const auto& type : ACCEPTANCE_EVENTS)
        types.push_back(type);
    auto db = store_.conn();
    std::unordered_map<std::string, GateReader> readers;
    // Events of different documents come interleaved, which does no harm: within each document the
    // newest still comes first, as GateReader needs it.
    for (const auto& event : query(db,
             "SELECT incoming_id, event_type, meta_json FROM incoming_document_events"
             " WHERE event_type IN (SELECT value FROM json_each(?)) ORDER BY ts DESC, id DESC",
             {types}))
        readers[text_at(event, "incoming_id")].add(event);
    std::unordered_map<std::string, FinanceGate> gates;
    for (const auto& [id, reader] : readers)
        gates.emplace(id, reader.gate());
    return gates;
}

void IncomingDocuments::delete_incoming_document(const std::string& doc_id)
{
    const auto id = trimmed(doc_id);
    if (id.empty())
        return;
    // Artifacts name their document in snapshot_id. Their paths are read before the rows go and
    // are handed out of the transaction, because a rollback could not bring a removed file back.
    // If the transaction fails, the files are untouched.
    const auto artifacts = in_transaction(store_, [&](SQLite::Database& db) {
        auto files = query(db, "SELECT rel_path FROM artifacts WHERE snapshot_id = ?", {id});
        execute(db, "DELETE FROM incoming_document_events WHERE incoming_id = ?", {id});
        execute(db, "DELETE FROM incoming_documents WHERE id = ?", {id});
        finance::free_payments(db, finance::TARGET_TYPE_INCOMING_DOC, id);
        execute(db, "DELETE FROM artifacts WHERE snapshot_id = ?", {id});
        return files;
    });
    for (const auto& artifact : artifacts)
        try_to_remove(
            [&] { remove_artifact_file(get_artifacts_root(), to_path(trimmed_at(artifact, "rel_path"))); });
    try_to_remove([&] {
        if (const auto drawings = drawing_folder(id); std::filesystem::exists(drawings))
            remove_tree(drawings);
    });
}

long long IncomingDocuments::append_incoming_document_event(
    const std::string& incoming_id, const std::string& event_type, const Json& meta)
{
    const auto id = trimmed(incoming_id);
    const auto type = trimmed(event_type);
    if (id.empty() || type.empty())
        throw StoreError("incoming_id and event_type are required");
    auto db = store_.conn();
    write_event(db, id, type, meta);
    // SQLite keeps this number per connection, so it has to be asked from the one that inserted.
    return db.getLastInsertRowid();
}

Records IncomingDocuments::list_incoming_document_events(
    const std::string& incoming_id, const std::vector<std::string>& event_types, int limit) const
{
    const auto id = trimmed(incoming_id);
    if (id.empty())
        return {};
    auto types = Json::array();
    for (const auto& type : event_types)
        if (auto wanted = trimmed(type); !wanted.empty())
            types.push_back(std::move(wanted));
    auto db = store_.conn();
    // SQLite takes a negative LIMIT as none, so a limit of 0 or less gives all matching events. An
    // empty list of types matches any type.
    auto events = query(db,
        "SELECT * FROM incoming_document_events WHERE incoming_id = ?1"
        " AND (?2 = '[]' OR event_type IN (SELECT value FROM json_each(?2))) ORDER BY ts DESC, id DESC LIMIT "
        "?3",
        {id, types, limit > 0 ? limit : -1});
    for (auto& event : events)
        event["meta"] = parsed_meta(event);
    return events;
}

std::string IncomingDocuments::get_latest_incoming_validation_status(const std::string& incoming_id) const
{
    // An event that decides nothing is skipped, so one without a verdict does not hide an earlier
    // GREEN.
    for (const auto& event : list_incoming_document_events(incoming_id, VALIDATION_EVENTS, VALIDATIONS_READ))
        if (auto result = validation_result(event["meta"]); !result.empty())
            return result;
    return {};
}

std::string IncomingDocuments::get_incoming_finance_acceptance_state(const std::string& incoming_id) const
{
    const auto newest = list_incoming_document_events(incoming_id, ACCEPTANCE_EVENTS, 1);
    return acceptance_state(newest.empty() ? "" : text_at(newest.front(), "event_type"));
}

}
