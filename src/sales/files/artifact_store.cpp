/*
 * Keeps the files that belong to a document in one folder per snapshot, with one database row per
 * snapshot and kind. register_artifact builds the record and hands it to store, which asks fate_of
 * whether the file registered so far stays, copies the new one into its slot and lets enter write
 * the row and then the journal. The file comes before the row, so a row is not written for a file
 * that failed to arrive. The lookups start from the row, and some also accept a file in its slot
 * without one. The bound journal is shared state behind a mutex.
 */
#include "sales/files/artifact_store.h"

#include "database/audit.h"
#include "database/connection.h"
#include "database/failure_text.h"
#include "database/write_permit.h"
#include "foundation/event_log.h"
#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/desktop.h"
#include "platform/file.h"
#include "sales/files/artifact_journal.h"
#include "sales/files/document_files.h"
#include "sales/files/unfinished_artifacts.h"

#include <algorithm>
#include <fmt/format.h>
#include <mutex>

namespace orvedo::sales {

namespace {

const Logger LOG("artifact_store");

// Whether a later file takes the place of the registered one.
enum class Replaced { never, in_drafts, always };

// One line of KINDS. The names in also are accepted for the same kind, and a kind whose flag is
// null does not show up in ArtifactFlags.
struct Kind {
    std::string_view name;
    std::string_view folder;
    std::string_view file; // a PDF is named after its document type
    std::initializer_list<std::string_view> also;
    Replaced replaced = Replaced::never;
    bool ArtifactFlags::*flag = nullptr;
};

// Folder and file make up the path from artifact_rel_path. Changing one moves the slot for new
// files, while rows already stored keep their old rel_path. Incoming files stay once they are
// registered, apart from the validation reports, which a later one may always replace.
const Kind KINDS[] = {
    {KIND_PDF, "pdf", "", {}, Replaced::in_drafts, &ArtifactFlags::pdf},
    {KIND_XR_XML, "xml", "xrechnung.xml", {"XML", "XRECHNUNG_XML"}, Replaced::in_drafts, &ArtifactFlags::xml},
    {KIND_ZUGFERD_XML, "zugferd", "zugferd.xml", {"ZF_XML", "FACTURX_XML"}, Replaced::in_drafts,
        &ArtifactFlags::zugferd_xml},
    {KIND_ZUGFERD_HYBRID_PDF, "zugferd", "zugferd_hybrid.pdf", {"FACTURX_HYBRID_PDF"}, Replaced::in_drafts,
        &ArtifactFlags::zugferd_hybrid_pdf},
    {KIND_PDFA_BASE, "pdf", "pdfa_base.pdf", {}, Replaced::in_drafts},
    {KIND_INCOMING_VIS_PDF, "incoming", "incoming_vis.pdf", {"XR_VIS_PDF"}, Replaced::never,
        &ArtifactFlags::incoming_vis_pdf},
    {KIND_INCOMING_PDF_RAW, "incoming", "incoming_raw.pdf", {}, Replaced::never,
        &ArtifactFlags::incoming_pdf_raw},
    {KIND_INCOMING_IMAGE_RAW, "incoming", "incoming_raw.img", {}},
    {KIND_INCOMING_ZUGFERD_XML_EXTRACTED, "incoming", "incoming_zugferd_extracted.xml",
        {"INCOMING_ZF_XML", "INCOMING_FACTURX_XML"}, Replaced::never,
        &ArtifactFlags::incoming_zugferd_xml_extracted},
    {KIND_INCOMING_VALIDATION_REPORT_XML, "incoming", "incoming_validation_report.xml",
        {"INCOMING_REPORT_XML", "INCOMING_VALIDATION_XML"}, Replaced::always},
    {KIND_INCOMING_VALIDATION_REPORT_HTML, "incoming", "incoming_validation_report.html",
        {"INCOMING_REPORT_HTML", "INCOMING_VALIDATION_HTML"}, Replaced::always},
};

const Kind* find_kind(std::string_view name)
{
    // Compares letter by letter, so a name from outside goes through normalize_artifact_kind,
    // which trims it and makes it upper case first.
    const auto* found = std::ranges::find_if(KINDS, [&](const Kind& kind) {
        return kind.name == name || std::ranges::find(kind.also, name) != kind.also.end();
    });
    return found == std::end(KINDS) ? nullptr : found;
}

// A UUID is its own folder; other ids get a readable beginning and enough of their digest to stay apart.
std::string owner_folder(std::string_view snapshot_id)
{
    const auto id = trimmed(snapshot_id);
    if (id.empty())
        return "snapshot_unknown";
    const auto stripped = [](std::string text) {
        // A text of dots and underscores alone ends up empty: the search gives npos, which min
        // limits to the size, and in the next line npos + 1 is 0.
        text.erase(0, std::min(text.find_first_not_of("._"), text.size()));
        text.erase(text.find_last_not_of("._") + 1);
        return text;
    };
    std::string safe;
    bool in_run = false;
    // "RE 2024/ 7" becomes "RE_2024_7", since a run of other characters leaves a single
    // underscore. The cast keeps bytes above 127 from reaching isalnum as negative numbers, which
    // it does not allow.
    for (const char letter : id) {
        const bool plain = std::isalnum(static_cast<unsigned char>(letter)) || letter == '.' || letter == '_'
            || letter == '-';
        if (plain || !in_run)
            safe += plain ? letter : '_';
        in_run = !plain;
    }
    safe = stripped(safe);
    if (safe == id && id.size() <= 64)
        return id;
    // "a/b" and "a b" both turn into "a_b"; the digest of the whole id keeps their folders apart.
    // Cutting at 24 characters can leave an underscore or dot at the end, so it is stripped once
    // more.
    const auto prefix = stripped(safe.substr(0, 24));
    return (prefix.empty() ? "snapshot" : prefix) + "__" + short_digest(id);
}

std::string extension_of(std::string_view kind)
{
    // An empty id and type will do, as the ending depends on the kind alone: ".xml" for
    // KIND_XR_XML, ".bin" for an unknown kind.
    return from_path(to_path(artifact_rel_path({}, kind, {})).extension());
}

SQLite::Database connect(database::Access access)
{
    // On a shared database writing needs the permit, which is checked on the opened connection
    // before the caller gets it. Reading asks for none.
    const bool shared = access == database::Access::write && get_active_context().shared_mode;
    auto db = database::open_connection(
        get_artifact_db_path(), shared ? database::Access::write_shared : access, std::chrono::seconds(5));
    if (shared)
        database::require_write_permit(db);
    return db;
}

ArtifactRecord record_from(const Json& row)
{
    ArtifactRecord record;
    record.id = text_at(row, "id");
    record.snapshot_id = text_at(row, "snapshot_id");
    record.kind = text_at(row, "kind");
    record.doc_type = text_at(row, "doc_type");
    record.rel_path = text_at(row, "rel_path");
    record.created_at = text_at(row, "created_at");
    record.sha256 = text_at(row, "sha256");
    if (const Json& size = get(row, "size_bytes"); size.is_number())
        record.size_bytes = size.get<int64_t>();
    return record;
}

// Absolute paths come from older versions.
bool lies_elsewhere(const std::string& rel_path)
{
    const auto path = to_path(rel_path);
    return platform::is_absolute_path(path) && !is_own_path(path);
}

// Nothing for a path that leads out of the store.
std::optional<std::filesystem::path> path_in(const std::filesystem::path& root, const std::string& rel_path)
{
    const auto path = to_path(rel_path);
    if (platform::is_absolute_path(path))
        return is_own_path(path) ? std::optional(path) : std::nullopt;
    return resolve_inside(root, rel_path);
}

// Of a document, wherever its type is stored.
struct Issue {
    bool is_draft = false;
    Json draft_files; // a list; null in documents of older versions
    std::string time; // when it stopped being a draft; empty where that was not noted

    // Clocks of two workstations may differ: their times count only where nothing better is known.
    bool had_as_draft(const ArtifactRecord& record) const
    {
        // The list decides if there is one. Otherwise ISO times are compared as text, which puts
        // them in order of time. No text is smaller than an empty one, so without a noted time the
        // answer is false.
        return draft_files.is_array() ? std::ranges::find(draft_files, Json(record.id)) != draft_files.end()
                                      : record.created_at < time;
    }
};

Issue issue_of(const std::string& snapshot_id)
{
    // All three parts use the one bound id as ?1. json_valid stands inside CASE so that a row with
    // broken JSON gives NULL instead of failing the whole query.
    constexpr const char* SQL
        = "SELECT status, CASE WHEN json_valid(payload_json) THEN payload_json -> '$.meta' END AS meta,"
          " doc_type, doc_id FROM snapshots WHERE snapshot_id = ?1"
          " UNION ALL SELECT status, snapshot_json -> '$.meta', 'OFFER', offer_id FROM offers"
          " WHERE deleted = 0 AND"
          " CASE WHEN json_valid(snapshot_json) THEN snapshot_json ->> '$.meta.snapshot_id' END = ?1"
          " UNION ALL SELECT status, snapshot_json -> '$.meta', 'OC', oc_id FROM order_confirmations"
          " WHERE deleted = 0 AND"
          " CASE WHEN json_valid(snapshot_json) THEN snapshot_json ->> '$.meta.snapshot_id' END = ?1";
    auto db = connect(database::Access::read);
    const auto row = database::query_row(db, SQL, {snapshot_id});
    auto meta = parse_json(text_at(row, "meta")).value_or(Json());
    // The column counts before the status in the payload. If both are empty, the document is not
    // taken for a draft.
    auto status = to_upper(trimmed(text_or(text_at(row, "status"), text_at(meta, "status"))));
    // A restored backup has as a draft what a customer has in hand: the copy knows it.
    if (status == "DRAFT")
        if (const auto copy
            = DocumentFiles(get_artifact_db_path()).read(text_at(row, "doc_type"), text_at(row, "doc_id"));
            copy && text_at(*copy, "meta.snapshot_id") == snapshot_id) {
            // Metadata and status are both taken from the copy, as the list and times of the one
            // must not be judged by the status of the other.
            meta = get(*copy, "meta");
            status = to_upper(trimmed_at(meta, "status"));
        }
    auto time = text_at(meta, "issued_at");
    if (time.empty() && status == "FINAL") // of older versions
        time = text_at(meta, "status_updated_at");
    return {status == "DRAFT", get(meta, "draft_files"), std::move(time)};
}

// What was printed of a draft is not what the customer got.
bool may_replace(const ArtifactRecord& record)
{
    // Only kinds that are replaced in drafts need the database. An unknown kind and never answer
    // false, always answers true.
    const auto* kind = find_kind(record.kind);
    if (!kind || kind->replaced != Replaced::in_drafts)
        return kind && kind->replaced == Replaced::always;
    try {
        const auto issue = issue_of(record.snapshot_id);
        return issue.is_draft || issue.had_as_draft(record);
    } catch (const std::exception&) {
        return false; // in doubt the registered file stays
    }
}

void write_row(const ArtifactRecord& record)
{
    // One row per snapshot and kind: a second registration overwrites the first. It gets a new id
    // each time, which lets had_as_draft tell a file registered again after issuing from the one
    // listed in draft_files. An empty type, hash or size is stored as NULL.
    auto db = connect(database::Access::write);
    database::execute(db,
        "INSERT INTO artifacts (id, snapshot_id, kind, doc_type, rel_path, created_at, sha256, size_bytes)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (snapshot_id, kind) DO UPDATE SET id = excluded.id,"
        " doc_type = excluded.doc_type, rel_path = excluded.rel_path, created_at = excluded.created_at,"
        " sha256 = excluded.sha256, size_bytes = excluded.size_bytes",
        {random_uuid(), record.snapshot_id, record.kind,
            record.doc_type.empty() ? Json() : Json(record.doc_type), record.rel_path, local_now_iso(),
            record.sha256.empty() ? Json() : Json(record.sha256),
            record.size_bytes ? Json(*record.size_bytes) : Json()});
}

std::string error_code_of(const std::exception& error)
{
    // SQLite::Exception and std::system_error both derive from std::runtime_error, so they are
    // asked for before the general answer at the end. System errors other than the ones named here
    // end up as "runtime_error" too.
    if (dynamic_cast<const SQLite::Exception*>(&error))
        return "db_error";
    if (const auto* system = dynamic_cast<const std::system_error*>(&error)) {
        if (system->code() == std::errc::no_such_file_or_directory)
            return "file_not_found";
        if (system->code() == std::errc::permission_denied
            || system->code() == std::errc::operation_not_permitted)
            return "permission_denied";
    }
    return dynamic_cast<const std::logic_error*>(&error) ? "validation_failed" : "runtime_error";
}

struct Journal {
    std::mutex mutex;
    std::shared_ptr<CheckoutJournal> journal;
};

Journal& active_journal()
{
    static Journal journal;
    return journal;
}

Json event_fields(const ArtifactRecord& record, const std::string& error_code = {})
{
    return {{"kind", record.kind}, {"snapshot_id_short", short_digest(record.snapshot_id)},
        {"size_bytes", record.size_bytes.value_or(0)}, {"sha256_short", record.sha256.substr(0, 12)},
        {"error_code", error_code}};
}

void log_registration(const ArtifactRecord& record, const ArtifactRegisterResult& result)
{
    auto fields = event_fields(record, result.error_code);
    log_safe_event(result.ok ? "artifact.store.completed" : "artifact.store.failed", fields);
    // The second event, the one with the path, is left out when all went well but no file was
    // brought in.
    if (!result.stored && result.ok)
        return;
    fields["ok"] = result.ok;
    fields["rel_path"] = result.rel_path;
    log_safe_event("artifact.register", fields);
}

// Brings the file into its place; false when it lies there already.
bool store_file(const std::filesystem::path& source, const std::filesystem::path& slot, bool replace)
{
    // Without replace an equal file is left alone and the answer is false. A slot with other
    // content is overwritten either way, so whether that is allowed must have been settled before,
    // by fate_of.
    if (!replace && is_file(slot) && sha256_file(source) == sha256_file(slot))
        return false;
    copy_file_atomic(source, slot);
    return true;
}

// Throws when the database cannot be read, so nullopt means that there is no row. store relies on
// that difference; get_artifact gives nullopt for both.
std::optional<ArtifactRecord> read_artifact(const std::string& snapshot_id, std::string_view kind)
{
    auto db = connect(database::Access::read);
    const auto row = database::query_row(db, "SELECT * FROM artifacts WHERE snapshot_id = ? AND kind = ?",
        {trimmed(snapshot_id), normalize_artifact_kind(kind)});
    return row.is_null() ? std::nullopt : std::optional(record_from(row));
}

// Only when that can be told: the row may have been stored before something else failed.
bool is_unknown(const ArtifactRecord& record)
{
    try {
        return !read_artifact(record.snapshot_id, record.kind);
    } catch (const std::exception&) {
        return false;
    }
}

// The row follows the file that lies in its place.
ArtifactRegisterResult enter(
    ArtifactRecord& record, const std::filesystem::path& slot, const FileDigest& digest)
{
    ArtifactRegisterResult result;
    result.kind = record.kind;
    // A digest from the caller is taken as it is. Otherwise the file in the slot is read, so it
    // must lie there by now.
    record.sha256 = digest.sha256.empty() ? sha256_file(slot).value_or("") : digest.sha256;
    record.size_bytes = digest.size_bytes.value_or(static_cast<int64_t>(std::filesystem::file_size(slot)));
    write_row(record);
    result.rel_path = record.rel_path;
    // The journal comes after the row. If it fails, file and row stay, but the result is not ok
    // and carries the reason.
    result.error = enter_in_journal(record);
    result.ok = result.error.empty();
    if (!result.ok)
        result.error_code = "dirty_file_journal_failed";
    return result;
}

// What becomes of the file that is registered already.
enum class Registered { is_missing, is_replaced, stays };

// A PDF registered after issuing stays, unless the caller passes Former::replaced; one registered
// while the document was a draft is replaced.
Registered fate_of(const ArtifactRecord& known, const std::filesystem::path& root, Former former)
{
    // A file elsewhere is not looked at: that of an issued document stays registered in any case.
    const bool elsewhere = lies_elsewhere(known.rel_path);
    const auto path = path_in(root, known.rel_path);
    if (!elsewhere && !(path && is_file(*path)))
        return Registered::is_missing;
    // A file elsewhere is not given up on the caller's word; for it may_replace alone decides.
    const bool is_replaced = (former == Former::replaced && !elsewhere) || may_replace(known);
    return is_replaced ? Registered::is_replaced : Registered::stays;
}

// Should what a customer got turn up again, only this tells that it is the right file.
void note_lost_file(const ArtifactRecord& lost, const ArtifactRecord& present)
{
    // Noted only if the old hash is known, differs from the new one and the old file was not
    // replaceable. The audit entry then keeps that hash after the row has been overwritten.
    if (!lost.sha256.empty() && lost.sha256 != present.sha256 && !may_replace(lost))
        database::emit_business_audit(get_artifact_db_path(), "artifact_replaced", "artifact",
            lost.snapshot_id,
            {{"kind", lost.kind}, {"created_at", lost.created_at}, {"sha256", lost.sha256}});
}

ArtifactRegisterResult store(
    ArtifactRecord& record, const std::filesystem::path& source, const FileDigest& digest, Former former)
{
    const auto root = active_artifacts_root();
    // When this cannot be read, no file may be touched: it may be that of a final invoice.
    const auto known = read_artifact(record.snapshot_id, record.kind);
    const auto registered = known ? fate_of(*known, root, former) : Registered::is_missing;
    // The new file is not taken over. This counts as success all the same, and record takes on the
    // data of the registered file, which register_artifact then logs.
    if (registered == Registered::stays) {
        record = *known;
        ArtifactRegisterResult result;
        result.ok = true;
        result.kind = known->kind;
        result.rel_path = known->rel_path;
        return result;
    }
    const auto slot = root / to_path(record.rel_path);
    // Made before the file is touched. finished is called only when the row is written or the new
    // file is removed again, so a break in between leaves it open.
    const UnfinishedArtifact unfinished(record);
    // Has to be asked before the copy. The cleaning up below may delete only a file that this call
    // brought, not one that lay there before.
    const bool is_new = !is_file(slot);
    const bool stored = store_file(source, slot, registered == Registered::is_replaced);
    ArtifactRegisterResult result;
    try {
        result = enter(record, slot, digest);
    } catch (...) {
        // On a share a file that no row names would lie there for ever.
        std::error_code ignored;
        if (is_new && is_unknown(record) && std::filesystem::remove(slot, ignored))
            unfinished.finished();
        throw;
    }
    result.stored = stored;
    unfinished.finished();
    if (known && registered == Registered::is_missing && former == Former::kept)
        note_lost_file(*known, record);
    return result;
}

ArtifactRecord record_for(const std::string& snapshot_id, std::string_view kind, const std::string& doc_type)
{
    ArtifactRecord record;
    record.snapshot_id = trimmed(snapshot_id);
    record.kind = normalize_artifact_kind(kind);
    record.doc_type = doc_type;
    record.rel_path = artifact_rel_path(record.snapshot_id, record.kind, doc_type);
    return record;
}

}

std::string enter_in_journal(const ArtifactRecord& record)
{
    std::shared_ptr<CheckoutJournal> journal;
    {
        // The pointer is copied under the lock and used outside it. The copy keeps the journal
        // alive even if set_artifact_journal replaces it meanwhile.
        const std::lock_guard lock(active_journal().mutex);
        journal = active_journal().journal;
    }
    if (!journal)
        return {};
    const auto reason
        = journal->journal_files({{"artifacts", "artifact", record.snapshot_id + "|" + record.kind,
            record.rel_path, record.rel_path, "update", record.sha256, record.size_bytes.value_or(0)}});
    if (reason.empty())
        return {};
    const auto error = "Artefakt konnte lokal gespeichert werden, aber dirty_files-Journalisierung ist "
                       "fehlgeschlagen. "
        + reason;
    journal->mark_journal_inconsistency(error);
    return error;
}

std::string normalize_artifact_kind(std::string_view kind)
{
    // Other names turn into the main one: " xrechnung_xml " gives the name of KIND_XR_XML. An
    // unknown kind is kept in upper case. Rows are written and looked up under this form.
    auto name = to_upper(trimmed(kind));
    const auto* known = find_kind(name);
    return known ? std::string(known->name) : name;
}

std::filesystem::path active_artifacts_root()
{
    return get_artifacts_root();
}

// For the id "abc" KIND_XR_XML gives "abc/xml/xrechnung.xml", KIND_PDF with the type "invoice"
// gives "abc/pdf/INVOICE.pdf", and an unknown kind lands below "abc/misc/" as "artifact.bin". The
// type matters only where KINDS names no file.
std::string artifact_rel_path(
    const std::string& snapshot_id, std::string_view kind, std::string_view doc_type)
{
    const auto name = normalize_artifact_kind(kind);
    const auto* known = find_kind(name);
    if (!known)
        return fmt::format(
            "{}/misc/{}/artifact.bin", owner_folder(snapshot_id), safe_segment(to_lower(name)));
    const auto file = known->file.empty() ? safe_segment(to_upper(trimmed(doc_type)), "DOCUMENT") + ".pdf"
                                          : std::string(known->file);
    return fmt::format("{}/{}/{}", owner_folder(snapshot_id), known->folder, file);
}

void set_artifact_journal(std::shared_ptr<CheckoutJournal> journal)
{
    const std::lock_guard lock(active_journal().mutex);
    active_journal().journal = std::move(journal);
}

ArtifactRegisterResult register_artifact(const std::string& snapshot_id, std::string_view kind,
    const std::string& doc_type, const std::filesystem::path& file, const FileDigest& digest, Former former)
{
    auto record = record_for(snapshot_id, kind, doc_type);
    const auto failed = [&](const std::string& code, const std::string& message) {
        ArtifactRegisterResult result;
        result.kind = record.kind;
        result.error_code = code;
        result.error = message;
        return result;
    };
    // This refusal and the next come before the first event, so neither leaves an entry in the
    // event log.
    if (record.snapshot_id.empty())
        return failed("missing_snapshot_id", "missing_snapshot_id");
    if (get_active_context().read_only)
        return failed(
            "read_only", "Die Datenbank ist auf diesem PC nur lesbar: Die Datei wird nicht archiviert.");

    log_safe_event("artifact.store.started", event_fields(record));
    ArtifactRegisterResult result;
    if (!is_file(file))
        result = failed("source_missing", "source_missing");
    else
        try {
            result = store(record, file, digest, former);
        } catch (const std::exception& error) {
            // Exceptions from store end here as a code and a message, so callers look at ok
            // instead of catching.
            result = failed(error_code_of(error), database::describe_failure(error));
        }
    log_registration(record, result);
    return result;
}

void register_stored_file(const std::string& snapshot_id, std::string_view kind, const std::string& doc_type)
{
    // Nothing is copied here and fate_of is not asked. Hash and size are taken from the file in
    // the slot; without a file nothing happens.
    auto record = record_for(snapshot_id, kind, doc_type);
    const auto slot = active_artifacts_root() / to_path(record.rel_path);
    if (is_file(slot))
        enter(record, slot, {});
}

std::optional<ArtifactRecord> get_artifact(const std::string& snapshot_id, std::string_view kind)
{
    try {
        return read_artifact(snapshot_id, kind);
    } catch (const std::exception& error) {
        LOG.warning("Artefakt nicht gelesen: {}", error.what());
        return std::nullopt;
    }
}

bool shows_former_draft(const std::string& snapshot_id, std::string_view kind)
{
    const auto record = get_artifact(snapshot_id, kind);
    return record && issue_of(snapshot_id).had_as_draft(*record);
}

// An empty list means that there are no files, null that this could not be found out.
Json list_artifact_ids(const std::string& snapshot_id)
{
    try {
        auto db = connect(database::Access::read);
        auto ids = Json::array();
        for (const Json& row :
            database::query(db, "SELECT id FROM artifacts WHERE snapshot_id = ?", {snapshot_id}))
            ids.push_back(get(row, "id"));
        return ids;
    } catch (const std::exception& error) {
        LOG.warning("Artefakte nicht gelesen: {}", error.what());
        return nullptr;
    }
}

// A row is enough, even if its file is gone, and so is a file in the usual slot without a row.
bool artifact_exists(const std::string& snapshot_id, std::string_view kind)
{
    return get_artifact(snapshot_id, kind)
        || is_file(active_artifacts_root() / to_path(artifact_rel_path(snapshot_id, kind, "")));
}

ArtifactFlags get_artifact_flags(const std::string& snapshot_id)
{
    return get_artifact_flags(std::vector{snapshot_id})[snapshot_id];
}

std::map<std::string, ArtifactFlags> get_artifact_flags(const std::vector<std::string>& snapshot_ids)
{
    // Each id asked for gets an entry, even one without files, so the single lookup above can
    // simply take its own.
    std::map<std::string, ArtifactFlags> flags;
    for (const auto& id : snapshot_ids)
        flags.emplace(id, ArtifactFlags());
    try {
        auto db = connect(database::Access::read);
        // The ids go in as one JSON list, so the statement needs a single parameter however many
        // there are.
        SQLite::Statement rows(db,
            "SELECT snapshot_id, kind FROM artifacts WHERE snapshot_id IN (SELECT value FROM json_each(?))");
        database::bind_values(rows, {Json(snapshot_ids)});
        while (rows.executeStep())
            if (const auto* kind = find_kind(rows.getColumn(1).getString()); kind && kind->flag)
                flags[rows.getColumn(0)].*kind->flag = true;
    } catch (const std::exception& error) {
        LOG.warning("Artefakte nicht gelesen: {}", error.what());
    }
    // Files without a row are left over from an interrupted registration; they exist all the same.
    const auto root = active_artifacts_root();
    for (auto& [id, found] : flags) {
        // The folder is asked for first, which saves a look per kind for snapshots without files.
        // The error code keeps an unreachable share from throwing.
        std::error_code unreachable;
        if (!std::filesystem::exists(root / owner_folder(id), unreachable))
            continue;
        for (const auto& kind : KINDS)
            if (kind.flag && !(found.*kind.flag))
                found.*kind.flag = is_file(root / to_path(artifact_rel_path(id, kind.name, "")));
    }
    return flags;
}

// The path may come back though no file lies there: it is the usual one when the checkout has none
// either. Nothing comes back without a row or for a path that leads out of the store.
std::optional<std::filesystem::path> resolve_artifact_path(
    const std::string& snapshot_id, std::string_view kind)
{
    const auto record = get_artifact(snapshot_id, kind);
    const auto usual = record ? path_in(active_artifacts_root(), record->rel_path) : std::nullopt;
    if (!usual || is_file(*usual))
        return usual;
    const auto other = find_checkout_file("artifacts", record->rel_path);
    return other ? other : usual;
}

std::optional<std::filesystem::path> find_artifact_elsewhere(
    const std::string& snapshot_id, std::string_view kind)
{
    // Covers the absolute paths that resolve_artifact_path answers with nothing, so a caller can
    // still tell where the row says the file is.
    const auto record = get_artifact(snapshot_id, kind);
    return record && lies_elsewhere(record->rel_path) ? std::optional(to_path(record->rel_path))
                                                      : std::nullopt;
}

std::optional<std::filesystem::path> resolve_first_existing_artifact_path(
    const std::vector<std::string>& snapshot_ids, std::string_view kind)
{
    // The order of the ids is the order of preference. Blank ids are skipped, as are those whose
    // path has no file.
    for (const auto& id : snapshot_ids)
        if (!trimmed(id).empty())
            if (const auto path = resolve_artifact_path(id, kind); path && is_file(*path))
                return path;
    return std::nullopt;
}

// For KIND_PDF a file "x.PDF" is opened, but "x.html" is not. False stands for a missing path, a
// wrong ending and a failed opening alike.
bool open_artifact(const std::string& snapshot_id, std::string_view kind)
{
    const auto path = resolve_artifact_path(snapshot_id, kind);
    // A row of a shared database must not start anything but a document of that kind.
    return path && equals_ignoring_case(from_path(path->extension()), extension_of(kind))
        && platform::open_document(*path);
}

}
