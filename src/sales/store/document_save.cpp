/*
 * Saves and deletes documents, in the database or, while that is not in use, in the JSON copies. A
 * save is normalized, given its identity, compared with what is stored and then written; links,
 * artifacts and the journal follow once the document is stored. check_change holds the rules for
 * both places, so they have to be asked before anything is overwritten. A refusal travels as
 * RefusedChange out of the transaction, is written to the audit trail after the rollback, and
 * reaches the caller as a plain PermissionError. Failures of the database become StorageError, and
 * conflicting versions SaveConflict.
 */
#include "sales/document/document_facts.h"
#include "sales/store/sales_repository.h"

#include "database/audit.h"
#include "database/change_journal.h"
#include "database/failure_text.h"
#include "database/write_permit.h"
#include "finance/bank/payment_link.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "platform/identity.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_identity.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"
#include "sales/document/same_contents.h"
#include "sales/files/artifact_store.h"
#include "sales/files/picked_files.h"
#include "sales/rules/draft.h"
#include "sales/rules/invoice_audit.h"
#include "sales/store/document_copies.h"
#include "sales/store/document_table.h"
#include "sales/store/preceding_invoice.h"
#include "sales/worth/settlement.h"
#include "shared_db/writer_lock.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_repository");

// Names the colleague when a lock exists and somebody else holds it. When there is no lock
// information, or this program counts as the writer again by now, the general text is used.
std::string right_lost(const std::filesystem::path& db_path)
{
    const auto lock = shared_db::SharedDbLockManager(db_path).read_lock_info();
    const bool is_taken = !lock.empty() && !shared_db::is_writer(db_path);
    return (is_taken ? shared_db::holder_name(lock) + " hat das Schreibrecht übernommen."
                     : "Sie haben das Schreibrecht nicht mehr. Bitte fordern Sie es erneut an.")
        + " Ihre Eingaben sind noch da.";
}

// A refusal that belongs into the audit trail.
class RefusedChange : public PermissionError {
public:
    // Carries two things: the message for the user and the event for the audit trail. The event
    // cannot be written where it is thrown, since the rollback of the open transaction would take
    // it along.
    RefusedChange(const std::string& message, database::AuditEvent event)
        : PermissionError(message), event(std::move(event))
    {
    }
    // Written by whoever catches the refusal, and dropped when it is passed on as a
    // PermissionError.
    database::AuditEvent event;
};

// Builds the exception but does not throw it, so that the throw stays visible at the caller.
RefusedChange refuse(const std::string& message, const std::string& doc_id, const std::string& role,
    const std::string& from, const std::string& to)
{
    database::AuditEvent event;
    event.action = "approval_rejected";
    event.entity = "invoice";
    event.entity_id = doc_id;
    event.os_user = platform::user_name();
    event.reason = fmt::format("Role '{}' tried state change '{}'->'{}'", role, from, to);
    event.details = {{"role", role}, {"tried_status", to}, {"prev_status", from}};
    return {message, std::move(event)};
}

// Guards the step into FINAL or ARCHIVED. Saving with the status unchanged passes for every role:
// DRAFT to FINAL is refused without the right role, FINAL to FINAL is not.
void check_approver(
    const std::string& role, const std::string& doc_id, const std::string& from, const std::string& to)
{
    const bool approves = to == DocumentStatus::FINAL || to == DocumentStatus::ARCHIVED;
    if (approves && from != to && role != "admin" && role != "approver")
        throw refuse(fmt::format("Den Status „{}“ darf nur ein Administrator setzen. Ihre Rolle: {}.",
                         get_status_label(to), role),
            doc_id, role, from, to);
}

// What a document means is settled once it is issued. A copy that comes back after the loss of the database
// was issued long ago, though a restored backup may still have its draft.
bool may_change_meaning(const DocumentIdentity& identity, const std::optional<StoredDocument>& previous,
    const SaveOptions& options)
{
    // With a stored document its former status decides: a draft that is now being issued may still
    // change, an issued one may not. Without one, or when a document comes back, an issued
    // document may change only if based_on is set. So a stored draft whose issued copy returns
    // through a status change is left as it was issued.
    const bool comes_back = options.changes_status && !options.based_on;
    return previous && !comes_back ? !is_issued(normalize_status(previous->status))
                                   : options.based_on || !is_issued(identity.status);
}

std::string stored_version(const std::optional<StoredDocument>& document)
{
    // Empty for a missing document as well as for one without a version, so an empty based_on fits
    // both.
    return document ? text_at(document->snapshot, "meta.snapshot_id") : std::string();
}

database::AuditEvent invoice_event(const std::string& doc_id, InvoiceEvent happened)
{
    database::AuditEvent event;
    event.action = std::move(happened.action);
    event.entity = "invoice";
    event.entity_id = doc_id;
    event.os_user = platform::user_name();
    event.details = std::move(happened.details);
    return event;
}

// A colleague's row may name any file of this PC: it would be copied to where he can read it.
bool is_of_the_program(const std::string& snapshot_id, const char* kind, const std::filesystem::path& file)
{
    // A relative path in the record is accepted as it stands; an absolute one has to lead into the
    // artifacts folder. Without a record the answer is no.
    const auto record = get_artifact(snapshot_id, kind);
    return record && (to_path(record->rel_path).is_relative() || is_inside(file, get_artifacts_root()));
}

// The version that was changed stands in it, not the one that never came to be: a later save then asks the
// same questions.
Json as_typed(Json snapshot, const SaveOptions& options)
{
    // If "v1" was opened and the save had already given it "v2", the recovery copy says "v1".
    // Without based_on the field is left empty.
    set_path(snapshot, "meta.snapshot_id", options.based_on.value_or(""));
    return snapshot;
}

void log_save(const std::string& doc_type, const char* operation)
{
    log_safe_event("snapshot.save", {{"ok", true}, {"operation", operation}, {"doc_type", doc_type}});
}

void write_copy(const DocumentFiles& files, const DocumentIdentity& identity, const Json& snapshot)
{
    // The event is logged after the write, so a write that throws leaves no record of success.
    const auto& type = identity.doc_type;
    files.write(type, identity.doc_id, snapshot);
    log_save(type,
        type == DocumentType::OFFER    ? "offer_json_save"
            : type == DocumentType::OC ? "oc_json_save"
                                       : "json_save");
}

// Files made from one version also show the other when both say the same. Those of a draft are not what the
// customer gets.
void carry_artifacts_forward(const DocumentIdentity& identity, const Json& previous, const Json& current)
{
    // Nothing is carried without an earlier version, or when the version stayed the same, as after
    // a mere change of status. Both sides have to be past the draft, and their contents the same.
    const auto from = text_at(previous, "meta.snapshot_id");
    const auto& to = identity.snapshot_id;
    if (identity.status == DocumentStatus::DRAFT || from.empty() || from == to
        || normalize_status(document_status(previous)) == DocumentStatus::DRAFT
        || !same_contents(previous, current))
        return;
    for (const char* kind : {KIND_PDF, KIND_XR_XML, KIND_ZUGFERD_XML, KIND_ZUGFERD_HYBRID_PDF}) {
        // A file already registered for the new version is kept, not replaced by the older one.
        if (get_artifact(to, kind))
            continue;
        const auto file = resolve_artifact_path(from, kind);
        if (!file || !is_of_the_program(from, kind, *file))
            continue;
        // A kind that cannot be registered is logged, and the loop goes on to the others.
        if (const auto result = register_artifact(to, kind, identity.doc_type, *file); !result.ok)
            LOG.warning("{} {} nicht von {} übernommen: {}", identity.doc_type, kind, from, result.error);
    }
}

}

// The permission is checked here and not in save, so whoever calls save directly has to check it
// first. The snapshot is changed in place: afterwards it is what was stored, not what was passed
// in.
SnapshotSaveReceipt SalesRepository::save_document_snapshot(Json& snapshot, const SaveOptions& options)
{
    ensure_write_allowed("Dokument speichern");
    return save(snapshot, options);
}

SnapshotSaveReceipt SalesRepository::save(Json& snapshot, const SaveOptions& options)
{
    if (!snapshot.is_object())
        throw InvalidDocument("Das Dokument ist leer und wurde nicht gespeichert.");
    // The order matters: the identity is taken from the normalized document, and both steps before
    // it may still change the snapshot that is stored.
    snapshot = normalized(std::move(snapshot));
    keep_picked_files(snapshot);
    const auto identity = write_identity(snapshot, options.doc_type);
    // Read once, so that the receipt names the place the document really went to, even if the flag
    // changes during the save.
    const bool in_database = use_db_;
    const auto previous
        = in_database ? store(identity, snapshot, options) : store_in_file(identity, snapshot, options);

    // The document is stored: nothing that follows may make its save look like a failure.
    try {
        // Null for a new document, so the steps below have to cope with having no former version.
        const auto former = previous ? previous->snapshot : Json();
        sync_document_links(former, snapshot);
        carry_artifacts_forward(identity, former, snapshot);
    } catch (const std::exception& error) {
        LOG.warning("{} {}: {}", identity.doc_type, short_document_id(identity.doc_id), error.what());
    }
    if (identity.is_invoice())
        log_save(identity.doc_type, "invoice_save");

    SnapshotSaveReceipt receipt;
    receipt.doc_id = identity.doc_id;
    receipt.snapshot_id = identity.snapshot_id;
    receipt.thread_id = text_at(snapshot, "doc.thread_id");
    receipt.doc_type = identity.doc_type;
    receipt.status = identity.status;
    receipt.settled_before = object_at(snapshot, SettledBefore::PATH);
    receipt.saved_to = in_database ? "DB" : "JSON";
    if (const auto pdf = resolve_pdf_path(identity.doc_type, identity.doc_id))
        receipt.pdf_path = from_path(*pdf);
    // Goes by the stored row: a document that comes back from its copy into a database without it
    // counts as an insert.
    const std::string op = previous ? "update" : "insert";
    // A journal that cannot be written does not undo the save; the error goes into the receipt for
    // the caller to show.
    receipt.journal_error = journal({{"documents", identity.doc_type, identity.doc_id, op},
        {"snapshots", identity.doc_type, identity.snapshot_id, op}});
    // Attachments follow only when the first entries succeeded, so the first error is the one that
    // is kept.
    if (receipt.journal_error.empty())
        receipt.journal_error = journal_attachments(identity, snapshot, op);
    return receipt;
}

// Document, change journal and audit row are stored together or not at all.
std::optional<StoredDocument> SalesRepository::store(
    const DocumentIdentity& identity, Json& snapshot, const SaveOptions& options)
{
    const auto& [type, id, version, status] = identity;
    try {
        auto db = connect(database::Access::write);
        // IMMEDIATE takes the write lock before the row is read. Otherwise another connection
        // could change the document between the version check and the write, and its change would
        // be lost.
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        auto previous = read_document(db, type, id);
        // May throw SaveConflict, which is not caught here: it leaves the function, and the
        // transaction rolls back.
        const auto copy = opened_copy(db, identity, previous, options);
        // What the user had in front of him: the opened copy if there is one, else the row. The
        // checks are made against this, since the row may hold an older draft.
        const auto known
            = copy ? std::optional(StoredDocument{id, document_status(*copy), *copy, {}}) : previous;
        check_change(identity, known, options);
        // The row is a draft and the opened copy was issued, so the text of the copy is stored and
        // only the status is taken from this save. Without a row the given snapshot is stored as
        // it is.
        if (copy && previous) {
            snapshot = *copy; // as the customer has it
            set_status(snapshot, status);
        }
        // The text in the row could not be read and is about to be overwritten, so it is put aside
        // first. A later rollback does not remove that file.
        if (previous && previous->snapshot.is_null())
            files_.keep_recovery_copy(type, id, previous->payload);
        // Has to come before write_document: what is noted in the snapshot after that would not
        // reach the table.
        if (identity.is_invoice() && may_change_meaning(identity, known, options))
            note_preceding_effect(db, snapshot);
        write_document(db, type, id, snapshot);
        database::append_change_journal_entry(db, "snapshots", id, "UPSERT");
        // Compared with the row and not with the opened copy; null stands for a new document or
        // one that could not be read.
        if (identity.is_invoice())
            database::append_audit_event(db,
                invoice_event(id, classify_invoice_event(previous ? previous->snapshot : Json(), snapshot)));
        // The caller's own changes join this transaction. If they throw, the document is not
        // stored either.
        if (options.together_with)
            options.together_with(db, snapshot);
        transaction.commit();
        // After the commit, so that a save that was rolled back leaves the copy on disk untouched.
        copy_to_file(identity, snapshot, previous);
        return previous;
    } catch (const RefusedChange& refusal) {
        LOG.warning("{} {}: {}", type, short_document_id(id), refusal.what());
        // The transaction has been rolled back by the time a handler runs. The event is written
        // through the path, apart from it, and therefore stays.
        database::append_audit_event(binding_.db_path, refusal.event);
        throw PermissionError(refusal.what());
    } catch (const SQLite::Exception& error) {
        // Losing the right to write is no damage to the database: it gets its own message and is
        // not noted as a database error.
        if (database::is_permit_refusal(error))
            throw PermissionError(right_lost(binding_.db_path));
        note_db_error("save_document_db", error.what());
        // The input is kept in a file before the error goes out, and what that returns is handed
        // on with it.
        const auto copy = files_.keep_recovery_copy(type, id, as_typed(snapshot, options));
        throw StorageError(fmt::format("Das Dokument '{}' wurde nicht gespeichert: {}", id,
                               database::describe_failure(error)),
            copy);
    }
}

// The user may have opened a copy, since a restored backup lacks its document or has the draft only. What is
// issued stays as it is.
std::optional<Json> SalesRepository::opened_copy(SQLite::Database& db, const DocumentIdentity& identity,
    const std::optional<StoredDocument>& stored, const SaveOptions& options) const
{
    const auto& [type, id, version, status] = identity;
    // Without based_on the caller names no version he started from, so neither a copy nor a
    // conflict is looked for.
    if (!options.based_on)
        return std::nullopt;
    auto issued = find_issued_elsewhere(db, files_, type, id);
    // Compared with the version being saved, not the opened one. If "v1" is issued, saving "v1"
    // with a new status passes, while changed contents under "v2" are refused; so is a return to
    // draft.
    if (issued && (text_at(*issued, "meta.snapshot_id") != version || status == DocumentStatus::DRAFT))
        throw SaveConflict(fmt::format(
            "Die Nummer '{}' gehört einem Dokument, das schon ausgestellt ist. Die Datenbank kennt es so "
            "nicht, weil eine Datensicherung wiederhergestellt wurde. Bitte wählen Sie eine andere Nummer.",
            id));
    if (!files_.can_stand_in())
        return std::nullopt;
    // A copy that was not issued is read only when there is no row either; next to a row it has no
    // say.
    auto copy = issued || stored ? std::move(issued) : files_.read(type, id);
    // The copy counts only if it is the version the user opened. It then passes the version
    // question of check_change, which a restored row with an older version would fail.
    const bool is_opened = copy && text_at(*copy, "meta.snapshot_id") == *options.based_on;
    return is_opened ? std::move(copy) : std::nullopt;
}

// The way without the database: the save is put on the list of pending changes and written to the
// copy. If the copies may not stand in, it is refused, and the input goes into a recovery copy.
std::optional<StoredDocument> SalesRepository::store_in_file(
    const DocumentIdentity& identity, const Json& snapshot, const SaveOptions& options)
{
    const auto& [type, id, version, status] = identity;
    if (!files_.can_stand_in())
        throw StorageError(
            fmt::format("Das Dokument '{}' wurde nicht gespeichert: Die Datenbank ist nicht erreichbar.", id),
            files_.keep_recovery_copy(type, id, as_typed(snapshot, options)));
    std::optional<StoredDocument> previous;
    // The values in braces are evaluated from left to right, so the status is read before the move
    // empties the document.
    if (auto stored = files_.read(type, id))
        previous = StoredDocument{id, document_status(*stored), std::move(*stored), {}};
    // Offers have no copy: whether theirs is the stored version shows once the database is back.
    auto checked = options;
    // Otherwise based_on "v1" would be compared with an empty version and refused as changed
    // elsewhere.
    if (!previous)
        checked.based_on.reset();
    check_change(identity, previous, checked);
    try {
        // Listed before the copy is written, so a failure here leaves the old copy in place. The
        // entry keeps the version from the original options, not from the relaxed ones, so the
        // postponed question can still be asked.
        files_.add_pending({type, id, {}, snapshot, options.based_on.value_or(stored_version(previous)), {}});
        write_copy(files_, identity, snapshot);
    } catch (const std::system_error& error) {
        throw StorageError(fmt::format(
            "Das Dokument '{}' konnte nicht gespeichert werden: {}", id, database::describe_failure(error)));
    }
    return previous;
}

// Asks in this order: the version, the way back to draft, the permitted step, and the role. Other
// types than invoices are done after the first two. It writes nothing and speaks through
// exceptions.
void SalesRepository::check_change(const DocumentIdentity& identity,
    const std::optional<StoredDocument>& previous, const SaveOptions& options) const
{
    // With "v1" opened and "v2" stored, somebody else was faster. An empty based_on stands for a
    // new document, so any stored version means that the number is taken. Without based_on the
    // question is skipped.
    if (options.based_on && *options.based_on != stored_version(previous))
        throw SaveConflict(options.based_on->empty()
                ? fmt::format("Ein Dokument mit der Nummer '{}' existiert bereits.", identity.doc_id)
                : fmt::format(
                    "Das Dokument '{}' wurde inzwischen an anderer Stelle geändert. Bitte neu laden.",
                    identity.doc_id));
    // A status change keeps the version, since the document still says the same.
    const bool takes_back_status = !options.changes_status && previous
        && identity.status == DocumentStatus::DRAFT
        && normalize_status(previous->status) != DocumentStatus::DRAFT;
    // An invoice saved without based_on is not stopped here; the rules for status changes below
    // decide about it.
    if (takes_back_status && (options.based_on || !identity.is_invoice()))
        throw SaveConflict(fmt::format("{} {} ist kein Entwurf mehr und wird nicht überschrieben.",
            get_doc_type_label(identity.doc_type), identity.doc_id));
    if (!identity.is_invoice())
        return;

    // Empty for a new invoice. One that is created as FINAL right away therefore counts as a
    // change and needs the role, though there is no transition to check.
    const auto before = previous ? previous->status : std::string();
    const auto role = effective_role();
    if (previous && normalize_status(before) != identity.status)
        if (const auto change = DocumentLifecycleManager::validate_status_transition(
                identity.doc_type, before, identity.status);
            !change.allowed)
            throw refuse(change.reason, identity.doc_id, role, before, identity.status);
    check_approver(role, identity.doc_id, before, identity.status);
}

// Asks the question about the role alone, ahead of a save. Documents that are not invoices pass.
void SalesRepository::check_approval(const Json& document, const std::string& new_status) const
{
    if (document_type(document) != DocumentType::INVOICE)
        return;
    try {
        check_approver(
            effective_role(), snapshot_primary_id(document), document_status(document), new_status);
    } catch (const RefusedChange& refusal) {
        // This function has no transaction open, so the event can be written at once.
        database::append_audit_event(binding_.db_path, refusal.event);
        throw PermissionError(refusal.what());
    }
}

// The copy is a second safety: the document is stored already, so a failure is only logged.
void SalesRepository::copy_to_file(const DocumentIdentity& identity, const Json& snapshot,
    const std::optional<StoredDocument>& previous) const
{
    const auto& [type, id, version, status] = identity;
    const bool has_own_table = type == DocumentType::OFFER || type == DocumentType::OC;
    try {
        // Another computer may have given the number, too: nothing else knows its invoice.
        const bool was_issued = previous && is_issued(normalize_status(previous->status));
        // The old copy has to be read before write_copy replaces it. Only a row that was issued
        // already makes the comparison necessary; a copy that belongs to another invoice is set
        // aside.
        if (const auto copy = was_issued ? files_.read(type, id) : std::nullopt;
            copy && is_another_invoice(type, *copy, previous))
            files_.set_aside(type, id, *copy);
        // Offers and order confirmations have their own tables, so a copy of theirs is refreshed
        // if it exists but not created. For the other types it is written with each save.
        if (!has_own_table || files_.exists(type, id))
            write_copy(files_, identity, snapshot);
    } catch (const std::system_error& error) {
        LOG.warning("JSON-Kopie von {} nicht geschrieben: {}", short_document_id(id), error.what());
    }
}

// Returns false when there was nothing to remove; a forbidden or failed deletion throws. The
// callback needs a connection and is used on the database path.
bool SalesRepository::delete_document(const std::string& doc_type, const std::string& doc_id,
    const std::function<void(SQLite::Database& db)>& together_with)
{
    ensure_write_allowed("Dokument löschen");
    return remove_stored(normalize_doc_type(doc_type), doc_id, together_with);
}

namespace {

// Links end whether the document is their source or their target. They and the attachments are
// switched off and their rows stay, while the series are deleted.
void end_papers(SQLite::Database& db, const std::string& type, const std::string& id)
{
    database::execute(db,
        "UPDATE document_links SET is_active = 0 WHERE (source_doc_type = ? AND source_doc_id = ?)"
        " OR (target_doc_type = ? AND target_doc_id = ?)",
        {type, id, type, id});
    database::execute(db,
        "UPDATE document_attachments SET is_active = 0 WHERE owner_doc_type = ? AND owner_doc_id = ?",
        {type, id});
    // A later document with that number begins without a series.
    constexpr const char* SERIES
        = "SELECT id FROM series_templates WHERE source_doc_type = ? AND source_doc_id = ?";
    // The runs go first: they are found through the templates, and with those deleted the subquery
    // would be empty.
    database::execute(db, fmt::format("DELETE FROM series_runs WHERE series_id IN ({})", SERIES), {type, id});
    database::execute(db, fmt::format("DELETE FROM series_templates WHERE id IN ({})", SERIES), {type, id});
}

void check_deletion(
    const std::string& type, const std::string& id, const std::string& status, const std::string& role)
{
    // The audit event names "DELETED" as the status that was tried, which gives a refused deletion
    // the same form as a refused status change.
    if (!can_delete(type, status))
        throw refuse(fmt::format("{} {} hat den Status „{}“ und kann nicht gelöscht werden.",
                         get_doc_type_label(type), id, get_status_label(status)),
            id, role, status, "DELETED");
}

}

// Expects the normalized type and a caller who has checked the permission to write. The requested
// id may differ from the stored one, and id holds the one that is worked with.
bool SalesRepository::remove_stored(const std::string& type, const std::string& requested,
    const std::function<void(SQLite::Database& db)>& together_with)
{
    std::string id = requested;
    if (!use_db_) {
        const auto stored = files_.can_stand_in() ? files_.find(type, requested) : std::nullopt;
        if (!stored)
            return false;
        id = snapshot_primary_id(*stored);
        check_deletion(type, id, document_status(*stored), effective_role());
        // A null snapshot marks the pending entry as a deletion. It is listed before the copy is
        // removed, and names the version that was deleted.
        files_.add_pending({type, id, {}, nullptr, text_at(*stored, "meta.snapshot_id"), {}});
        end_mirrored_links(type, id);
        return files_.remove(type, id);
    }
    try {
        auto db = connect(database::Access::write);
        id = find_document_id(db, type, requested);
        // Should the program die before the document is gone, the next start gives it back its copy.
        if (!id.empty() && files_.can_stand_in())
            database::append_change_journal_entry(db, "snapshots", id, "UPSERT");
        // Begins after the journal entry above, which has to be stored on its own: inside the
        // transaction it would vanish with a rollback.
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        const auto stored = id.empty() ? std::nullopt : read_document(db, type, id);
        const auto issued = find_issued_copy(db, files_, type, id.empty() ? requested : id);
        // No row, but perhaps a copy. An issued one has to pass the same rules for deletion;
        // otherwise the leftover file is removed, and its removal is the answer. Leaving here
        // rolls back a transaction that has written nothing.
        if (!stored) {
            if (issued)
                check_deletion(type, requested, document_status(*issued), effective_role());
            return files_.can_stand_in() && files_.remove(type, requested);
        }
        check_deletion(type, id, stored->status, effective_role());
        if (type == DocumentType::INVOICE) {
            finance::forget_invoice(db, id);
            database::append_audit_event(db, // its number is missing from now on
                invoice_event(id, {"invoice_deleted", {{"entity", "invoice"}, {"status", stored->status}}}));
        }
        // Runs while the row still exists, so the caller can read the document he is deleting. If
        // he throws, it stays.
        if (together_with)
            together_with(db);
        remove_document(db, type, id);
        end_papers(db, type, id);
        // Follows the earlier UPSERT. If the transaction fails, the UPSERT remains the last word
        // and the document counts as present.
        database::append_change_journal_entry(db, "snapshots", id, "DELETE");
        // Its copy would bring the document back.
        if (!issued && !files_.remove(type, id) && files_.exists(type, id))
            throw StorageError(fmt::format(
                "'{}' wurde nicht gelöscht: Die Sicherungskopie in „{}“ lässt sich nicht entfernen.", id,
                from_path(files_.folder(type))));
        // The commit comes after the copy is removed, so a file that cannot be deleted keeps the
        // document in the database. If the commit itself fails, the UPSERT entry from the start is
        // what brings the copy back.
        transaction.commit();
    } catch (const RefusedChange& refusal) {
        database::append_audit_event(binding_.db_path, refusal.event);
        throw PermissionError(refusal.what());
    } catch (const SQLite::Exception& error) {
        if (database::is_permit_refusal(error))
            throw PermissionError(right_lost(binding_.db_path));
        note_db_error("delete_document_db", error.what());
        throw StorageError(
            fmt::format("'{}' wurde nicht gelöscht: {}", requested, database::describe_failure(error)));
    }
    // Not part of the transaction, so it waits for the commit: a deletion that was rolled back
    // must leave these links as they were.
    end_mirrored_links(type, id);
    journal({{"documents", type, id, "delete"}});
    return true;
}

}
