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
    customer.id = row.getColumn(column++).getString();
    customer.is_deleted = row.getColumn(column).getInt() != 0;
    if (customer.postcode.empty())
        customer.postcode = customer.zip;
    if (customer.country_code.empty())
        customer.country_code = customer.country;
}

std::vector<Customer> read_customers(
    const SQLite::Database& db, const std::string& condition, const Values& values = {})
{
    SQLite::Statement rows(
        db, fmt::format("SELECT {}, id, is_deleted FROM customers WHERE {}", customer_columns(), condition));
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

// Those of that name, letter case aside.
std::vector<Customer> read_namesakes(
    const SQLite::Database& db, const std::string& name, const char* condition)
{
    const auto wanted = fold(trimmed(name));
    std::vector<Json> ids;
    if (wanted.empty())
        return {};
    SQLite::Statement rows(db, fmt::format("SELECT id, name FROM customers WHERE {}", condition));
    while (rows.executeStep())
        if (fold(trimmed(rows.getColumn(1).getString())) == wanted)
            ids.emplace_back(rows.getColumn(0).getInt64());
    return read_customers(db, "id IN (SELECT value FROM json_each(?)) ORDER BY id", {Json(ids)});
}

// How an address is written must not make another one of it: letters and digits alone, "str" for "Straße".
std::u32string comparable(const std::string& address)
{
    std::u32string letters;
    for (const char32_t letter : to_code_points(replace_all(fold(address), "strasse", "str")))
        if (is_letter_or_digit(letter))
            letters += letter;
    return letters;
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
    return {trimmed(customer.customer_number), customer.id, trimmed(customer.name), customer.city,
        join({customer.street, customer.house_no, text_or(customer.postcode, customer.zip), customer.city},
            " "),
        trimmed(customer.department)};
}

std::string name_with_department(const Customer& customer)
{
    const auto department = trimmed(customer.department);
    return customer.name.empty() || department.empty() ? customer.name : customer.name + " · " + department;
}

bool is_same_address(const PartyKey& a, const PartyKey& b)
{
    return comparable(a.address) == comparable(b.address);
}

Customer* find_meant(std::vector<Customer*> known, const PartyKey& buyer)
{
    // Leaves only those who fit, unless nobody does.
    const auto prefer = [&](auto fits) {
        const bool any = std::ranges::any_of(known, fits);
        if (any)
            std::erase_if(known, [&](const Customer* each) { return !fits(each); });
        return any;
    };
    const auto is_active = [](const Customer* each) { return !each->is_deleted; };
    const auto has_no_number = [](const Customer* each) { return trimmed(each->customer_number).empty(); };
    const auto has_name = [name = fold(trimmed(buyer.name))](
                              const Customer* each) { return fold(trimmed(each->name)) == name; };
    const auto address = comparable(buyer.address);
    const auto has_address
        = [&](const Customer* each) { return comparable(key_of(*each).address) == address; };
    const auto has_department = [&](const Customer* each) {
        return buyer.department.empty() || trimmed(each->department) == buyer.department;
    };
    const auto only_one = [&] { return known.size() == 1 ? known.front() : nullptr; };

    const auto number = trimmed(buyer.number);
    if (!number.empty()
        && prefer([&](const Customer* each) { return trimmed(each->customer_number) == number; })) {
        prefer(has_name); // presets of one customer share his number
        prefer(has_address);
        return only_one();
    }
    if (trimmed(buyer.name).empty() || !prefer(has_name))
        return nullptr;
    if (!address.empty() && prefer(has_address)) {
        prefer(has_department);
        prefer(is_active);
        if (number.empty())
            prefer(has_no_number);
        return known.front();
    }
    if (!number.empty())
        return nullptr;
    if (!address.empty())
        return prefer(has_no_number) ? only_one() : nullptr;
    prefer(is_active);
    prefer(has_no_number);
    if (known.size() > 1)
        prefer([&](const Customer* each) { return each->city == buyer.city; });
    prefer(has_department);
    return only_one();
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
    append_journal(db, "customers", journal_id(customer));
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

std::optional<Customer> Customers::find_meant_customer(const PartyKey& key) const
{
    const auto db = store_.conn();
    const auto number = trimmed(key.number);
    if (number.empty() && !key.id.empty())
        return first(read_customers(db, "id = ?", {key.id}));
    auto known
        = number.empty() ? std::vector<Customer>() : read_customers(db, "customer_number = ?", {number});
    if (known.empty())
        known = read_namesakes(db, key.name, "1");
    std::vector<Customer*> each;
    for (auto& customer : known)
        each.push_back(&customer);
    const auto* meant = find_meant(std::move(each), key);
    return meant ? std::optional(*meant) : std::nullopt;
}

std::optional<Customer> Customers::find_active_customer(const PartyKey& key) const
{
    auto customer = find_meant_customer(key);
    return customer && !customer->is_deleted ? customer : std::nullopt;
}

std::vector<Customer> Customers::find_namesakes(const std::string& name) const
{
    return read_namesakes(store_.conn(), name, ACTIVE);
}

std::vector<Customer> Customers::list_customers() const
{
    return read_customers(store_, fmt::format("{} ORDER BY name", ACTIVE));
}

std::vector<PartyEntry> Customers::list_customer_names() const
{
    auto db = store_.conn();
    // The plus keeps the index out: to read the table in its order and sort takes half as long as to look up
    // every row.
    SQLite::Statement rows(db,
        fmt::format("SELECT customer_number, id, name, city, department, street FROM customers WHERE {}"
                    " ORDER BY +name, id",
            ACTIVE));
    std::vector<PartyEntry> names;
    names.reserve(db.execAndGet("SELECT COUNT(*) FROM customers").getUInt());
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        names.push_back({.key = {text(0), text(1), text(2), text(3), {}, text(4)}, .street = text(5)});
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

CustomerLabels::CustomerLabels(const database::SQLiteStore& store)
{
    for (auto& entry : labelled(Customers(store).list_customer_names()))
        if (entry.label != trimmed(entry.key.name))
            by_number_.emplace(trimmed(entry.key.number), std::move(entry.label));
}

std::string CustomerLabels::label(const std::string& customer_number, const std::string& name) const
{
    const auto found = by_number_.find(trimmed(customer_number));
    return found != by_number_.end() && !found->first.empty() && found->second.starts_with(name + " · ")
        ? found->second
        : name;
}

}
