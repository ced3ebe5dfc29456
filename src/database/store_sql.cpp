#include "database/store_sql.h"

#include "database/audit.h"
#include "database/change_journal.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::database {

namespace {

const Logger LOG("sqlite_store");

}

long long insert_row(SQLite::Database& db, std::string_view table, const Json& values, Stamps stamps)
{
    std::string columns;
    std::string places;
    Values bound;
    for (const auto& [column, value] : values.items()) {
        columns += (columns.empty() ? "" : ", ") + database::quoted(column);
        places += places.empty() ? "?" : ", ?";
        bound.push_back(value);
    }
    if (stamps == Stamps::created_and_updated) {
        columns += ", created_at, updated_at";
        places += ", datetime('now'), datetime('now')";
    }
    execute(
        db, fmt::format("INSERT INTO {} ({}) VALUES ({})", database::quoted(table), columns, places), bound);
    return db.getLastInsertRowid();
}

int update_row(SQLite::Database& db, std::string_view table, const Json& values, std::string_view key_column,
    const Json& key)
{
    std::string assignments;
    Values bound;
    for (const auto& [column, value] : values.items()) {
        assignments += database::quoted(column) + " = ?, ";
        bound.push_back(value);
    }
    bound.push_back(key);
    return execute(db,
        fmt::format("UPDATE {} SET {}updated_at = datetime('now') WHERE {} = ?", database::quoted(table),
            assignments, database::quoted(key_column)),
        bound);
}

void append_journal(
    SQLite::Database& db, const char* domain, const std::string& entity_id, const char* operation)
{
    try {
        append_change_journal_entry(db, domain, entity_id, operation);
    } catch (const std::exception& error) {
        LOG.debug("change_journal append skipped ({}/{}): {}", domain, entity_id, error.what());
    }
}

Similar find_similar(SQLite::Database& db, const SimilarColumns& columns, const SimilarQuery& query)
{
    // ?1 name, ?2 postcode, ?3 e-mail, ?4 VAT id, ?5 the record being edited
    const auto others = fmt::format(
        "SELECT 1 FROM {} WHERE COALESCE(is_deleted, 0) = 0 AND (?5 = '' OR COALESCE({}, '') <> ?5)",
        columns.table, columns.number);
    const auto sql
        = fmt::format("SELECT ?1 <> '' AND ?2 <> '' AND EXISTS ({0} AND lower(COALESCE(name, '')) = lower(?1)"
                      " AND (postcode = ?2 OR {1} = ?2)) AS name_zip,"
                      " ?3 <> '' AND EXISTS ({0} AND lower({2}) = lower(?3)) AS email,"
                      " ?4 <> '' AND EXISTS ({0} AND upper(vat_id) = upper(?4)) AS vat_id",
            others, columns.second_zip, columns.email);
    const auto found = query_row(db, sql,
        {trimmed(query.name), trimmed(query.zip_code), trimmed(query.email), trimmed(query.vat_id),
            trimmed(query.exclude_number)});
    return {flag_at(found, "name_zip"), flag_at(found, "email"), flag_at(found, "vat_id")};
}

void audit_saved_record(const SQLiteStore& store, const std::string& kind, const std::string& number,
    const Json& before, const Json& after)
{
    Json details = {{"entity", kind}, {"field_count", count_non_empty_fields(after, {kind + "_number"})}};
    const auto changed
        = diff_mapping_fields(before, after, {"id", "created_at", "is_deleted", "updated_at", "customer_id"});
    if (!changed.empty())
        details["field_names"] = changed;
    const auto action = fmt::format("masterdata_{}_{}", kind, before.is_null() ? "created" : "updated");
    emit_business_audit(store.db_path(), action, kind, trimmed(number), details);
}

std::optional<Json> if_found(Json row)
{
    if (row.is_null())
        return std::nullopt;
    return row;
}

}
