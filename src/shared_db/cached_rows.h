#pragma once

#include <SQLiteCpp/Database.h>
#include <string>

// What lists show of a shared database, as the read cache keeps it.
namespace orvedo::shared_db {

// A customer, a company of the user's own or a vendor.
struct CachedRecord {
    std::string id; // of customers their number, of the others the row id
    std::string number;
    std::string name;
    std::string city;
    std::string updated_at;
};

extern const char* const CACHE_SCHEMA_SQL;

// Copy from the shared database into the cache: everything into empty tables, or what the changes of one
// domain name. `entity_ids` is a JSON list of text.
void copy_all_rows(SQLite::Database& shared, SQLite::Database& cache);
void copy_changed_rows(SQLite::Database& shared, SQLite::Database& cache, const std::string& domain,
    const std::string& entity_ids);

}
