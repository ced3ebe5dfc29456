#include "parties/customers.h"

#include "database/store_sql.h"
#include "foundation/text.h"
#include "parties/record_audit.h"

#include <fmt/format.h>

namespace orvedo::parties {

using namespace database;

namespace {

constexpr TextField<Customer> CUSTOMER_FIELDS[] = {
    {"customer_number", &Customer::customer_number},
    {"name", &Customer::name},
    {"street", &Customer::street},
    {"house_no", &Customer::house_no},
    {"zip", &Customer::zip},
    {"postcode", &Customer::postcode},
    {"city", &Customer::city},
    {"country", &Customer::country},
    {"country_code", &Customer::country_code},
    {"vat_id", &Customer::vat_id},
    {"tax_no", &Customer::tax_no},
    {"email", &Customer::email},
    {"phone", &Customer::phone},
    {"fax", &Customer::fax},
    {"website", &Customer::website},
    {"contact_name", &Customer::contact_name},
    {"contact_email", &Customer::contact_email},
    {"contact_phone", &Customer::contact_phone},
    {"address_addition", &Customer::address_addition},
    {"department", &Customer::department},
    {"datev_debtor_number", &Customer::datev_debtor_number},
    {"global_id", &Customer::global_id},
    {"global_id_scheme", &Customer::global_id_scheme},
    {"endpoint_id", &Customer::endpoint_id},
    {"endpoint_scheme", &Customer::endpoint_scheme},
    {"bank_account_holder", &Customer::bank_account_holder},
    {"bank_iban", &Customer::bank_iban},
    {"bank_bic", &Customer::bank_bic},
};

constexpr const char* ACTIVE = "COALESCE(is_deleted, 0) = 0";

std::string customer_columns()
{
    std::vector<std::string> names;
    for (const auto& field : customer_fields())
        names.emplace_back(field.name);
    return join(names, ", ");
}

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
    const SQLite::Database& db, const std::string& condition, const Values& values = {})
{
    SQLite::Statement rows(
        db, fmt::format("SELECT {} FROM customers WHERE {}", customer_columns(), condition));
    bind_values(rows, values);
    std::vector<Customer> customers;
    while (rows.executeStep())
        read_customer(rows, customers.emplace_back());
    return customers;
}

std::vector<Customer> read_customers(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    return read_customers(store.conn(), condition, values);
}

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

// Answers what was stored before, or null.
Json store_customer_row(SQLite::Database& db, const Json& row)
{
    const auto& number = row["customer_number"];
    auto stored = number.is_null()
        ? query_row(db,
            fmt::format("SELECT * FROM customers WHERE customer_number IS NULL AND name = ? AND {}", ACTIVE),
            {row["name"]})
        : query_row(db, "SELECT * FROM customers WHERE customer_number = ?", {number});
    if (stored.is_null())
        insert_row(db, "customers", row, Stamps::created_and_updated);
    else
        update_row(db, "customers", row, "id", stored["id"]);
    append_journal(db, "customers", as_text(number.is_null() ? row["name"] : number));
    return stored;
}

constexpr const char* BY_NUMBER_OR_NAME = "customer_number = ?2 OR name = ?2";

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

void set_customer_deleted(const SQLiteStore& store, const Customer& customer, bool deleted)
{
    if (trimmed(customer.customer_number).empty())
        set_customer_deleted(store, customer.name, "customer_number IS NULL AND name = ?2", deleted);
    else
        set_customer_deleted(store, customer.customer_number, "customer_number = ?2", deleted);
}

}

std::span<const TextField<Customer>> customer_fields()
{
    return CUSTOMER_FIELDS;
}

Customer customer_from_json(const Json& record)
{
    return record_from_json(record, customer_fields());
}

Json to_json(const Customer& customer)
{
    return record_to_json(customer, customer_fields());
}

std::vector<Customer> read_customers(SQLite::Database& db, const std::vector<std::string>& customer_numbers)
{
    return read_customers(
        db, "customer_number IN (SELECT value FROM json_each(?))", {Json(customer_numbers)});
}

void write_customer(SQLite::Database& db, const Customer& customer, const Customer* before)
{
    const auto row = customer_row(customer);
    const auto number = as_text(row["customer_number"]);
    if (before)
        update_row(db, "customers", row, "customer_number", number);
    else
        insert_row(db, "customers", row, Stamps::created_and_updated);
    append_journal(db, "customers", number);
    audit_saved_record(db, "customer", number, before ? customer_row(*before) : Json(), row);
}

bool is_archived_customer(SQLite::Database& db, const std::string& customer_number)
{
    return query_value(db, "SELECT is_deleted FROM customers WHERE customer_number = ?", {customer_number})
        == 1;
}

void number_customer(SQLite::Database& db, const std::string& name, const std::string& customer_number)
{
    execute(db,
        "UPDATE customers SET customer_number = ?1 WHERE id = (SELECT id FROM customers"
        " WHERE customer_number IS NULL AND name = ?2 ORDER BY COALESCE(is_deleted, 0), id LIMIT 1)",
        {customer_number, name});
}

void Customers::upsert_customer(const Customer& customer)
{
    const auto row = customer_row(customer);
    const auto before
        = in_transaction(store_, [&](SQLite::Database& db) { return store_customer_row(db, row); });
    audit_saved_record(store_, "customer", as_text(row["customer_number"]), before, row);
}

std::optional<Customer> Customers::find_customer(const std::string& customer_number) const
{
    return first(read_customers(store_, "customer_number = ?", {customer_number}));
}

std::optional<Customer> Customers::find_customer_by_name(const std::string& name) const
{
    const auto wanted = fold(trimmed(name));
    if (wanted.empty())
        return std::nullopt;
    // Names come from menus as a rule: those are found through the index.
    if (auto exact
        = first(read_customers(store_, fmt::format("name = ? AND {} ORDER BY id LIMIT 1", ACTIVE), {name})))
        return exact;
    const auto db = store_.conn();
    SQLite::Statement rows(db, fmt::format("SELECT id, name FROM customers WHERE {} ORDER BY name", ACTIVE));
    while (rows.executeStep())
        if (fold(trimmed(rows.getColumn(1).getString())) == wanted)
            return first(read_customers(store_, "id = ?", {rows.getColumn(0).getInt64()}));
    return std::nullopt;
}

std::vector<Customer> Customers::list_customers() const
{
    return read_customers(store_, fmt::format("{} ORDER BY name", ACTIVE));
}

std::vector<CustomerName> Customers::list_customer_names() const
{
    const auto db = store_.conn();
    SQLite::Statement rows(
        db, fmt::format("SELECT customer_number, name FROM customers WHERE {} ORDER BY name", ACTIVE));
    std::vector<CustomerName> names;
    while (rows.executeStep())
        names.push_back({rows.getColumn(0).getString(), rows.getColumn(1).getString()});
    return names;
}

Similar Customers::exists_similar_customer(const SimilarQuery& query) const
{
    auto db = store_.conn();
    return find_similar(db, {"customers", "customer_number", "email", "zip"}, query);
}

void Customers::delete_customer(const std::string& identifier)
{
    set_customer_deleted(store_, identifier, BY_NUMBER_OR_NAME, true);
}

void Customers::delete_customer(const Customer& customer)
{
    set_customer_deleted(store_, customer, true);
}

void Customers::restore_customer(const std::string& identifier)
{
    set_customer_deleted(store_, identifier, BY_NUMBER_OR_NAME, false);
}

void Customers::restore_customer(const Customer& customer)
{
    set_customer_deleted(store_, customer, false);
}

std::vector<Customer> Customers::list_deleted_customers() const
{
    return read_customers(store_, "is_deleted = 1 ORDER BY name");
}

}
