#pragma once

#include "database/rows.h"
#include "database/store.h"
#include "foundation/json_access.h"

#include <optional>

// What the operations of the document store have in common.
namespace orvedo::database {

// The same on a connection of its own.
template <class Work>
auto in_transaction(const SQLiteStore& store, Work work)
{
    auto db = store.conn();
    return in_transaction(db, std::move(work));
}

enum class Stamps { none, created_and_updated };

// The columns that a record of master data fills; an absent text is null.
template <class Record>
Json columns_of(const Record& record, std::span<const TextField<Record>> fields)
{
    auto row = Json::object();
    for (const auto& field : fields)
        row[field.name] = text_or_null(record.*field.member);
    return row;
}

// The members of `values` are the columns. Answers the new row's id.
long long insert_row(
    SQLite::Database& db, std::string_view table, const Json& values, Stamps stamps = Stamps::none);
// Sets these columns and `updated_at` where the key column has that value.
int update_row(SQLite::Database& db, std::string_view table, const Json& values, std::string_view key_column,
    const Json& key);

// Tells the other workstations of a changed record. A failure is logged: it must not lose the record.
void append_journal(
    SQLite::Database& db, const char* domain, const std::string& entity_id, const char* operation = "UPSERT");

// The names under which a table of master data keeps what duplicates are looked for by.
struct SimilarColumns {
    const char* table;
    const char* number;
    const char* email;
    const char* second_zip;
};
Similar find_similar(SQLite::Database& db, const SimilarColumns& columns, const SimilarQuery& query);

// Writes the audit event of a saved record: what kind it was, and which fields changed.
void audit_saved_record(const SQLiteStore& store, const std::string& kind, const std::string& number,
    const Json& before, const Json& after);

std::optional<Json> if_found(Json row);

}
