#include "parties/customers.h"

#include "database/store_sql.h"
#include "foundation/text.h"
#include "parties/record_audit.h"

#include <algorithm>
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
    customer.id = row.getColumn(column).getString();
    if (customer.postcode.empty())
        customer.postcode = customer.zip;
    if (customer.country_code.empty())
        customer.country_code = customer.country;
}

std::vector<Customer> read_customers(
    const SQLite::Database& db, const std::string& condition, const Values& values = {})
{
    SQLite::Statement rows(
        db, fmt::format("SELECT {}, id FROM customers WHERE {}", customer_columns(), condition));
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

std::string journal_id(const Customer& customer)
{
    return text_or(trimmed(customer.customer_number), customer.name);
}

// What is stored in the place of this customer, or null.
Json stored_row(SQLite::Database& db, const Customer& customer)
{
    if (!customer.id.empty())
        return query_row(db, "SELECT * FROM customers WHERE id = ?", {customer.id});
    if (trimmed(customer.customer_number).empty()) // an older row may hold the empty number: somebody else
        return nullptr;
    return query_row(db, "SELECT * FROM customers WHERE customer_number = ?", {customer.customer_number});
}

void set_customer_deleted(const SQLiteStore& store, const Customer& customer, bool deleted)
{
    const bool has_row = !customer.id.empty();
    const auto& key = has_row ? customer.id : customer.customer_number;
    if (key.empty())
        return;
    in_transaction(store, [&](SQLite::Database& db) {
        execute(db,
            fmt::format(
                "UPDATE customers SET is_deleted = ? WHERE {} = ?", has_row ? "id" : "customer_number"),
            {int(deleted), key});
        append_journal(db, "customers", journal_id(customer), deleted ? "DELETE" : "UPSERT");
    });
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

PartyKey key_of(const Customer& customer)
{
    return {trimmed(customer.customer_number), customer.id, trimmed(customer.name), customer.city};
}

std::vector<Customer> read_customers(SQLite::Database& db, const std::vector<std::string>& customer_numbers)
{
    return read_customers(
        db, "customer_number IN (SELECT value FROM json_each(?))", {Json(customer_numbers)});
}

std::optional<Customer> read_customer(SQLite::Database& db, const std::string& id)
{
    return first(read_customers(db, "id = ?", {id}));
}

void write_customer(SQLite::Database& db, const Customer& customer, const Customer* before)
{
    const auto row = customer_row(customer);
    const auto number = as_text(row["customer_number"]);
    if (before)
        update_row(db, "customers", row, "id", before->id);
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

std::string Customers::upsert_customer(const Customer& customer)
{
    const auto row = customer_row(customer);
    std::string id;
    const auto before = in_transaction(store_, [&](SQLite::Database& db) {
        auto stored = stored_row(db, customer);
        if (stored.is_null()) {
            id = std::to_string(insert_row(db, "customers", row, Stamps::created_and_updated));
        } else {
            id = text_at(stored, "id");
            update_row(db, "customers", row, "id", stored["id"]);
        }
        append_journal(db, "customers", journal_id(customer));
        return stored;
    });
    audit_saved_record(store_, "customer", as_text(row["customer_number"]), before, row);
    return id;
}

std::optional<Customer> Customers::find_customer(const std::string& customer_number) const
{
    return first(read_customers(store_, "customer_number = ?", {customer_number}));
}

std::optional<Customer> Customers::find_active_customer(const PartyKey& key) const
{
    if (const auto number = trimmed(key.number); !number.empty())
        return first(read_customers(store_, fmt::format("customer_number = ? AND {}", ACTIVE), {number}));
    if (!key.id.empty())
        return first(read_customers(store_, fmt::format("id = ? AND {}", ACTIVE), {key.id}));
    auto namesakes = find_namesakes(key.name);
    // Who is known by his name alone had no number when it was written down.
    const auto has_number = [](const Customer& customer) { return !customer.customer_number.empty(); };
    if (!std::ranges::all_of(namesakes, has_number))
        std::erase_if(namesakes, has_number);
    return pick_namesake(std::move(namesakes), key.city);
}

std::vector<Customer> Customers::find_namesakes(const std::string& name) const
{
    const auto wanted = fold(trimmed(name));
    std::vector<Json> ids;
    if (wanted.empty())
        return {};
    const auto db = store_.conn();
    SQLite::Statement rows(db, fmt::format("SELECT id, name FROM customers WHERE {}", ACTIVE));
    while (rows.executeStep())
        if (fold(trimmed(rows.getColumn(1).getString())) == wanted)
            ids.emplace_back(rows.getColumn(0).getInt64());
    return read_customers(db, "id IN (SELECT value FROM json_each(?)) ORDER BY id", {Json(ids)});
}

std::vector<Customer> Customers::list_customers() const
{
    return read_customers(store_, fmt::format("{} ORDER BY name", ACTIVE));
}

std::vector<PartyEntry> Customers::list_customer_names() const
{
    const auto db = store_.conn();
    SQLite::Statement rows(db,
        fmt::format(
            "SELECT customer_number, id, name, city, street FROM customers WHERE {} ORDER BY name", ACTIVE));
    std::vector<PartyEntry> names;
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        names.push_back({.key = {text(0), text(1), text(2), text(3)}, .street = text(4)});
    }
    return names;
}

Similar Customers::exists_similar_customer(const SimilarQuery& query) const
{
    auto db = store_.conn();
    return find_similar(db, {"customers", "customer_number", "email", "zip"}, query);
}

void Customers::delete_customer(const std::string& customer_number)
{
    set_customer_deleted(store_, Customer{.customer_number = customer_number}, true);
}

void Customers::delete_customer(const Customer& customer)
{
    set_customer_deleted(store_, customer, true);
}

void Customers::restore_customer(const std::string& customer_number)
{
    set_customer_deleted(store_, Customer{.customer_number = customer_number}, false);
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
