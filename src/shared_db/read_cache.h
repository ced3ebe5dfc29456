#pragma once

#include "sales/worth/archive_row.h"
#include "shared_db/cached_rows.h"

#include <SQLiteCpp/Database.h>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::shared_db {

// Everything left empty does not filter; neither does "ALL" or "ALLE".
struct CachedDocumentFilter {
    std::string doc_type;
    std::vector<std::string> statuses; // one of these
    std::string year;
    std::string search; // in number, customer and id
};

struct SharedCacheDiagnostics {
    std::string mode = "SHARED_CACHE";
    std::string db_id;
    std::filesystem::path cache_path;
    std::filesystem::path preview_cache_path;
    long long local_last_applied_revision = 0;
    long long shared_latest_revision = 0;
    std::string last_sync_utc;
    bool is_stale = false;
};

// A local copy of what lists show of a shared database, so that they do not read the network folder. It
// follows the database's change journal. May be used from several threads; when the shared database or the
// cache cannot be read, the error reaches the caller, who then asks the document store.
class SharedCacheService {
public:
    explicit SharedCacheService(std::filesystem::path shared_db_path);

    // Applies the latest changes. A cache that is new, of another database or older than a restored one is
    // filled anew, which reads every document: leave the first call to a worker.
    void ensure_ready(bool force_rebuild = false) { update(force_rebuild); }
    void rebuild_all() { update(true); }
    // Deletes the local files; the next call fills the cache anew.
    void reset_local_cache(bool delete_preview = true);

    // All of these bring the cache up to date first.
    std::vector<sales::ArchiveRow> list_cached_snapshots(const CachedDocumentFilter& filter = {});
    std::vector<CachedRecord> list_cached_suppliers();

    SharedCacheDiagnostics get_diagnostics() const;

    // Called by nothing yet.
    std::vector<CachedRecord> list_cached_customers();
    std::vector<CachedRecord> list_cached_vendors();
    std::optional<CachedRecord> find_cached_customer_by_name(std::string_view name);
    std::optional<CachedRecord> find_cached_supplier_by_name(std::string_view name);
    // Answers how many changes were applied.
    int sync_from_journal() { return update(false); }

private:
    int update(bool rebuild);
    SQLite::Database open_cache() const;
    std::vector<CachedRecord> list_records(const char* table);
    std::string last_check() const;

    std::filesystem::path shared_db_path_;
    std::string db_id_;
    std::filesystem::path folder_;
    bool beside_shared_db_ = false;
    // When the cache was last found to be up to date.
    std::atomic<std::chrono::system_clock::time_point> last_check_ = {};
};

}
