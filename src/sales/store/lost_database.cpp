/*
 * Brings documents back from their copies after the local database was lost or exchanged for a
 * backup. One path looks for a backup when the database is empty; another collects copies that are
 * newer than what is stored, and these are then either saved through the repository or noted in
 * the audit as left out. When one database replaces another, the offers that only the former one
 * has in their latest state are first written as copies, and the copies are then released with the
 * day up to which the present database reaches.
 */
#include "sales/store/lost_database.h"

#include "database/audit.h"
#include "database/backups.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "sales/store/document_copies.h"
#include "sales/store/document_table.h"
#include "sales/store/sales_repository.h"

#include <fmt/chrono.h>

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("sales_repository");

// What follows from another document comes after it, and finds it.
constexpr const char* TYPES[] = {DocumentType::OFFER, DocumentType::OC, DocumentType::INVOICE};

// A new status leaves the version and the time of the last change as they are.
std::string time_of(const Json& document)
{
    // The times are compared as text, so both must be written in the same form.
    return std::max(text_at(document, "meta.updated_at"), text_at(document, "meta.status_updated_at"));
}

bool is_newer(const Json& copy, const std::optional<StoredDocument>& stored)
{
    // With equal times the stored document stays.
    return !stored || time_of(copy) > time_of(stored->snapshot);
}

// What has got the number of a copy meanwhile. The backup may be that of another company: what it has issued
// stays. A draft gives way, and the user is asked to save it under another number.
void make_way(const SalesRepository& repository, const Json& copy, const std::string& id)
{
    const auto type = document_type(copy);
    auto stored = repository.load_document(type, id);
    if (type != DocumentType::INVOICE || !stored || same_contents(*stored, copy))
        return;
    // The exception keeps the caller from reaching its save, so the issued invoice is not
    // overwritten.
    if (is_issued(normalize_status(document_status(*stored))))
        throw SaveConflict("In der Datenbank steht unter dieser Nummer eine andere Rechnung. Bitte stellen "
                           "Sie Ihre unter einer neuen aus, und sagen Sie es dem Kunden.");
    if (time_of(*stored) <= time_of(copy))
        return; // it has become this invoice
    // The draft is newer than the copy and differs from it. It is kept as a recovery copy, without
    // its version id, before the save puts the invoice in its place.
    set_path(*stored, "meta.snapshot_id", "");
    DocumentFiles(repository.db_path()).keep_recovery_copy(type, id, *stored);
}

// The user may have deleted the last document himself.
bool has_history(const fs::path& path)
{
    auto db = database::open_connection(path, database::Access::read);
    return !database::query_value(db, "SELECT 1 FROM change_journal LIMIT 1").is_null();
}

// A database that began anew after a loss knows nothing of what the lost one had.
bool began_together(SQLite::Database& one, SQLite::Database& other)
{
    constexpr const char* FIRST = "SELECT entity_id, changed_at_utc FROM change_journal ORDER BY seq LIMIT 1";
    // A backup shares its first journal entry with the database it was taken from, however far the
    // two have grown apart since. One that was set up anew starts with another entry.
    return database::query_row(one, FIRST) == database::query_row(other, FIRST);
}

// False when some may be lost, since the former database was damaged or new.
bool copy_offers_of(const fs::path& former, const fs::path& present)
{
    try {
        const DocumentFiles files(get_db_path());
        auto before = database::open_connection(former, database::Access::read);
        auto now = database::open_connection(present, database::Access::read);
        for (const auto* type : {DocumentType::OFFER, DocumentType::OC})
            for (const auto& id : document_ids_with_prefix(before, type, ""))
                if (const auto document = read_document(before, type, id); document
                    && is_newer(document->snapshot, read_document(now, type, id))
                    && !find_issued_copy(before, files, type, id))
                    files.write(type, id, document->snapshot);
        // Even a complete run returns false if the former database had itself begun anew, as it
        // could not show what was missing.
        return began_together(before, now);
    } catch (const std::exception& error) {
        // Copies written before the error remain; the result only says that there may be more.
        LOG.warning("Offers of the former database have no copies: {}", error.what());
        return false;
    }
}

}

fs::path find_backup_of_lost_database(const SalesRepository& repository)
{
    const auto& path = repository.db_path();
    // The journal is opened last, only if the database holds no data. An entry in it means that
    // the documents were deleted rather than lost.
    const bool is_lost = repository.use_db() && DocumentFiles(path).can_stand_in()
        && !database::holds_data(path) && !has_history(path);
    return is_lost ? database::find_good_backup() : fs::path();
}

bool may_have_newer_copies(const SalesRepository& repository)
{
    return !repository.read_only() && repository.use_db()
        && DocumentFiles(repository.db_path()).can_stand_in()
        && !(database::holds_data(repository.db_path()) && belongs_to_copies(repository));
}

std::vector<Json> find_newer_copies(const SalesRepository& repository)
{
    std::vector<Json> newer;
    const DocumentFiles files(repository.db_path());
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    for (const auto* type : TYPES)
        for (auto& copy : files.read_all(type))
            if (const auto stored = read_document(db, type, snapshot_primary_id(copy));
                is_newer(copy, stored) || is_another_invoice(type, copy, stored)) {
                // The type is written into the copy because the functions that later receive it
                // read the type from there.
                set_path(copy, "meta.doc_type", type);
                newer.push_back(std::move(copy));
            }
    return newer;
}

void note_left_out(const fs::path& database, const std::vector<Json>& copies)
{
    for (const auto& copy : copies) {
        const auto invoice = extract_archive_row(copy, document_type(copy));
        // Drafts, offers and order confirmations leave no entry in the audit.
        if (invoice.doc_type == DocumentType::INVOICE && invoice.status != DocumentStatus::DRAFT)
            database::emit_business_audit(database, LEFT_OUT_EVENT, "invoice", invoice.id,
                {{"status", invoice.status}, {"date", invoice.date}, {"gross", invoice.gross}});
    }
}

std::vector<std::string> take_over_copies(SalesRepository& repository, std::vector<Json> copies)
{
    std::vector<std::string> refused;
    for (auto& copy : copies) {
        const auto id = snapshot_primary_id(copy);
        try {
            // Must come before the save, which would otherwise replace a differing draft before it
            // is kept.
            make_way(repository, copy, id);
            repository.save_document_snapshot(copy, {.changes_status = true});
        } catch (const SalesError& refusal) {
            // One refusal does not stop the rest: it is logged, noted in the audit and returned as
            // a line with id and reason. Errors other than a SalesError end the loop, and later
            // copies are not tried.
            LOG.warning("Kopie von {} nicht übernommen: {}", short_document_id(id), refusal.what());
            note_left_out(repository.db_path(), {copy});
            refused.push_back(fmt::format("{}: {}", id, refusal.what()));
        }
    }
    return refused;
}

void release_copies_of(const fs::path& former, const fs::path& present)
{
    ReleasedCopies released{day_of_last_change(present)};
    release_copies(released); // the program may die before the offers are copied
    // True only if the copying ran through and both databases share their beginning.
    released.with_offers = copy_offers_of(former, present);
    release_copies(released);
}

std::string day_of_last_change(const fs::path& database)
{
    try {
        auto db = database::open_connection(database, database::Access::read);
        // The restoring of a backup is itself an audit event and would otherwise pass for the last
        // change. max() skips NULL, so one empty table does not hide the time from the other.
        const auto time = parse_utc_iso(as_text(database::query_value(db,
            "SELECT max(time) FROM (SELECT max(changed_at_utc) AS time FROM change_journal"
            " UNION ALL SELECT max(ts_utc) FROM audit_events WHERE action <> ?)",
            {database::RESTORE_EVENT})));
        // The stored time is UTC, the day shown is the local one: 23:30 UTC on 31 January gives
        // 01.02. on a PC one hour ahead. Without a readable time the text is empty.
        return time ? fmt::format("{:%d.%m.%Y}", fmt::localtime(std::chrono::system_clock::to_time_t(*time)))
                    : std::string();
    } catch (const SQLite::Exception& error) { // a damaged backup may have been accepted
        LOG.warning("Last change not found: {}", error.what());
        return {};
    }
}

}
