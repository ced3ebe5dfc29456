/*
 * Keeps a local SQLite copy of what lists need from a shared database and answers them from there.
 * The list calls run update() first: it compares the mark stored in local_sync_meta with the end
 * of the shared change_journal and then does nothing, replays the newer entries or copies the rows
 * anew. Rows and mark change in one transaction on the cache, so a failed update leaves the old
 * mark beside the old rows. Connections live for one call; after construction the threads share
 * only the files and the atomic last_check_.
 */
#include "shared_db/read_cache.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

#include <SQLiteCpp/Transaction.h>
#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace orvedo::shared_db {

namespace {

namespace fs = std::filesystem;
using database::query_row;
using database::query_value;

const Logger LOG("shared_cache");

// A cache with another value gets CACHE_SCHEMA_SQL run again by open_cache(). Raise it together
// with that script, or existing files keep their old tables.
constexpr const char* CACHE_SCHEMA_VERSION = "2";
constexpr auto SHARED_WAIT = std::chrono::seconds(5);
constexpr int CACHE_WAIT_MS = 3000;

constexpr const char* VERSION = "cache_schema_version";
constexpr const char* REVISION = "last_applied_revision";
constexpr const char* ENTRY = "last_applied_entry";
constexpr const char* SOURCE = "source_path";
constexpr const char* SYNC_TIME = "last_sync_utc";

std::string meta(SQLite::Database& cache, const char* key)
{
    return as_text(query_value(cache, "SELECT value FROM local_sync_meta WHERE key = ?", {key}));
}

void set_meta(SQLite::Database& cache, const char* key, const std::string& value)
{
    database::execute(
        cache, "INSERT OR REPLACE INTO local_sync_meta (key, value) VALUES (?, ?)", {key, value});
}

// A place in the change journal. The entry's own text tells whether the journal is still the same one: after
// a restore, other changes have taken the numbers.
struct JournalMark {
    long long revision = 0;
    std::string entry;
};

// Puts `where` into the SQL as it stands, so pass fixed text and hand over what varies in
// `values`.
JournalMark find_mark(SQLite::Database& shared, const std::string& where, const database::Values& values = {})
{
    if (!database::table_exists(shared, "change_journal"))
        return {};
    const auto row = query_row(shared,
        "SELECT seq, domain || ' ' || entity_id || ' ' || changed_at_utc AS entry FROM change_journal "
            + where,
        values);
    return row.is_null() ? JournalMark() : JournalMark{row["seq"].get<long long>(), text_at(row, "entry")};
}

JournalMark journal_end(SQLite::Database& shared)
{
    return find_mark(shared, "ORDER BY seq DESC LIMIT 1");
}

JournalMark applied_mark(SQLite::Database& cache)
{
    return {parse_integer(meta(cache, REVISION)).value_or(0), meta(cache, ENTRY)};
}

// Belongs in the transaction that copies the rows. A mark ahead of them would make replay() skip
// changes that never arrived.
void set_applied(SQLite::Database& cache, const JournalMark& mark)
{
    set_meta(cache, REVISION, std::to_string(mark.revision));
    set_meta(cache, ENTRY, mark.entry);
    set_meta(cache, SYNC_TIME, utc_now_iso());
}

// With 120 applied, a restore to 100 and 30 new changes, number 120 exists again but with another
// text. If the journal ends before 120, no entry is found and the texts differ as well. At 0
// nothing has been applied that could contradict.
bool follows(const JournalMark& applied, SQLite::Database& shared)
{
    return applied.revision == 0
        || find_mark(shared, "WHERE seq = ?", {applied.revision}).entry == applied.entry;
}

// Documents from before the journal was kept are in no entry: an empty cache is filled rather than continued.
bool needs_rebuild(SQLite::Database& cache, SQLite::Database& shared, const fs::path& shared_path)
{
    if (meta(cache, REVISION).empty() || meta(cache, SOURCE) != from_path(shared_path))
        return true;
    const auto applied = applied_mark(cache);
    if (!follows(applied, shared))
        return true;
    // The second condition keeps a shared database without documents from being copied again at
    // each call: once the marks agree, an empty cache is right.
    return query_value(cache, "SELECT 1 FROM cache_snapshots LIMIT 1").is_null()
        && journal_end(shared).revision != applied.revision;
}

void rebuild(SQLite::Database& cache, SQLite::Database& shared, const fs::path& shared_path)
{
    // Read before the rows: what changes meanwhile is applied once more by the next update.
    const auto mark = journal_end(shared);
    copy_all_rows(shared, cache);
    set_meta(cache, SOURCE, from_path(shared_path));
    set_applied(cache, mark);
}

// Copies a row once however many entries name it, but counts the entries: three changes to one
// customer are one id in the set and 3 in the answer.
int replay(SQLite::Database& cache, SQLite::Database& shared)
{
    // One read transaction: the end of the journal, its entries and the copied rows come from the
    // same state. Nothing is written to the shared database, so it ends without a commit.
    const SQLite::Transaction one_state(shared);
    const auto mark = journal_end(shared);
    std::map<std::string, std::set<std::string>> changed;
    int applied = 0;
    if (mark.revision > 0) {
        SQLite::Statement entries(shared, "SELECT domain, entity_id FROM change_journal WHERE seq > ?");
        entries.bind(1, static_cast<int64_t>(applied_mark(cache).revision));
        while (entries.executeStep()) {
            auto id = trimmed(entries.getColumn(1).getString());
            if (id.empty())
                continue;
            changed[to_lower(trimmed(entries.getColumn(0).getString()))].insert(std::move(id));
            ++applied;
        }
    }
    for (const auto& [domain, ids] : changed)
        copy_changed_rows(shared, cache, domain, to_compact_json(Json(ids)));
    set_applied(cache, mark);
    return applied;
}

// Names the cache folder. A failure to read the id is only logged; safe_segment() then gets an
// empty id together with 16 hex digits made from the path, so the constructor can go on.
std::string database_id(const fs::path& shared_path)
{
    std::string id;
    try {
        id = database::get_db_instance_id(shared_path);
    } catch (const std::exception& error) {
        LOG.warning("Shared cache db_instance_id resolve failed: {}", error.what());
    }
    const auto from_place = sha1_hex(from_path(shared_path)).substr(0, 16);
    return safe_segment(id, from_place);
}

// Takes SQLite's side files along: a WAL or journal left behind could be applied to the next file
// of that name. A missing file is no error for fs::remove, and one that cannot be removed is only
// logged.
void remove_cache_files(const fs::path& cache_path)
{
    for (const char* ending : {"", "-wal", "-shm", "-journal"}) {
        auto file = cache_path;
        std::error_code error;
        if (fs::remove(file += ending, error); error)
            LOG.warning("Could not remove cache.db: {}", error.message());
    }
}

bool is_any(const std::string& value)
{
    return value.empty() || value == "ALL" || value == "ALLE";
}

bool contains(const std::string& text, const std::string& lower_part)
{
    return to_lower(text).find(lower_part) != std::string::npos;
}

std::optional<CachedRecord> find_by_name(const std::vector<CachedRecord>& records, std::string_view name)
{
    const auto wanted = trimmed(name);
    if (!wanted.empty())
        for (const auto& record : records)
            if (equals_ignoring_case(trimmed(record.name), wanted))
                return record;
    return std::nullopt;
}

}

// The initialisers build on each other: db_id_ needs shared_db_path_, and folder_ needs db_id_.
// C++ runs them in the order of declaration, so keep that order in the class.
SharedCacheService::SharedCacheService(fs::path shared_db_path)
    : shared_db_path_(std::move(shared_db_path)), db_id_(database_id(shared_db_path_)),
      folder_(get_data_dir() / "shared_cache" / to_path(db_id_))
{
    std::error_code error;
    fs::create_directories(folder_, error);
    // The local data folder cannot be used, so the cache moves beside the shared database. If that
    // fails too, create_directories throws and there is no service.
    if (error) {
        beside_shared_db_ = true;
        folder_ = shared_db_path_.parent_path() / ".shared_cache_local" / to_path(db_id_);
        fs::create_directories(folder_);
    }
    open_cache();
}

SQLite::Database SharedCacheService::open_cache() const
{
    const auto path = folder_ / "cache.db";
    const auto open = [&] {
        SQLite::Database cache(from_path(path), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, CACHE_WAIT_MS);
        // Other workstations may use a cache that had to be placed beside the shared database.
        cache.exec(beside_shared_db_ ? "PRAGMA journal_mode=DELETE" : "PRAGMA journal_mode=WAL");
        cache.exec("PRAGMA synchronous=NORMAL");
        cache.exec("PRAGMA cache_size=-32000"); // KiB: long lists are sorted in memory
        const auto is_current = [&] {
            return database::table_exists(cache, "local_sync_meta")
                && meta(cache, VERSION) == CACHE_SCHEMA_VERSION;
        };
        // Tested again once the write lock is held: two threads may both find the tables missing,
        // and the second must not run the script over what the first has already set up.
        if (!is_current()) {
            SQLite::Transaction transaction(cache, SQLite::TransactionBehavior::IMMEDIATE);
            if (!is_current()) {
                cache.exec(CACHE_SCHEMA_SQL);
                set_meta(cache, VERSION, CACHE_SCHEMA_VERSION);
            }
            transaction.commit();
        }
        return cache;
    };
    try {
        return open();
    } catch (const SQLite::Exception& error) {
        // A lock or a missing right says nothing against the file, so only damage may cost the
        // cache its content.
        if (!database::is_damage(error))
            throw;
        LOG.warning("The read cache is damaged and filled anew: {}", error.what());
        remove_cache_files(path);
        return open();
    }
}

int SharedCacheService::update(bool force_rebuild)
{
    auto cache = open_cache();
    auto shared = database::open_connection(shared_db_path_, database::Access::read, SHARED_WAIT);
    // Taken before the journal is read, so that last_check_ does not claim changes that came after
    // the look.
    const auto checked = std::chrono::system_clock::now();
    // Most lists find nothing new: then nobody waits for a thread that fills the cache.
    if (!force_rebuild && !needs_rebuild(cache, shared, shared_db_path_)
        && journal_end(shared).revision == applied_mark(cache).revision) {
        last_check_ = checked;
        return 0;
    }
    SQLite::Transaction transaction(cache, SQLite::TransactionBehavior::IMMEDIATE);
    int applied = 0;
    // Asked again because another thread may have filled the cache during the wait for the write
    // lock; replay() may then find nothing left and answer 0.
    if (force_rebuild || needs_rebuild(cache, shared, shared_db_path_)) {
        rebuild(cache, shared, shared_db_path_);
        // A rebuild has no entries to count and answers the revision it reached, for example 120
        // for a journal that ends at 120.
        applied = static_cast<int>(applied_mark(cache).revision);
    } else {
        applied = replay(cache, shared);
    }
    transaction.commit();
    return applied;
}

void SharedCacheService::reset_local_cache(bool delete_preview)
{
    remove_cache_files(folder_ / "cache.db");
    if (delete_preview) {
        std::error_code error;
        fs::remove_all(folder_ / "preview_cache", error);
        if (error)
            LOG.warning("Could not remove preview_cache: {}", error.message());
    }
    // Also right when another thread has kept the old file alive.
    auto cache = open_cache();
    // Without REVISION the next update() rebuilds. VERSION stays, so open_cache() does not run the
    // schema again.
    database::execute(cache, "DELETE FROM local_sync_meta WHERE key <> ?", {VERSION});
    last_check_.store({});
}

std::vector<sales::ArchiveRow> SharedCacheService::list_cached_snapshots(const CachedDocumentFilter& filter)
{
    ensure_ready();
    std::string where = "1";
    database::Values values;
    // Each condition brings exactly one `?`, because the values are bound in the order in which
    // they were added.
    const auto add = [&](const std::string& condition, Json value) {
        where += " AND " + condition;
        values.push_back(std::move(value));
    };
    if (const auto type = to_upper(trimmed(filter.doc_type)); !is_any(type))
        add("doc_type = ?", type);
    // Empty names and "ALL" are left out: {"ALL", "OPEN"} filters by OPEN, {"ALL"} does not
    // filter. The array fills a single placeholder whatever its length.
    Json statuses = Json::array();
    for (const auto& status : filter.statuses)
        if (const auto name = to_upper(trimmed(status)); !is_any(name))
            statuses.push_back(name);
    if (!statuses.empty())
        add("upper(status) IN (SELECT value FROM json_each(?))", to_compact_json(statuses));
    if (const auto year = trimmed(filter.year); !year.empty() && to_lower(year) != "alle")
        add("substr(date_issue, 1, 4) = ?", year);

    auto cache = open_cache();
    SQLite::Statement rows(cache,
        "SELECT doc_id, doc_type, document_number, date_issue, customer_name, gross_total, status, due_date,"
        " currency, created_at, updated_at FROM cache_snapshots WHERE "
            + where + " ORDER BY updated_at DESC, date_issue DESC, document_number DESC");
    database::bind_values(rows, values);
    const auto search = to_lower(trimmed(filter.search));
    std::vector<sales::ArchiveRow> documents;
    documents.reserve(query_value(cache, "SELECT count(*) FROM cache_snapshots").get<size_t>());
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        auto& document = documents.emplace_back();
        document.id = text(0);
        document.doc_type = text(1);
        document.number = text(2);
        document.date = text(3);
        document.customer = text(4);
        document.gross = document.claim = rows.getColumn(5).getDouble();
        document.status = sales::normalize_status(text(6));
        document.due_date = text(7);
        document.currency = text(8);
        document.created_at = text(9);
        document.updated_at = text(10);
        if (!search.empty() && !contains(document.number, search) && !contains(document.customer, search)
            && !contains(document.id, search))
            documents.pop_back();
    }
    return documents;
}

// `table` becomes part of the SQL, since a table name cannot be bound: pass constants only.
std::vector<CachedRecord> SharedCacheService::list_records(const char* table)
{
    ensure_ready();
    auto cache = open_cache();
    SQLite::Statement rows(cache, fmt::format("SELECT * FROM {} WHERE is_deleted = 0 ORDER BY name", table));
    std::vector<CachedRecord> records;
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        // Read by position from SELECT *: moving a column in these tables changes what lands in
        // the record. Column 4 is passed over.
        records.push_back({text(0), text(1), text(2), text(3), text(5)});
    }
    return records;
}

std::vector<CachedRecord> SharedCacheService::list_cached_customers()
{
    return list_records("cache_customers");
}

std::vector<CachedRecord> SharedCacheService::list_cached_suppliers()
{
    return list_records("cache_suppliers");
}

std::vector<CachedRecord> SharedCacheService::list_cached_vendors()
{
    return list_records("cache_vendors");
}

std::optional<CachedRecord> SharedCacheService::find_cached_customer_by_name(std::string_view name)
{
    return find_by_name(list_cached_customers(), name);
}

std::optional<CachedRecord> SharedCacheService::find_cached_supplier_by_name(std::string_view name)
{
    return find_by_name(list_cached_suppliers(), name);
}

std::string SharedCacheService::last_check() const
{
    const auto time = last_check_.load();
    return time == std::chrono::system_clock::time_point() ? std::string() : to_utc_iso(time);
}

SharedCacheDiagnostics SharedCacheService::get_diagnostics() const
{
    SharedCacheDiagnostics state;
    state.db_id = db_id_;
    state.cache_path = folder_ / "cache.db";
    state.preview_cache_path = folder_ / "preview_cache";
    auto cache = open_cache();
    const auto applied = applied_mark(cache);
    // Both start from the applied revision: if the shared database cannot be read, they agree and
    // is_stale stays false.
    state.local_last_applied_revision = state.shared_latest_revision = applied.revision;
    state.last_sync_utc = std::max(meta(cache, SYNC_TIME), last_check());
    try {
        auto shared = database::open_connection(shared_db_path_, database::Access::read, SHARED_WAIT);
        state.shared_latest_revision = journal_end(shared).revision;
        // After a restore the shared number may be lower than the applied one, 100 against 120,
        // which only follows() notices.
        state.is_stale = state.shared_latest_revision > applied.revision || !follows(applied, shared);
    } catch (const std::exception& error) {
        LOG.debug("Shared revision not read: {}", error.what());
    }
    return state;
}

}
