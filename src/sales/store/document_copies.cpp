/*
 * Keeps a file copy of stored documents in step with the database and notices when that database
 * has been exchanged for another one. A mark file holds the newest journal row up to which the
 * copies were settled. settle_copies looks that row up again, replays the changes after it through
 * settle_copy and then moves the mark on. find_issued_copy is the guard before a copy is
 * overwritten or removed: while it returns something, the copy stays as it is. A team's database
 * has a mark of its own, written by accept_team_database and read by find_lost_invoices.
 */
#include "sales/store/document_copies.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "sales/document/snapshot_model.h"
#include "sales/rules/draft.h"
#include "sales/store/document_table.h"
#include "sales/store/sales_repository.h"

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("document_copies");

// Names the last change that all copies have: its number alone could belong to another database.
fs::path mark_file()
{
    return get_sales_root() / "copied_until.json";
}

// Each copy follows its document at once: only the last ones can be missing.
constexpr int LAST_CHANGES = 20;
// Tolerance between the journal's time and the folder's: with a change at 10:00:00, a folder
// written at 10:00:04 still fits it, one written at 10:00:06 does not.
constexpr std::chrono::seconds A_MOMENT(5);

// The condition becomes part of the SQL text, so pass fixed text there and every variable part
// through values. The three columns are compared as a whole with a mark, so a mark must be written
// with just these fields.
Json change(SQLite::Database& db, const std::string& condition, const database::Values& values = {})
{
    return database::query_row(
        db, "SELECT seq, entity_id, changed_at_utc FROM change_journal WHERE " + condition, values);
}

Json last_change(SQLite::Database& db)
{
    // With an empty journal max(seq) is NULL, which equals nothing, so no row is found.
    return change(db, "seq = (SELECT max(seq) FROM change_journal)");
}

// Copies were written or removed after the last change that the database knows.
bool is_behind(const Json& last, const fs::path& copies)
{
    // Without a folder there are no copies that could be ahead of the database.
    std::error_code missing;
    const auto written = platform::write_time(copies, missing);
    if (missing)
        return false;
    // The mark is written after the copies it covers. A folder no younger than the mark was
    // therefore settled already, and the journal's time need not be asked.
    if (const auto settled = platform::write_time(mark_file(), missing); !missing && written <= settled)
        return false;
    // If the last change has no readable time, copies younger than the mark count as ahead:
    // nothing in the database accounts for them.
    const auto known = parse_utc_iso(text_at(last, "changed_at_utc"));
    return !known || std::chrono::file_clock::to_sys(written) > *known + A_MOMENT;
}

// Up to where the copies of a team's invoices were compared with its database, and with which one.
fs::path team_mark_file(const DocumentFiles& files)
{
    return files.links_file().parent_path() / "compared_until.json";
}

bool is_draft(const std::string& status)
{
    return normalize_status(status) == DocumentStatus::DRAFT;
}

// As offers may. Their copy can be older than that.
bool has_become_draft_again(const std::string& type, const Json& stored, const Json& copy)
{
    // The times are compared as text, which gives their order only while both have the same ISO
    // format. An invoice is excluded: if it is stored as a draft while its copy is issued, the
    // copy keeps its protection.
    constexpr const char* TIME = "meta.status_updated_at";
    return type != DocumentType::INVOICE && text_at(stored, TIME) > text_at(copy, TIME);
}

// Not the database to which the copies belong: its file was deleted, or replaced by an older one.
bool is_another(SQLite::Database& db, const DocumentFiles& files, const Json& mark, const Json& last)
{
    // Suppose the mark holds seq 120 and a backup ends at 100: row 120 is not found, so it is
    // another database. Once that one has grown to 120 itself, its row still differs in document
    // or time. Without a mark only the folder's time can tell.
    return (!mark.is_null() && change(db, "seq = ?", {get(mark, "seq")}) != mark)
        || is_behind(last, files.folder(DocumentType::INVOICE));
}

bool knows_invoice(SQLite::Database& db, const Json& issued)
{
    return is_known(read_document(db, DocumentType::INVOICE, snapshot_primary_id(issued)), issued);
}

Json changed_since(SQLite::Database& db, const Json& mark)
{
    // The limit applies to journal rows before DISTINCT, not to documents. With the mark at 100
    // and snapshot changes up to 150, rows 131 to 150 are looked at, and three changes of one
    // document among them give one id.
    return database::query(db,
        "SELECT DISTINCT entity_id FROM (SELECT entity_id FROM change_journal"
        " WHERE domain = 'snapshots' AND seq > ? ORDER BY seq DESC LIMIT ?)",
        {as_int(get(mark, "seq")), LAST_CHANGES});
}

// Writes the stored snapshot over the copy if the two differ. Nothing happens if the document is
// not stored, has no snapshot, or if the copy is of something issued that the table lacks.
void settle_copy(
    SQLite::Database& db, const DocumentFiles& files, const std::string& type, const std::string& id)
{
    const auto stored = read_document(db, type, id);
    const auto copy = files.read(type, id);
    // An invoice gets a copy even if it has none yet. For other types only an existing copy is
    // renewed.
    const bool has_copy = type == DocumentType::INVOICE || files.exists(type, id);
    if (!stored || stored->snapshot.is_null() || !has_copy || copy == stored->snapshot
        || find_issued_copy(db, files, type, id))
        return;
    // find_issued_copy protects a copy only while the stored document is absent or a draft. If
    // another issued invoice is stored under the number, the flow arrives here, and the copy has
    // to be moved away before write replaces it.
    if (copy && is_another_invoice(type, *copy, stored))
        files.set_aside(type, id, *copy);
    files.write(type, id, stored->snapshot);
    LOG.info("Copy of {} written anew", short_document_id(id));
}

}

std::optional<Json> find_issued_copy(
    SQLite::Database& db, const DocumentFiles& files, const std::string& type, const std::string& number)
{
    // Where the files cannot stand in for the database, their copies prove nothing about a number.
    if (!files.can_stand_in())
        return std::nullopt;
    auto copy = files.read(type, number);
    // The second lookup may find a copy whose number is written differently from the one asked
    // for. That is why the table is then read with the number from the copy itself.
    if (!copy)
        copy = files.read_alike(type, number);
    if (!copy || is_draft(document_status(*copy)))
        return std::nullopt;
    const auto stored = read_document(db, type, snapshot_primary_id(*copy));
    // A stored draft does not count as the issued document, unless an offer or confirmation was
    // set back to draft later than its copy was made.
    const bool is_there
        = stored && (!is_draft(stored->status) || has_become_draft_again(type, stored->snapshot, *copy));
    return is_there ? std::nullopt : std::move(copy);
}

std::vector<std::string> left_out_invoices(SQLite::Database& db)
{
    std::vector<std::string> numbers;
    for (const Json& event :
        database::query(db, "SELECT DISTINCT entity_id FROM audit_events WHERE action = ?", {LEFT_OUT_EVENT}))
        numbers.push_back(text_at(event, "entity_id"));
    return numbers;
}

// Asks the copies first and then, for invoices alone, the audit trail. A result from the trail has
// type, number and status but no customer or amounts, so callers must not rely on more.
std::optional<Json> find_issued_elsewhere(
    SQLite::Database& db, const DocumentFiles& files, const std::string& type, const std::string& number)
{
    auto copy = find_issued_copy(db, files, type, number);
    if (copy || type != DocumentType::INVOICE)
        return copy;
    // Both numbers are compared in their sanitized form, so two spellings that become the same one
    // count as the same number.
    const auto safe_form = sanitize_doc_id(number);
    for (const auto& left_out : left_out_invoices(db)) {
        if (sanitize_doc_id(left_out) != safe_form)
            continue;
        const auto stored = read_document(db, type, left_out);
        if (stored && !is_draft(stored->status))
            continue; // it was taken over later
        Json issued{{"doc_type", type}};
        set_document_number(issued, left_out);
        set_status(issued, DocumentStatus::FINAL);
        return issued;
    }
    return std::nullopt;
}

// Without a stored document the answer is false. A stored one without a snapshot counts as known,
// because there is nothing to compare and its number is taken. Otherwise it must not be a draft
// and must agree in snapshot id or, failing that, in contents.
bool is_known(const std::optional<StoredDocument>& stored, const Json& issued)
{
    if (!stored || stored->snapshot.is_null())
        return stored.has_value();
    return !is_draft(stored->status)
        && (text_at(stored->snapshot, "meta.snapshot_id") == text_at(issued, "meta.snapshot_id")
            || same_contents(stored->snapshot, issued));
}

// Offers and confirmations never qualify, nor do copies whose status is not an issued one. This
// decides whether settle_copy sets a copy aside before overwriting it.
bool is_another_invoice(
    const std::string& type, const Json& copy, const std::optional<StoredDocument>& stored)
{
    return type == DocumentType::INVOICE && is_issued(normalize_status(document_status(copy)))
        && !is_known(stored, copy);
}

// Errors are logged and not passed on, and the mark then stays where it was, so the next call goes
// through the same changes again.
void settle_copies(const SalesRepository& repository)
{
    const DocumentFiles files(repository.db_path());
    if (!repository.use_db() || !files.can_stand_in())
        return;
    try {
        auto db = database::open_connection(repository.db_path(), database::Access::read);
        const auto mark = read_json_file(mark_file()).value;
        const auto last = last_change(db);
        // For another database the mark is left untouched. Moving it here would make
        // belongs_to_copies answer true before anyone has decided.
        if (last == mark || is_another(db, files, mark, last))
            return;
        // A journal row gives the id but not the type, so each type is tried. settle_copy returns
        // at once where no such document is stored.
        for (const Json& row : changed_since(db, mark))
            for (const auto* type : {DocumentType::INVOICE, DocumentType::OFFER, DocumentType::OC})
                settle_copy(db, files, type, text_at(row, "entity_id"));
        // This has to come last: the mark vouches for the copies before it, and is_behind expects
        // its file to be no older than their folder.
        write_json_file(mark_file(), last);
    } catch (const std::exception& error) {
        LOG.warning("Copies of documents not compared: {}", error.what());
    }
}

void take_back_copy(const fs::path& database, const std::string& type, const std::string& id)
{
    try {
        const DocumentFiles files(database);
        auto db = database::open_connection(database, database::Access::read);
        if (find_issued_copy(db, files, type, id))
            return;
        // With the old file gone, settle_copy finds nothing to compare or set aside and writes a
        // stored invoice anew. A draft that is not stored ends up without a copy.
        files.remove(type, id);
        settle_copy(db, files, type, id);
    } catch (const std::exception& error) {
        LOG.warning("Copy of {} not written: {}", short_document_id(id), error.what());
    }
}

// Unlike settle_copies this lets errors through, so a database that cannot be opened is not
// mistaken for a foreign one.
bool belongs_to_copies(const SalesRepository& repository)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    const DocumentFiles files(repository.db_path());
    return !is_another(db, files, read_json_file(mark_file()).value, last_change(db));
}

// Sets the mark without looking at a single copy. Both tests in is_another then pass: the row is
// in the journal, and the mark file is younger than the folder.
void bind_to_copies(const SalesRepository& repository)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    write_json_file(mark_file(), last_change(db));
}

void release_copies(const ReleasedCopies& state)
{
    try {
        // These fields match no journal row, so is_another says yes for whichever database is
        // opened, until bind_to_copies replaces the mark.
        write_json_file(mark_file(), // no change of any database
            {{"released", true}, {"last_day", state.last_day}, {"with_offers", state.with_offers}});
    } catch (const std::exception& error) {
        LOG.warning("Copies still belong to the former database: {}", error.what());
    }
}

std::optional<ReleasedCopies> find_released_copies()
{
    const auto mark = read_json_file(mark_file()).value;
    if (!flag_at(mark, "released"))
        return std::nullopt;
    return ReleasedCopies{text_at(mark, "last_day"), flag_at(mark, "with_offers")};
}

// Returns the issued copies that the database neither knows nor names as left out. The list is
// empty if the mark was made for a database with another instance id.
std::vector<Json> find_lost_invoices(const SalesRepository& repository)
{
    const auto& path = repository.db_path();
    const DocumentFiles files(path);
    const auto mark = read_json_file(team_mark_file(files)).value;
    if (text_at(mark, "database") != database::get_db_instance_id(path))
        return {}; // a new one, which need not know them
    auto db = database::open_connection(path, database::Access::read);
    const auto& seen = get(mark, "change");
    // If the marked change is still there, the history has not been cut before it, and copies from
    // the time of the mark on are enough. Otherwise older invoices may be lost too, and all copies
    // are read.
    const bool goes_on = change(db, "seq = ?", {get(seen, "seq")}) == seen;
    std::error_code ignored;
    auto copies = files.read_all(DocumentType::INVOICE,
        goes_on ? platform::write_time(team_mark_file(files), ignored) : fs::file_time_type::min());
    const auto left_out = left_out_invoices(db);
    std::erase_if(copies, [&](const Json& copy) {
        return is_draft(document_status(copy)) || knows_invoice(db, copy)
            || std::ranges::find(left_out, snapshot_primary_id(copy)) != left_out.end();
    });
    return copies;
}

// An error ends the loop, but copies not yet moved stay with the working copy, so a later call can
// go on with them.
void hand_over_copies(const fs::path& working_copy, const fs::path& team)
{
    try {
        const DocumentFiles own(working_copy), copies(team);
        auto db = database::open_connection(team, database::Access::read);
        for (const auto& copy : own.read_all(DocumentType::INVOICE)) {
            const auto id = snapshot_primary_id(copy);
            // An invoice that the team's database does not hold yet keeps its copy where it is.
            if (is_draft(document_status(copy)) || !knows_invoice(db, copy))
                continue;
            const auto former = copies.read(DocumentType::INVOICE, id);
            if (former && !is_draft(document_status(*former)) && !knows_invoice(db, *former))
                continue; // a restore has lost it, and the user has not decided yet what becomes of it
            copies.write(DocumentType::INVOICE, id, copy);
            own.remove(DocumentType::INVOICE, id); // only now: the program may die in between
        }
    } catch (const std::exception& error) {
        LOG.warning("Copies of a checkout not handed over: {}", error.what());
    }
}

// The file's own time matters as well as its contents: find_lost_invoices takes it as the date
// from which copies are examined.
void accept_team_database(const SalesRepository& repository)
{
    const auto& path = repository.db_path();
    auto db = database::open_connection(path, database::Access::read);
    write_json_file(team_mark_file(DocumentFiles(path)),
        {{"database", database::get_db_instance_id(path)}, {"change", last_change(db)}});
}

}
