/*
 * Stores the company's own profiles in the suppliers table and moves deleted ones to a second
 * table, from which they can be restored. Reads go through read_suppliers, which turns rows into
 * Supplier values; writes run in one transaction together with their journal entry. Deleting and
 * restoring are the same move in opposite directions, done by move_profiles.
 */
#include "database/store_sql.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::database {

namespace {

// The condition is pasted into the statement, so it must be fixed SQL text; anything from a caller
// belongs in values, which are bound.
std::vector<Supplier> read_suppliers(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    auto db = store.conn();
    std::vector<Supplier> suppliers;
    for (const auto& row : query(db, "SELECT * FROM suppliers " + condition, values)) {
        Supplier supplier;
        for (const auto& field : supplier_columns())
            supplier.*field.member = text_at(row, field.name);
        // The row id travels as text in the profile and serves as the entity id in the journal.
        supplier.company_profile_id = text_at(row, "id");
        supplier.small_business = flag_at(row, "small_business");
        suppliers.push_back(std::move(supplier));
    }
    return suppliers;
}

Json supplier_row(const Supplier& supplier)
{
    auto row = columns_of(supplier, supplier_columns());
    row["small_business"] = int(supplier.small_business);
    return row;
}

// Profiles move between two tables that may have been created by different versions: columns are matched by
// name, and the target gets those that it lacks.
void move_profiles(SQLite::Database& db, const std::vector<Json>& rows, const char* from, const char* to)
{
    add_lacking_columns(db, to, query(db, "SELECT name, type FROM pragma_table_info(?)", {from}));
    // A null in a NOT NULL column would make the insert fail. Such columns are left out of the row
    // instead, so that the default of the target table applies.
    const auto required = query(db, "SELECT name FROM pragma_table_info(?) WHERE \"notnull\"", {to});
    for (auto row : rows) {
        // Copied before columns are erased from the row, because the DELETE below still needs it.
        // The insert comes first, and both rely on the caller's transaction to count as one step.
        const auto id = row["id"];
        for (const auto& column : required)
            if (get(row, text_at(column, "name")).is_null())
                row.erase(text_at(column, "name"));
        insert_row(db, to, row);
        execute(db, fmt::format("DELETE FROM {} WHERE id = ?", from), {id});
    }
}

}

// The name decides: an exact match updates the row with the lowest id of that name, otherwise a
// new row is added.
void SQLiteStore::upsert_supplier(const Supplier& supplier)
{
    const auto row = supplier_row(supplier);
    in_transaction(*this, [&](SQLite::Database& db) {
        const auto id
            = query_value(db, "SELECT id FROM suppliers WHERE name = ? ORDER BY id LIMIT 1", {supplier.name});
        if (id.is_null())
            insert_row(db, "suppliers", row, Stamps::created_and_updated);
        else
            update_row(db, "suppliers", row, "id", id);
        append_journal(db, "suppliers",
            supplier.company_profile_id.empty() ? supplier.name : supplier.company_profile_id);
    });
}

std::optional<Supplier> SQLiteStore::get_supplier() const
{
    return first(read_suppliers(*this, "ORDER BY id DESC LIMIT 1"));
}

// An empty name means the newest profile. Otherwise ASCII upper and lower case do not matter, and
// of several matches the highest id wins.
std::optional<Supplier> SQLiteStore::get_supplier_profile(const std::string& profile_name) const
{
    if (profile_name.empty())
        return get_supplier();
    return first(
        read_suppliers(*this, "WHERE lower(name) = lower(?) ORDER BY id DESC LIMIT 1", {profile_name}));
}

std::vector<Supplier> SQLiteStore::list_suppliers() const
{
    return read_suppliers(*this, "ORDER BY name");
}

// Takes one row, the lowest id of that name, which is also the one upsert_supplier would update.
void SQLiteStore::delete_supplier(const std::string& name)
{
    in_transaction(*this, [&](SQLite::Database& db) {
        const auto rows = query(db, "SELECT * FROM suppliers WHERE name = ? ORDER BY id LIMIT 1", {name});
        if (rows.empty())
            throw StoreError("Supplier not found.");
        // WHERE 0 copies the columns but no rows. A table made this way has no primary key, NOT
        // NULL rules or defaults, and one that exists already stays as it is; move_profiles adds
        // the columns it lacks.
        execute(db, "CREATE TABLE IF NOT EXISTS deleted_suppliers AS SELECT * FROM suppliers WHERE 0");
        move_profiles(db, rows, "suppliers", "deleted_suppliers");
        append_journal(db, "suppliers", name, "DELETE");
    });
}

Records SQLiteStore::list_deleted_suppliers() const
{
    auto db = conn();
    if (!table_exists(db, "deleted_suppliers"))
        return {};
    return query(db, "SELECT * FROM deleted_suppliers ORDER BY name");
}

// Brings back all deleted rows of that name, with the ids they had. When there is no such row, or
// no table because nothing was ever deleted, it throws before anything is changed.
void SQLiteStore::restore_supplier(const std::string& name)
{
    in_transaction(*this, [&](SQLite::Database& db) {
        Records rows;
        if (table_exists(db, "deleted_suppliers"))
            rows = query(db, "SELECT * FROM deleted_suppliers WHERE name = ?", {name});
        if (rows.empty())
            throw StoreError("Deleted supplier not found.");
        move_profiles(db, rows, "deleted_suppliers", "suppliers");
        append_journal(db, "suppliers", name);
    });
}

}
