#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::shared_db {

// A document in a list.
struct CachedDocument {
    std::string id;
    std::string doc_type;
    std::string number;
    std::string date;
    std::string customer;
    double amount = 0.0; // gross
    std::string status;
    std::string due_date;
    std::string currency;
    std::string created_at;
    std::string updated_at;
};

// Everything left empty does not filter; neither does "ALL" or "ALLE".
struct CachedDocumentFilter {
    std::string doc_type;
    std::vector<std::string> statuses; // one of these
    std::string year;
    std::string search; // in number, customer and id
};

// A customer, a company of the user's own or a vendor.
struct CachedRecord {
    std::string id; // of customers their number, of the others the row id
    std::string number;
    std::string name;
    std::string city;
    std::string updated_at;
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

    // Fills the cache or applies the latest changes. The first fill reads every document: leave it to a
    // worker.
    void ensure_ready(bool force_rebuild = false);
    void rebuild_all();
    // Answers how many changes were applied.
    int sync_from_journal();
    void reset_local_cache(bool delete_preview = true);

    // All of these bring the cache up to date first.
    std::vector<CachedDocument> list_cached_snapshots(const CachedDocumentFilter& filter = {});
    std::vector<CachedRecord> list_cached_customers();
    std::vector<CachedRecord> list_cached_suppliers();
    std::vector<CachedRecord> list_cached_vendors();
    std::optional<CachedRecord> find_cached_customer_by_name(std::string_view name);
    std::optional<CachedRecord> find_cached_supplier_by_name(std::string_view name);

    SharedCacheDiagnostics get_diagnostics() const;

private:
    std::filesystem::path shared_db_path_;
    std::string db_id_;
    std::filesystem::path folder_;
    bool on_share_ = false;
};

}
