#include "parties/companies.h"

#include "database/store_sql.h"

#include <fmt/format.h>

namespace orvedo::parties {

using namespace database;

namespace {

// The first ones are no columns of the profile table.
constexpr size_t NO_COLUMNS = 3;
constexpr TextField<Company> COMPANY_FIELDS[] = {
    {"profile_name", &Company::profile_name},
    {"company_profile_id", &Company::company_profile_id},
    {"postcode", &Company::postcode},
    {"name", &Company::name},
    {"address", &Company::address},
    {"street", &Company::street},
    {"house_no", &Company::house_no},
    {"zip", &Company::zip},
    {"city", &Company::city},
    {"country", &Company::country},
    {"country_code", &Company::country_code},
    {"address_addition", &Company::address_addition},
    {"register", &Company::commercial_register},
    {"legal_registration_id", &Company::legal_registration_id},
    {"legal_form", &Company::legal_form},
    {"hr_no", &Company::hr_no},
    {"vat_id", &Company::vat_id},
    {"tax_number", &Company::tax_number},
    {"global_id", &Company::global_id},
    {"global_id_scheme", &Company::global_id_scheme},
    {"endpoint_id", &Company::endpoint_id},
    {"endpoint_scheme", &Company::endpoint_scheme},
    {"contact_email", &Company::contact_email},
    {"contact_phone", &Company::contact_phone},
    {"email", &Company::email},
    {"phone", &Company::phone},
    {"fax", &Company::fax},
    {"website", &Company::website},
    {"contact_person", &Company::contact_person},
    {"department", &Company::department},
    {"bank", &Company::bank},
    {"bank_name", &Company::bank_name},
    {"bank_account_holder", &Company::bank_account_holder},
    {"iban", &Company::iban},
    {"bic", &Company::bic},
    {"datev_creditor_number", &Company::datev_creditor_number},
    {"logo_path", &Company::logo_path},
};

std::span<const TextField<Company>> company_columns()
{
    return std::span(COMPANY_FIELDS).subspan(NO_COLUMNS);
}

std::vector<Company> read_companies(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    auto db = store.conn();
    std::vector<Company> companies;
    for (const auto& row : query(db, "SELECT * FROM suppliers " + condition, values)) {
        Company company;
        for (const auto& field : company_columns())
            company.*field.member = text_at(row, field.name);
        company.company_profile_id = text_at(row, "id");
        company.small_business = flag_at(row, "small_business");
        companies.push_back(std::move(company));
    }
    return companies;
}

Json company_row(const Company& company)
{
    auto row = columns_of(company, company_columns());
    row["small_business"] = int(company.small_business);
    return row;
}

// Profiles move between two tables that may have been created by different versions: columns are matched by
// name, and the target gets those that it lacks.
void move_profiles(SQLite::Database& db, const std::vector<Json>& rows, const char* from, const char* to)
{
    add_lacking_columns(db, to, query(db, "SELECT name, type FROM pragma_table_info(?)", {from}));
    const auto required = query(db, "SELECT name FROM pragma_table_info(?) WHERE \"notnull\"", {to});
    for (auto row : rows) {
        const auto id = row["id"];
        for (const auto& column : required)
            if (get(row, text_at(column, "name")).is_null())
                row.erase(text_at(column, "name"));
        insert_row(db, to, row);
        execute(db, fmt::format("DELETE FROM {} WHERE id = ?", from), {id});
    }
}

}

Company company_from_json(const Json& record)
{
    auto fields = record;
    // Older callers use the register's own name.
    set_path_if_empty(fields, "register", get(record, "commercial_register"));
    fields.erase("commercial_register");
    fields.erase("small_business");
    auto company = record_from_json(fields, std::span<const TextField<Company>>(COMPANY_FIELDS));
    company.small_business = flag_at(record, "small_business");
    return company;
}

Json to_json(const Company& company)
{
    auto json = record_to_json(company, std::span<const TextField<Company>>(COMPANY_FIELDS));
    json["small_business"] = company.small_business;
    return json;
}

Company changes_on(const Company& stored, const Company& loaded, const Company& typed)
{
    auto company = changes_on(stored, loaded, typed, company_columns());
    if (typed.small_business == loaded.small_business)
        company.small_business = stored.small_business;
    return company;
}

void Companies::upsert_company(const Company& company)
{
    const auto row = company_row(company);
    in_transaction(store_, [&](SQLite::Database& db) {
        const auto id
            = query_value(db, "SELECT id FROM suppliers WHERE name = ? ORDER BY id LIMIT 1", {company.name});
        if (id.is_null())
            insert_row(db, "suppliers", row, Stamps::created_and_updated);
        else
            update_row(db, "suppliers", row, "id", id);
        append_journal(
            db, "suppliers", company.company_profile_id.empty() ? company.name : company.company_profile_id);
    });
}

std::optional<Company> Companies::get_company() const
{
    return first(read_companies(store_, "ORDER BY id DESC LIMIT 1"));
}

std::optional<Company> Companies::get_company_profile(const std::string& profile_name) const
{
    if (profile_name.empty())
        return get_company();
    return first(
        read_companies(store_, "WHERE lower(name) = lower(?) ORDER BY id DESC LIMIT 1", {profile_name}));
}

std::vector<Company> Companies::list_companies() const
{
    return read_companies(store_, "ORDER BY name");
}

void Companies::delete_company(const std::string& name)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        const auto rows = query(db, "SELECT * FROM suppliers WHERE name = ? ORDER BY id LIMIT 1", {name});
        if (rows.empty())
            throw StoreError("Supplier not found.");
        execute(db, "CREATE TABLE IF NOT EXISTS deleted_suppliers AS SELECT * FROM suppliers WHERE 0");
        move_profiles(db, rows, "suppliers", "deleted_suppliers");
        append_journal(db, "suppliers", name, "DELETE");
    });
}

Records Companies::list_deleted_companies() const
{
    auto db = store_.conn();
    if (!table_exists(db, "deleted_suppliers"))
        return {};
    return query(db, "SELECT * FROM deleted_suppliers ORDER BY name");
}

void Companies::restore_company(const std::string& name)
{
    in_transaction(store_, [&](SQLite::Database& db) {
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
