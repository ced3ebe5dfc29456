/*
 * Brings customer records from the database, or in local mode from a JSON file, into one shape and
 * lays them out as a table. Both sources pass through merged, so customer_table finds the base
 * keys in every record that load_customers returns. The table holds texts only, numbers included.
 */
#include "exports/lists/customer_records.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "sales/parties/known_customers.h"

#include <set>

namespace orvedo::exports {

namespace {

constexpr const char* BASE_KEYS[]
    = {"customer_number", "name", "street", "zip", "city", "country", "vat_id", "tax_no", "email", "phone"};

// Fills the keys that every list shows where the record lacks them.
Json merged(Json customer)
{
    // Must come before the loop below, which turns a null zip into an empty text and so would hide
    // the other spellings.
    if (get(customer, "zip").is_null())
        customer["zip"] = first_text(customer, {"postcode", "postal_code"});
    set_if_missing(customer, "country", "DE");
    for (const char* key : BASE_KEYS)
        if (get(customer, key).is_null())
            customer[key] = "";
    return customer;
}

std::vector<Json> customers_in_file()
{
    const auto file = read_json_file(get_data_dir() / "kunden.json");
    // A missing file is no error; one that exists but cannot be read stops the export instead of
    // passing for an empty list.
    if (!file.ok() && file.status != JsonFile::Status::missing)
        throw ExportError("Die Kundendatei kunden.json kann nicht gelesen werden: " + file.error);
    std::vector<Json> customers;
    for (const auto& customer : list_at(file.value, "kunden"))
        if (customer.is_object())
            customers.push_back(merged(customer));
    return customers;
}

std::string cell(const Json& value)
{
    // Lists and objects become one line of JSON, so that they fit a single cell.
    return value.is_structured() ? to_json_line(value) : as_text(value);
}

}

std::vector<Json> load_customers(const ExportSource& source)
{
    std::vector<Json> customers;
    const sales::KnownCustomers known(*source.store);
    for (const auto& customer : known.all())
        if (!customer.is_deleted) {
            // The id is set after the conversion and replaces one that the record may already
            // carry.
            auto& record = customers.emplace_back(merged(to_json(customer)));
            record["id"] = known.id_of(customer);
        }
    return customers.empty() && !source.store->shared_mode() ? customers_in_file() : customers;
}

std::string street_of(const Json& customer)
{
    return trimmed(text_at(customer, "street") + " " + text_at(customer, "house_no"));
}

ListTable customer_table(const std::vector<Json>& customers, CustomerFields fields)
{
    ListTable table;
    table.columns.assign(std::begin(BASE_KEYS), std::end(BASE_KEYS));
    // A set, so the further keys of all customers appear once each and sorted behind the base
    // columns: "iban" and "house_no" end the table as house_no, iban.
    std::set<std::string> more;
    if (fields == CustomerFields::full)
        for (const auto& customer : customers)
            for (const auto& [key, value] : customer.items())
                more.insert(key);
    for (const char* key : BASE_KEYS)
        more.erase(key);
    more.erase("id"); // means something in this database only
    table.columns.insert(table.columns.end(), more.begin(), more.end());
    for (const auto& customer : customers) {
        auto& row = table.rows.emplace_back();
        // Going by the columns gives each row one cell per heading, as render_csv demands. A full
        // table leaves the street as stored, since house_no gets its own column; a reduced one
        // joins them: "Ring" and "5" give "Ring 5".
        for (const auto& column : table.columns)
            row.emplace_back(fields == CustomerFields::full ? cell(get(customer, column))
                    : column == "zip"                       ? first_text(customer, {"zip", "postcode"})
                    : column == "street"                    ? street_of(customer)
                                                            : cell(get(customer, column)));
    }
    return table;
}

}
