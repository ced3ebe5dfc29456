/*
 * Keeps a SQLite journal of the records and files changed in a checkout and not yet committed.
 * Writes first pass through `ensure_ready`, which creates, upgrades or rebuilds the journal, then
 * change rows in one transaction. Reads skip that step, so they create nothing and treat an absent
 * journal as having no open rows. Committing sets a flag on the rows, while `reset_uncommitted`
 * deletes the open ones. Connections are opened per operation and not shared, so writers exclude
 * one another through SQLite's write lock. Exceptions from the database work end in `guarded`,
 * which logs them and returns a failure value.
 */
#include "team_checkout/state/dirty_journal.h"

#include "database/connection.h"
#include "database/failure_text.h"
#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("dirty_journal");

// Text, because it is compared with a TEXT column. It has to change whenever the tables, added
// columns or indexes below do: `upgrade` returns early for a journal that already carries this
// value.
constexpr const char* SCHEMA_VERSION = "2";
// Handed to SQLite as the busy timeout: a connection waits up to 15 seconds for another one's lock
// before it throws.
constexpr int LOCK_WAIT_MS = 15000;

// No unique constraint guards the open rows; the `store` functions keep them to one per record by
// looking for an open row before they insert. Since the tables are created only if absent, a
// column added here reaches existing journals only through FILE_COLUMNS.
constexpr const char* TABLES = R"sql(
CREATE TABLE IF NOT EXISTS journal_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS dirty_entities (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    checkout_id TEXT NOT NULL,
    domain TEXT NOT NULL,
    entity_type TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    op TEXT NOT NULL,
    changed_at_utc TEXT NOT NULL,
    changed_by TEXT,
    committed INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS dirty_files (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    checkout_id TEXT NOT NULL,
    domain TEXT NOT NULL DEFAULT '',
    kind TEXT NOT NULL DEFAULT '',
    file_kind TEXT,
    logical_id TEXT NOT NULL DEFAULT '',
    local_rel_path TEXT NOT NULL DEFAULT '',
    target_rel_path TEXT NOT NULL DEFAULT '',
    relpath TEXT,
    op TEXT NOT NULL DEFAULT 'update',
    file_hash TEXT,
    size_bytes INTEGER,
    changed_at_utc TEXT NOT NULL,
    changed_by TEXT,
    committed INTEGER NOT NULL DEFAULT 0
);
)sql";

// What journals of older versions lack.
constexpr std::pair<const char*, const char*> FILE_COLUMNS[] = {
    {"kind", "TEXT NOT NULL DEFAULT ''"},
    {"logical_id", "TEXT NOT NULL DEFAULT ''"},
    {"local_rel_path", "TEXT NOT NULL DEFAULT ''"},
    {"target_rel_path", "TEXT NOT NULL DEFAULT ''"},
    {"op", "TEXT NOT NULL DEFAULT 'update'"},
    {"size_bytes", "INTEGER"},
    {"domain", "TEXT NOT NULL DEFAULT ''"},
    {"file_hash", "TEXT"},
    {"file_kind", "TEXT"},
    {"relpath", "TEXT"},
};

// Kept apart from TABLES because the last index names `kind`, a column that an older `dirty_files`
// gets only from the ALTER statements that run in between.
constexpr const char* INDEXES = R"sql(
CREATE INDEX IF NOT EXISTS idx_dirty_entities_checkout_committed
    ON dirty_entities (checkout_id, committed, changed_at_utc);
CREATE INDEX IF NOT EXISTS idx_dirty_files_checkout_committed
    ON dirty_files (checkout_id, committed, changed_at_utc);
CREATE INDEX IF NOT EXISTS idx_dirty_files_checkout_kind
    ON dirty_files (checkout_id, kind, committed, changed_at_utc);
)sql";

enum class Missing { fail, create };

// With `Missing::fail` an absent file makes the constructor throw. Otherwise SQLite would leave an
// empty database behind, and the caller would stumble over missing tables instead.
SQLite::Database open(const std::filesystem::path& path, Missing missing)
{
    if (missing == Missing::create)
        std::filesystem::create_directories(path.parent_path());
    const int create = missing == Missing::create ? SQLite::OPEN_CREATE : 0;
    return SQLite::Database(from_path(path), SQLite::OPEN_READWRITE | create, LOCK_WAIT_MS);
}

// Takes the write lock at once instead of at the first write. A transaction that reads first and
// writes later, as storing a file entry does, could otherwise be refused the lock midway. Without
// a commit, the destructor rolls back.
SQLite::Transaction begin(SQLite::Database& db)
{
    return SQLite::Transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
}

// Brings a new or older journal to SCHEMA_VERSION; a current one costs two lookups and no write
// lock. Two connections may both find the version outdated. The second then waits in `begin` and
// repeats steps that do no harm when done twice.
void upgrade(SQLite::Database& db)
{
    // Has to come before the transaction, since SQLite cannot switch to WAL inside one.
    db.exec("PRAGMA journal_mode=WAL");
    // The table is looked up first because selecting from a missing one throws, and a new file has
    // none.
    if (database::table_exists(db, "journal_meta")
        && database::query_value(db, "SELECT value FROM journal_meta WHERE key = 'schema_version'")
            == SCHEMA_VERSION)
        return;
    // Schema changes are transactional in SQLite, so tables, columns, indexes and the version
    // number appear together or not at all. A journal interrupted here keeps its old version and
    // is upgraded at the next call.
    auto transaction = begin(db);
    db.exec(TABLES);
    // SQLite accepts an added NOT NULL column only with a default that is not null, hence the
    // defaults in FILE_COLUMNS. Rows already there take on that default, such as '' for `kind`,
    // which is why readers fall back to `file_kind`.
    for (const auto& [column, declaration] : FILE_COLUMNS)
        if (!database::column_exists(db, "dirty_files", column))
            db.exec(fmt::format("ALTER TABLE dirty_files ADD COLUMN {} {}", column, declaration));
    db.exec(INDEXES);
    database::execute(db, "INSERT OR REPLACE INTO journal_meta (key, value) VALUES ('schema_version', ?)",
        {SCHEMA_VERSION});
    transaction.commit();
}

// Throws SQLite::Exception when the file is damaged.
void make_ready(const std::filesystem::path& path)
{
    auto db = open(path, Missing::create);
    upgrade(db);
    // Opening a database reads little of it. Fetching the open rows of both tables makes damage in
    // them show up now, while `ensure_ready` can still rebuild, and not in the middle of a later
    // write.
    for (const char* table : {"dirty_entities", "dirty_files"})
        database::query(db, fmt::format("SELECT * FROM {} WHERE committed = 0", table));
    const auto writable = begin(db); // one that can only be read has opened all the same
}

// Entries

std::string normalize_op(std::string_view op)
{
    // " DELETE " becomes "delete"; an empty or unknown name such as "upsert" counts as "update".
    const auto name = to_lower(trimmed(op));
    return name == "insert" || name == "delete" ? name : "update";
}

// Gives one spelling to paths that are compared as text: "\docs\a.pdf" becomes "docs/a.pdf". For a
// path of slashes alone the search finds nothing, and the limit to the text's size makes `erase`
// remove everything.
std::string normalize_path(const std::string& path)
{
    auto text = trimmed(replace_all(path, "\\", "/"));
    return text.erase(0, std::min(text.find_first_not_of('/'), text.size()));
}

// Domain, type and id together identify a record, so case and blanks must not make two of one.
// Throws when domain or id is empty; a missing type becomes "DOCUMENT".
DirtyEntity normalized(const DirtyEntity& entity)
{
    DirtyEntity result{to_lower(trimmed(entity.domain)), to_upper(trimmed(entity.entity_type)),
        trimmed(entity.entity_id), normalize_op(entity.op)};
    if (result.entity_type.empty())
        result.entity_type = "DOCUMENT";
    if (result.domain.empty() || result.entity_id.empty())
        throw std::invalid_argument("dirty entity unvollständig");
    return result;
}

// Fills gaps before checking: an empty domain takes the kind, an empty target path the local one.
// The domain is therefore not among the required fields. A negative size becomes 0, while an
// unknown size stays unknown.
DirtyFileEntry normalized(const DirtyFileEntry& file)
{
    DirtyFileEntry result;
    result.kind = to_lower(trimmed(file.kind));
    result.domain = to_lower(trimmed(file.domain));
    if (result.domain.empty())
        result.domain = result.kind;
    result.logical_id = trimmed(file.logical_id);
    result.local_rel_path = normalize_path(file.local_rel_path);
    result.target_rel_path = normalize_path(file.target_rel_path);
    if (result.target_rel_path.empty())
        result.target_rel_path = result.local_rel_path;
    result.op = normalize_op(file.op);
    result.file_hash = to_lower(trimmed(file.file_hash));
    if (file.size_bytes)
        result.size_bytes = std::max<int64_t>(0, *file.size_bytes);

    const std::pair<const std::string&, const char*> required[]
        = {{result.kind, "kind"}, {result.logical_id, "logical_id"},
            {result.local_rel_path, "local_rel_path"}, {result.target_rel_path, "target_rel_path"}};
    for (const auto& [value, name] : required)
        if (value.empty())
            throw std::invalid_argument(fmt::format("dirty file {} fehlt", name));
    return result;
}

// Picks the matching `normalized` by entry type. One incomplete entry throws and so rejects the
// whole list.
template <class Entry>
std::vector<Entry> all_normalized(const std::vector<Entry>& entries)
{
    std::vector<Entry> result;
    for (const auto& entry : entries)
        result.push_back(normalized(entry));
    return result;
}

// Writing one entry: the open row of the same record is updated, so that a commit meets each record once.

void store(SQLite::Database& db, const std::string& checkout_id, const DirtyEntity& entity,
    const std::string& now, const Json& changed_by)
{
    // Only an open row is matched, so a change made after a commit starts a new row. The latest
    // operation replaces the earlier one: "insert" followed by "delete" leaves one open row with
    // "delete".
    const bool known = database::execute(db,
        "UPDATE dirty_entities SET op = ?, changed_at_utc = ?, changed_by = ?"
        " WHERE checkout_id = ? AND domain = ? AND entity_type = ? AND entity_id = ? AND committed = 0",
        {entity.op, now, changed_by, checkout_id, entity.domain, entity.entity_type, entity.entity_id});
    if (!known)
        database::execute(db,
            "INSERT INTO dirty_entities (checkout_id, domain, entity_type, entity_id, op, changed_at_utc,"
            " changed_by) VALUES (?, ?, ?, ?, ?, ?, ?)",
            {checkout_id, entity.domain, entity.entity_type, entity.entity_id, entity.op, now, changed_by});
}

void store(SQLite::Database& db, const std::string& checkout_id, const DirtyFileEntry& file,
    const std::string& now, const Json& changed_by)
{
    // The local path is not part of the key, so a file that moved locally updates its open row.
    // `max(id)` always yields a row, null when nothing matches, and picks the newest should
    // several be open.
    const auto id = database::query_value(db,
        "SELECT max(id) FROM dirty_files WHERE checkout_id = ? AND kind = ? AND logical_id = ?"
        " AND target_rel_path = ? AND committed = 0",
        {checkout_id, file.kind, file.logical_id, file.target_rel_path});
    // These ten values stand in the order of the first ten columns of both statements below, so
    // the three must change together. `with` appends what differs: three key values for the
    // insert, the row id for the update. Kind and local path are written twice, to keep
    // `file_kind` and `relpath` filled as well.
    const database::Values values{file.domain, file.kind, file.local_rel_path, file.local_rel_path,
        file.target_rel_path, file.op, text_or_null(file.file_hash),
        file.size_bytes ? Json(*file.size_bytes) : Json(), now, changed_by};
    const auto with = [&](std::initializer_list<Json> more) {
        auto all = values;
        all.insert(all.end(), more);
        return all;
    };
    if (id.is_null())
        database::execute(db,
            "INSERT INTO dirty_files (domain, file_kind, relpath, local_rel_path, target_rel_path, op,"
            " file_hash, size_bytes, changed_at_utc, changed_by, checkout_id, kind, logical_id)"
            " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
            with({checkout_id, file.kind, file.logical_id}));
    else
        database::execute(db,
            "UPDATE dirty_files SET domain = ?, file_kind = ?, relpath = ?, local_rel_path = ?,"
            " target_rel_path = ?, op = ?, file_hash = ?, size_bytes = ?, changed_at_utc = ?, changed_by = ?"
            " WHERE id = ?",
            with({id}));
}

// Reading

std::vector<Json> open_rows(
    const std::filesystem::path& path, const char* table, const std::string& checkout_id)
{
    // No journal simply means no open changes; it is created by the first write, not by reading.
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored))
        return {};
    auto db = open(path, Missing::fail);
    // An empty id selects the open rows of all checkouts, which `latest_checkout_id` relies on.
    // Both places use ?1, so the id is bound once. Rows of the same time, as one batch produces,
    // stay in the order of their ids.
    return database::query(db,
        fmt::format("SELECT * FROM {} WHERE committed = 0 AND (?1 = '' OR checkout_id = ?1)"
                    " ORDER BY changed_at_utc, id",
            table),
        {trimmed(checkout_id)});
}

DirtyEntity entity_from(const Json& row)
{
    return {text_at(row, "domain"), text_at(row, "entity_type"), text_at(row, "entity_id"),
        normalize_op(text_at(row, "op"))};
}

// Rows of older journals have the path and the kind in other columns.
DirtyFileEntry file_from(const Json& row)
{
    DirtyFileEntry file;
    file.domain = text_at(row, "domain");
    file.kind = to_lower(trimmed(first_text(row, {"kind", "file_kind"})));
    file.logical_id = text_at(row, "logical_id");
    file.local_rel_path = normalize_path(first_text(row, {"local_rel_path", "relpath"}));
    file.target_rel_path = normalize_path(first_text(row, {"target_rel_path", "local_rel_path", "relpath"}));
    file.op = normalize_op(text_at(row, "op"));
    file.file_hash = text_at(row, "file_hash");
    if (const Json& size = get(row, "size_bytes"); size.is_number())
        file.size_bytes = size.get<int64_t>();
    return file;
}

// The table name and `from_row` must belong together, since nothing checks that the rows have the
// columns the function looks for.
template <class Entry>
std::vector<Entry> read_open(const std::filesystem::path& path, const char* table,
    const std::string& checkout_id, Entry (*from_row)(const Json&))
{
    std::vector<Entry> entries;
    for (const Json& row : open_rows(path, table, checkout_id))
        entries.push_back(from_row(row));
    return entries;
}

// `by_op` counts records and files together, the other counters keep them apart. An inserted and
// an updated record plus one updated file give `data_dirty_count` 2, `dirty_files_count` 1 and
// `by_op` insert 1, update 2.
DirtyJournalStatus read_status(const std::filesystem::path& path, const std::string& checkout_id)
{
    DirtyJournalStatus status;
    for (const auto& entity : read_open(path, "dirty_entities", checkout_id, entity_from)) {
        ++status.data_dirty_count;
        ++status.by_domain[text_or(to_lower(entity.domain), "unknown")];
        ++status.by_op[entity.op];
    }
    for (const auto& file : read_open(path, "dirty_files", checkout_id, file_from)) {
        ++status.dirty_files_count;
        ++status.by_op[file.op];
        ++status.files_by_kind[text_or(file.kind, "file")];
    }
    return status;
}

// Runs the work, turning an exception into what `failed` makes of its text.
template <class Work, class Failed>
auto guarded(Work work, Failed failed) -> decltype(work())
{
    try {
        return work();
    } catch (const std::exception& error) {
        LOG.warning("{}", error.what());
        // The text lives only until `failed` returns, so `failed` must copy what it wants to keep.
        return failed(database::describe_failure(error).c_str());
    }
}

// Changed rows are found again when the working copy is compared with its original. Attachments are known by
// their files alone; one that the team has already is not carried twice.
void enter_attachments(const std::filesystem::path& path)
{
    const auto checkout = path.parent_path();
    const auto id = text_at(read_json_file(checkout / "checkout_state.json").value, "checkout_id");
    // With the error code, a missing attachments folder yields an empty loop instead of an
    // exception. Paths are entered relative to this folder: attachments/2024/a.pdf becomes
    // "2024/a.pdf".
    const auto folder = checkout / "attachments";
    auto db = open(path, Missing::fail);
    auto transaction = begin(db);
    std::error_code none;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, none))
        if (const auto file = from_path(entry.path().lexically_relative(folder)); entry.is_regular_file())
            store(db, id, normalized(DirtyFileEntry{"attachments", "attachment", file, file}), utc_now_iso(),
                Json());
    transaction.commit();
}

// Replaces a damaged journal under the file lock. The check is repeated once the lock is held,
// because a journal that another thread has just rebuilt must not be put aside as well.
void rebuild(const std::filesystem::path& path)
{
    const auto lock = lock_file_changes(path);
    try {
        return make_ready(path); // another thread was faster
    } catch (const SQLite::Exception& error) {
        // A locked or unwritable journal may be perfectly intact, so only real damage leads to a
        // replacement.
        if (!database::is_damage(error))
            throw;
        LOG.warning("Damaged journal kept as {}: {}", from_path(keep_damaged_aside(path)), error.what());
    }
    // SQLite finds these side files by name. Left behind, the old write-ahead log would be taken
    // for that of the new journal.
    for (const char* ending : {"-wal", "-shm"}) {
        auto file = path;
        std::filesystem::remove(file += ending);
    }
    make_ready(path);
    enter_attachments(path);
}

JournalResult failure(const std::string& text)
{
    return {.error = text};
}

template <class Entry>
JournalResult write_entries(const TeamCheckoutDirtyJournalService& journal, const std::string& checkout_id,
    const std::vector<Entry>& entries, const std::string& changed_by)
{
    const auto checkout = trimmed(checkout_id);
    // Also creates or repairs the journal, which is why the open below may insist on an existing
    // file.
    if (auto prepared = journal.prepare_write(checkout); !prepared.ok())
        return prepared;
    return guarded(
        [&] {
            // Done before the database is opened, so an incomplete entry fails the call with
            // nothing written.
            const auto complete = all_normalized(entries);
            // One time for the whole batch, which is also returned to the caller.
            const auto now = utc_now_iso();
            auto db = open(journal.path(), Missing::fail);
            auto transaction = begin(db);
            for (const auto& entry : complete)
                store(db, checkout, entry, now, text_or_null(trimmed(changed_by)));
            // Has to precede `read_status`, which opens connections of its own and would not see
            // uncommitted rows.
            transaction.commit();
            return JournalResult{{}, now, read_status(journal.path(), checkout)};
        },
        failure);
}

// Runs `change` in one transaction, so its statements take effect together or not at all. True
// means that it was committed, not that a row matched.
bool change_rows(
    const TeamCheckoutDirtyJournalService& journal, const std::function<void(SQLite::Database&)>& change)
{
    return journal.ensure_ready()
        && guarded(
            [&] {
                auto db = open(journal.path(), Missing::fail);
                auto transaction = begin(db);
                change(db);
                transaction.commit();
                return true;
            },
            [](const char*) { return false; });
}

}

TeamCheckoutDirtyJournalService::TeamCheckoutDirtyJournalService(const std::filesystem::path& journal_path)
    : path_(expand_path(from_path(journal_path)))
{
}

// The usual check runs without the file lock; `rebuild` takes it only once damage is found. Other
// errors, and a rebuild that fails, end as false.
bool TeamCheckoutDirtyJournalService::ensure_ready() const
{
    return guarded(
        [&] {
            try {
                make_ready(path_);
            } catch (const SQLite::Exception& error) {
                if (!database::is_damage(error))
                    throw;
                rebuild(path_);
            }
            return true;
        },
        [](const char*) { return false; });
}

JournalResult TeamCheckoutDirtyJournalService::prepare_write(const std::string& checkout_id) const
{
    if (trimmed(checkout_id).empty())
        return failure("checkout_id fehlt für Dirty Journal.");
    if (!ensure_ready())
        return failure("Dirty Journal konnte nicht initialisiert werden.");
    // Counts that cannot be read are reported as zeros and do not stop the write.
    return {.open = get_open_status(checkout_id).value_or(DirtyJournalStatus())};
}

JournalResult TeamCheckoutDirtyJournalService::write_change_set(const std::string& checkout_id,
    const std::vector<DirtyEntity>& entities, const std::string& changed_by) const
{
    if (trimmed(checkout_id).empty() || entities.empty())
        return failure("checkout_id oder entities fehlen für Dirty Journal.");
    return write_entries(*this, checkout_id, entities, changed_by);
}

JournalResult TeamCheckoutDirtyJournalService::journal_files(const std::string& checkout_id,
    const std::vector<DirtyFileEntry>& files, const std::string& changed_by) const
{
    if (trimmed(checkout_id).empty() || files.empty())
        return failure("checkout_id oder files fehlen für Dirty Journal.");
    return write_entries(*this, checkout_id, files, changed_by);
}

// An empty list can also mean that reading failed. A caller that has to tell the two apart needs
// `get_open_status`, which is empty on failure but holds zeros when nothing is open.
std::vector<DirtyEntity> TeamCheckoutDirtyJournalService::list_open_dirty_entities(
    const std::string& checkout_id) const
{
    return guarded([&] { return read_open(path_, "dirty_entities", checkout_id, entity_from); },
        [](const char*) { return std::vector<DirtyEntity>(); });
}

std::vector<DirtyFileEntry> TeamCheckoutDirtyJournalService::list_open_dirty_files(
    const std::string& checkout_id) const
{
    return guarded([&] { return read_open(path_, "dirty_files", checkout_id, file_from); },
        [](const char*) { return std::vector<DirtyFileEntry>(); });
}

std::optional<DirtyJournalStatus> TeamCheckoutDirtyJournalService::get_open_status(
    const std::string& checkout_id) const
{
    return guarded([&] { return std::optional(read_status(path_, checkout_id)); },
        [](const char*) { return std::optional<DirtyJournalStatus>(); });
}

// The checkout of the most recent open change in either table, or an empty text when there is none
// or reading fails.
std::string TeamCheckoutDirtyJournalService::latest_checkout_id() const
{
    return guarded(
        [&] {
            std::string latest;
            std::string id;
            for (const char* table : {"dirty_entities", "dirty_files"})
                for (const Json& row : open_rows(path_, table, {}))
                    if (const auto time = text_at(row, "changed_at_utc"); time >= latest) {
                        latest = time;
                        id = text_at(row, "checkout_id");
                    }
            return id;
        },
        [](const char*) { return std::string(); });
}

bool TeamCheckoutDirtyJournalService::mark_entities_committed(
    const std::string& checkout_id, const std::vector<DirtyEntity>& entities) const
{
    return change_rows(*this, [&](SQLite::Database& db) {
        for (const auto& entity : entities)
            database::execute(db,
                "UPDATE dirty_entities SET committed = 1 WHERE committed = 0 AND checkout_id = ?"
                " AND domain = ? AND entity_type = ? AND entity_id = ?",
                {trimmed(checkout_id), to_lower(trimmed(entity.domain)),
                    to_upper(trimmed(entity.entity_type)), trimmed(entity.entity_id)});
    });
}

bool TeamCheckoutDirtyJournalService::mark_files_committed(
    const std::string& checkout_id, const std::vector<DirtyFileEntry>& files) const
{
    return change_rows(*this, [&](SQLite::Database& db) {
        for (const auto& file : files)
            database::execute(db,
                "UPDATE dirty_files SET committed = 1 WHERE committed = 0 AND checkout_id = ?"
                " AND lower(coalesce(nullif(kind, ''), file_kind)) = ? AND logical_id = ?"
                " AND coalesce(nullif(target_rel_path, ''), nullif(local_rel_path, ''), relpath) = ?",
                {trimmed(checkout_id), to_lower(trimmed(file.kind)), trimmed(file.logical_id),
                    normalize_path(
                        file.target_rel_path.empty() ? file.local_rel_path : file.target_rel_path)});
    });
}

// An empty id is no wildcard here, unlike in `open_rows`: the statement compares it literally.
bool TeamCheckoutDirtyJournalService::mark_all_committed(const std::string& checkout_id) const
{
    return change_rows(*this, [&](SQLite::Database& db) {
        for (const char* table : {"dirty_entities", "dirty_files"})
            database::execute(db,
                fmt::format("UPDATE {} SET committed = 1 WHERE committed = 0 AND checkout_id = ?", table),
                {trimmed(checkout_id)});
    });
}

// Forgets the open changes of one checkout in both tables; rows already marked as committed stay.
bool TeamCheckoutDirtyJournalService::reset_uncommitted(const std::string& checkout_id) const
{
    return change_rows(*this, [&](SQLite::Database& db) {
        for (const char* table : {"dirty_entities", "dirty_files"})
            database::execute(db,
                fmt::format("DELETE FROM {} WHERE committed = 0 AND checkout_id = ?", table),
                {trimmed(checkout_id)});
    });
}

}
