/*
 * Keeps the company profiles in `suppliers` and decides which of them a name and row number mean.
 * Readers load the rows into `Company` values and choose in memory, because a match may also rest
 * on former names. Saving, deleting and restoring each look up their row, change it and write the
 * journal within one transaction. Deleted rows move to `deleted_suppliers`, from where they can
 * come back. Changes go through `find_present`, which leaves out companies that bore the name only
 * in the past.
 */
#include "parties/companies.h"

#include "database/store_sql.h"
#include "foundation/text.h"
#include "parties/record_audit.h"

#include <fmt/format.h>

namespace orvedo::parties {

using namespace database;

namespace {

// `order` goes into the statement as it stands, so it must be a fixed text, not input. It may
// carry a LIMIT as well, as `get_company` uses it.
std::vector<Company> read_ordered(SQLite::Database& db, const char* order)
{
    std::vector<Company> companies;
    for (const auto& row : query(db, fmt::format("SELECT * FROM suppliers ORDER BY {}", order))) {
        Company company;
        for (const auto& field : company_columns())
            company.*field.member = text_at(row, field.name);
        company.company_profile_id = text_at(row, "id");
        company.small_business = flag_at(row, "small_business");
        company.former_names = text_at(row, "former_names");
        companies.push_back(std::move(company));
    }
    return companies;
}

// Holds neither the row number nor the former names: an update leaves the number as it is, and
// `upsert_company` works out the names itself.
Json company_row(const Company& company)
{
    auto row = columns_of(company, company_columns());
    row["small_business"] = int(company.small_business);
    return row;
}

// Whom the user changes or deletes: he reads the present names.
std::optional<Company> find_present(SQLite::Database& db, const PartyKey& key)
{
    // Others are removed before the choice, since `find_company` would prefer the numbered row
    // that once had this name to one that has it now. The result is a copy because the list ends
    // here.
    auto companies = read_companies(db);
    std::erase_if(companies, [&](const Company& company) {
        return !equals_ignoring_case(trimmed(company.name), trimmed(key.name));
    });
    const auto* company = find_company(companies, key);
    return company ? std::optional(*company) : std::nullopt;
}

bool was_called(const Company& company, const std::string& name)
{
    return std::ranges::any_of(split(company.former_names, "\n"),
        [&](const std::string& former) { return equals_ignoring_case(former, name); });
}

// Profiles move between two tables that may have been created by different versions: columns are matched by
// name, and the target gets those that it lacks.
void move_profile(SQLite::Database& db, Json row, const char* from, const char* to)
{
    add_lacking_columns(db, to, query(db, "SELECT name, type FROM pragma_table_info(?)", {from}));
    const auto required = query(db, "SELECT name FROM pragma_table_info(?) WHERE \"notnull\"", {to});
    // An explicit null would break a NOT NULL column; leaving the column out lets its default
    // apply.
    for (const auto& column : required)
        if (get(row, text_at(column, "name")).is_null())
            row.erase(text_at(column, "name"));
    insert_row(db, to, row);
}

}

PartyKey key_of(const Company& company)
{
    return {{}, trimmed(company.company_profile_id), trimmed(company.name), trimmed(company.city)};
}

std::vector<Company> read_companies(SQLite::Database& db)
{
    return read_ordered(db, "id");
}

const Company* find_company(std::span<const Company> companies, const PartyKey& key)
{
    const auto name = trimmed(key.name);
    const Company* found = nullptr;
    // Starts at the lowest score, so that a company known only by a former name can still be
    // found.
    int closest = 1;
    for (const auto& company : companies) {
        const auto own = trimmed(company.name);
        const bool is_called = equals_ignoring_case(own, name);
        if (!is_called && !was_called(company, name))
            continue;
        const bool is_row = !key.id.empty() && company.company_profile_id == key.id;
        // Scores: 1 for a former name, 2 for the present name in other letter case, 3 if that is
        // also the row, 4 for the exact name, 5 for that with the row, 6 for the row under a
        // former name. With row 7 now "Neu" and once "Alt", and row 9 now "Alt", a key of 7 and
        // "Alt" gives 6 against 4, so row 7 is found.
        const int closeness = is_called ? 2 + int(is_row) + (own == name ? 2 : 0) : is_row ? 6 : 1;
        // Equal scores go to the later company, which is the newest in the order of
        // `read_companies`.
        if (closeness >= closest) {
            closest = closeness;
            found = &company;
        }
    }
    return found;
}

void Companies::upsert_company(const Company& company, const std::string& former_name)
{
    auto row = company_row(company);
    std::optional<Company> stored;
    in_transaction(store_, [&](SQLite::Database& db) {
        // Looks for the name before the change. If a new name comes without `former_name`, nothing
        // matches, even with a row number, and a new profile is inserted.
        stored = find_present(db, {{}, company.company_profile_id, text_or(former_name, company.name)});
        // Without a row only the very name is the same company.
        if (stored && company.company_profile_id.empty() && stored->name != company.name)
            stored.reset();
        // The list is built from the stored one, not from `company.former_names`. Stored "A" and
        // former "B" become two lines; trimming drops the line break left over when one side is
        // empty.
        const auto former_names = stored ? stored->former_names + "\n" : std::string();
        row["former_names"] = text_or_null(trimmed(former_names + former_name));
        if (stored)
            update_row(db, "suppliers", row, "id", stored->company_profile_id);
        else
            insert_row(db, "suppliers", row, Stamps::created_and_updated);
        append_journal(
            db, "suppliers", company.company_profile_id.empty() ? company.name : company.company_profile_id);
    });
    // `stored` still holds the profile as it was before saving, so the audit gets both states.
    audit_saved_company(store_, stored, company);
}

std::optional<Company> Companies::get_company() const
{
    auto db = store_.conn();
    return first(read_ordered(db, "id DESC LIMIT 1"));
}

std::optional<Company> Companies::get_company_profile(const std::string& profile_name) const
{
    return profile_name.empty() ? get_company() : find_company({.name = profile_name});
}

std::optional<Company> Companies::find_company(const PartyKey& key) const
{
    auto db = store_.conn();
    const auto companies = read_companies(db);
    // The qualifier is needed because the member of the same name hides the free function. The
    // pointer leads into the local list, hence the copy.
    const auto* company = parties::find_company(companies, key);
    return company ? std::optional(*company) : std::nullopt;
}

std::optional<Company> Companies::find_present_company(const PartyKey& key) const
{
    auto db = store_.conn();
    return find_present(db, key);
}

std::vector<Company> Companies::list_companies() const
{
    auto db = store_.conn();
    return read_ordered(db, "name");
}

void Companies::delete_company(const PartyKey& key)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        const auto company = find_present(db, key);
        if (!company)
            throw StoreError("Diese Firma gibt es nicht mehr. Bitte laden Sie die Liste neu.");
        const Json id = company->company_profile_id;
        // Copies the columns but no rows. SQLite gives a table made this way no primary key, so
        // several deleted profiles may have the same `id`; `rowid` tells them apart.
        execute(db, "CREATE TABLE IF NOT EXISTS deleted_suppliers AS SELECT * FROM suppliers WHERE 0");
        // The copy comes before the DELETE, and both share the transaction, so a failure in
        // between does not lose the profile.
        move_profile(db, query_row(db, "SELECT * FROM suppliers WHERE id = ?", {id}), "suppliers",
            "deleted_suppliers");
        execute(db, "DELETE FROM suppliers WHERE id = ?", {id});
        append_journal(db, "suppliers", company->name, "DELETE");
    });
}

Records Companies::list_deleted_companies() const
{
    auto db = store_.conn();
    // The table does not exist until the first deletion, which simply means an empty list.
    if (!table_exists(db, "deleted_suppliers"))
        return {};
    return query(db, "SELECT rowid AS deleted_row, * FROM deleted_suppliers ORDER BY name");
}

void Companies::restore_company(long long deleted_row)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        // A missing table and an unknown row both end as null and so in the same error.
        auto row = table_exists(db, "deleted_suppliers")
            ? query_row(db, "SELECT * FROM deleted_suppliers WHERE rowid = ?", {deleted_row})
            : Json();
        if (row.is_null())
            throw StoreError("Deleted supplier not found.");
        // Taken now, because `row` is moved away before the journal needs the name.
        const auto name = text_at(row, "name");
        if (!query_value(db, "SELECT 1 FROM suppliers WHERE name = ?", {name}).is_null())
            throw StoreError(fmt::format("Es gibt schon eine Firma „{}“.", name));
        // Somebody else may have its number by now.
        if (!query_value(db, "SELECT 1 FROM suppliers WHERE id = ?", {row["id"]}).is_null())
            row.erase("id");
        move_profile(db, std::move(row), "deleted_suppliers", "suppliers");
        execute(db, "DELETE FROM deleted_suppliers WHERE rowid = ?", {deleted_row});
        append_journal(db, "suppliers", name);
    });
}

}
