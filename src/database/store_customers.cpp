/*
 * Stores customers, finds them by number or name, and hides deleted ones by a flag instead of
 * removing the row. The field list from customer_fields drives both directions: customer_columns
 * and read_customer use it for reading, customer_row for writing. Changes run in a transaction
 * together with their journal entry, and a saved customer is also handed to the audit, with its
 * state before and after.
 */
#include "database/store_sql.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::database {

namespace {

// A row whose flag is null counts as active, the same as one with 0.
constexpr const char* ACTIVE = "COALESCE(is_deleted, 0) = 0";

std::string customer_columns()
{
    std::vector<std::string> names;
    for (const auto& field : customer_fields())
        names.emplace_back(field.name);
    return join(names, ", ");
}

// Columns are read by position, so the SELECT must name them in the order of customer_fields, as
// customer_columns does. Empty newer fields are filled from zip and country; customer_row does the
// same on saving.
void read_customer(SQLite::Statement& row, Customer& customer)
{
    int column = 0;
    for (const auto& field : customer_fields())
        customer.*field.member = row.getColumn(column++).getString();
    if (customer.postcode.empty())
        customer.postcode = customer.zip;
    if (customer.country_code.empty())
        customer.country_code = customer.country;
}

std::vector<Customer> read_customers(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    // The statement uses this connection, so db must be declared first and thus be destroyed last.
    const auto db = store.conn();
    SQLite::Statement rows(
        db, fmt::format("SELECT {} FROM customers WHERE {}", customer_columns(), condition));
    bind_values(rows, values);
    std::vector<Customer> customers;
    while (rows.executeStep())
        read_customer(rows, customers.emplace_back());
    return customers;
}

// A postcode or country code that is given stays; only an empty one is filled from the older
// field.
Json customer_row(const Customer& customer)
{
    auto row = columns_of(customer, customer_fields());
    set_path_if_empty(row, "postcode", row["zip"]);
    set_path_if_empty(row, "country_code", row["country"]);
    // The number is unique: many customers may have none, but only one an empty one.
    if (is_empty(row["customer_number"]))
        row["customer_number"] = nullptr;
    return row;
}

// ?2 because ?1 is the new flag in the UPDATE. Several customers may share a name, and this
// condition then hits each of them.
constexpr const char* BY_NUMBER_OR_NAME = "customer_number = ?2 OR name = ?2";

// An empty identifier is ignored, as it names nobody. The condition must be one of the fixed texts
// in this file, with the identifier as ?2, since it is pasted into the statement.
void set_customer_deleted(
    const SQLiteStore& store, const std::string& identifier, const char* condition, bool deleted)
{
    if (identifier.empty())
        return;
    in_transaction(store, [&](SQLite::Database& db) {
        execute(db, fmt::format("UPDATE customers SET is_deleted = ?1 WHERE {}", condition),
            {int(deleted), identifier});
        append_journal(db, "customers", identifier, deleted ? "DELETE" : "UPSERT");
    });
}

// Aims at the given customer and not at whoever shares its name: by number if it has one,
// otherwise by name among customers without a number.
void set_customer_deleted(const SQLiteStore& store, const Customer& customer, bool deleted)
{
    if (trimmed(customer.customer_number).empty())
        set_customer_deleted(store, customer.name, "customer_number IS NULL AND name = ?2", deleted);
    else
        set_customer_deleted(store, customer.customer_number, "customer_number = ?2", deleted);
}

}

// With a number, the row is looked up whether deleted or not, because the number is unique and a
// second insert would fail. Without one, only an active customer of the same name that also has no
// number is updated; a deleted namesake stays untouched and a new row is added.
void SQLiteStore::upsert_customer(const Customer& customer)
{
    const auto row = customer_row(customer);
    const auto& number = row["customer_number"];
    const auto before = in_transaction(*this, [&](SQLite::Database& db) {
        auto stored = number.is_null()
            ? query_row(db,
                fmt::format(
                    "SELECT * FROM customers WHERE customer_number IS NULL AND name = ? AND {}", ACTIVE),
                {row["name"]})
            : query_row(db, "SELECT * FROM customers WHERE customer_number = ?", {number});
        if (stored.is_null())
            insert_row(db, "customers", row, Stamps::created_and_updated);
        else
            update_row(db, "customers", row, "id", stored["id"]);
        append_journal(db, "customers", number.is_null() ? customer.name : customer.customer_number);
        return stored;
    });
    // Runs after the transaction. The earlier state is the row as read before the update, and is
    // null for a new customer.
    audit_saved_record(*this, "customer", as_text(number), before, row);
}

// Finds deleted customers as well, unlike the search by name.
std::optional<Customer> SQLiteStore::find_customer(const std::string& customer_number) const
{
    return first(read_customers(*this, "customer_number = ?", {customer_number}));
}

std::optional<Customer> SQLiteStore::find_customer_by_name(const std::string& name) const
{
    const auto wanted = fold(trimmed(name));
    if (wanted.empty())
        return std::nullopt;
    // Names come from menus as a rule: those are found through the index.
    if (auto exact
        = first(read_customers(*this, fmt::format("name = ? AND {} ORDER BY id LIMIT 1", ACTIVE), {name})))
        return exact;
    // Only when the exact name fails are all active names compared in folded form, which the index
    // cannot do. The first match in order of name wins, and just that row is then read in full.
    const auto db = conn();
    SQLite::Statement rows(db, fmt::format("SELECT id, name FROM customers WHERE {} ORDER BY name", ACTIVE));
    while (rows.executeStep())
        if (fold(trimmed(rows.getColumn(1).getString())) == wanted)
            return first(read_customers(*this, "id = ?", {rows.getColumn(0).getInt64()}));
    return std::nullopt;
}

std::vector<Customer> SQLiteStore::list_customers() const
{
    return read_customers(*this, fmt::format("{} ORDER BY name", ACTIVE));
}

// Reads two columns instead of whole customers, which keeps long lists cheap. A customer without a
// number gets an empty text.
std::vector<CustomerName> SQLiteStore::list_customer_names() const
{
    const auto db = conn();
    SQLite::Statement rows(
        db, fmt::format("SELECT customer_number, name FROM customers WHERE {} ORDER BY name", ACTIVE));
    std::vector<CustomerName> names;
    while (rows.executeStep())
        names.push_back({rows.getColumn(0).getString(), rows.getColumn(1).getString()});
    return names;
}

Similar SQLiteStore::exists_similar_customer(const SimilarQuery& query) const
{
    auto db = conn();
    return find_similar(db, {"customers", "customer_number", "email", "zip"}, query);
}

// Takes a number or a name and may therefore hit several customers; the overload for a Customer is
// the narrower choice.
void SQLiteStore::delete_customer(const std::string& identifier)
{
    set_customer_deleted(*this, identifier, BY_NUMBER_OR_NAME, true);
}

void SQLiteStore::delete_customer(const Customer& customer)
{
    set_customer_deleted(*this, customer, true);
}

void SQLiteStore::restore_customer(const std::string& identifier)
{
    set_customer_deleted(*this, identifier, BY_NUMBER_OR_NAME, false);
}

void SQLiteStore::restore_customer(const Customer& customer)
{
    set_customer_deleted(*this, customer, false);
}

std::vector<Customer> SQLiteStore::list_deleted_customers() const
{
    return read_customers(*this, "is_deleted = 1 ORDER BY name");
}

}
