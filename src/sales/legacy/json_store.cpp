/*
 * Keeps the current invoice, its snapshots, customers and companies in separate JSON files.
 * Invoices are recomputed and then written whole, so the totals in a file fit its lines. Customers
 * and companies live in lists: a change reads the whole file, edits the list and writes it back
 * under a lock. Keys are compared trimmed and in lower case, both when storing and when searching.
 * A missing file reads as nothing stored, while an unreadable one throws before anything is
 * written over it.
 */
#include "sales/legacy/json_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::sales::legacy {

using namespace parties;

namespace {

namespace fs = std::filesystem;

// Null for a missing file; one that cannot be understood must not count as empty, or it would be replaced.
Json read(const fs::path& path)
{
    auto file = read_json_file(path);
    if (!file.ok() && file.status != JsonFile::Status::missing)
        throw std::runtime_error(from_path(path) + ": " + file.error);
    return std::move(file.value);
}

// " K-100 " and "k-100" give the same key.
std::string key_of(const Json& record, const char* member)
{
    return to_lower(trimmed_at(record, member));
}

// Replaces the first entry with the same key, else appends.
void upsert(const fs::path& path, const char* list_name, const char* key_member, const Json& record)
{
    // Held until the function returns, so reading and writing form one step; otherwise two changes
    // could start from the same content and the later would undo the earlier.
    const auto lock = lock_file_changes(path);
    auto stored = read(path);
    auto& list = ensure_list(stored, list_name);
    const auto key = key_of(record, key_member);
    // An empty key matches nothing, so records without one are appended instead of replacing each
    // other.
    const auto same = std::find_if(list.begin(), list.end(),
        [&](const Json& other) { return !key.empty() && key_of(other, key_member) == key; });
    if (same == list.end())
        list.push_back(record);
    else
        *same = record;
    write_json_file(path, stored);
}

// Drops other signs first, then trims, then turns inner blanks into underscores, so outer blanks
// leave none: " Draft 2/3 " becomes "Draft_23". Going by code points judges a letter of several
// bytes as one.
std::string clean_label(const std::string& label)
{
    std::u32string clean;
    for (const char32_t letter : to_code_points(label))
        if (is_letter_or_digit(letter) || letter == U'-' || letter == U'_' || letter == U' ')
            clean += letter;
    return replace_all(trimmed(from_code_points(clean)), " ", "_");
}

}

// The default paths are taken from the member session_file_, since the parameter has been moved
// from by then. This needs session_file_ to stay declared before the other two.
JSONStore::JSONStore(
    fs::path session_file, fs::path snapshots_dir, fs::path customers_file, fs::path supplier_file)
    : session_file_(std::move(session_file)), snapshots_dir_(std::move(snapshots_dir)),
      customers_file_(customers_file.empty() ? session_file_.parent_path() / "customers.json"
                                             : std::move(customers_file)),
      supplier_file_(
          supplier_file.empty() ? session_file_.parent_path() / "supplier.json" : std::move(supplier_file))
{
    fs::create_directories(session_file_.parent_path());
    fs::create_directories(snapshots_dir_);
}

std::optional<Invoice> JSONStore::load_current_invoice() const
{
    const auto record = read(session_file_);
    // Null from a missing file counts as empty, and so does an empty object; a record without a
    // valid invoice date throws.
    return record.empty() ? std::nullopt : std::optional(invoice_from_json(record));
}

void JSONStore::save_current_invoice(Invoice invoice)
{
    // Works on the copy passed in, so the caller's totals stay as they were.
    invoice.recompute_totals();
    write_json_file(session_file_, to_json(invoice));
}

std::string JSONStore::snapshot_invoice(Invoice invoice, const std::string& label) const
{
    invoice.recompute_totals();
    std::vector<std::string> parts = {file_stamp()};
    // The number is left out when empty; otherwise it goes through safe_segment, because it
    // becomes part of a path.
    if (!invoice.invoice_number.empty())
        parts.push_back(safe_segment(invoice.invoice_number));
    parts.push_back(clean_label(label));
    const auto path = snapshots_dir_ / to_path(join(parts, "_") + ".json");
    write_json_file(path, to_json(invoice));
    return from_path(path);
}

std::vector<std::string> JSONStore::list_snapshots() const
{
    std::vector<std::string> names;
    std::error_code error;
    // With the error code given, a folder that cannot be opened yields an empty list instead of an
    // exception.
    for (const auto& entry : fs::directory_iterator(snapshots_dir_, error))
        if (entry.path().extension() == ".json")
            names.push_back(from_path(entry.path().filename()));
    std::sort(names.begin(), names.end());
    return names;
}

void JSONStore::upsert_customer(const Customer& customer)
{
    upsert(customers_file_, "customers", "customer_number", to_json(customer));
}

std::optional<Customer> JSONStore::find_customer(const std::string& customer_number) const
{
    const auto key = to_lower(trimmed(customer_number));
    for (auto& customer : list_customers())
        if (!key.empty() && to_lower(trimmed(customer.customer_number)) == key)
            return std::move(customer);
    return std::nullopt;
}

std::vector<Customer> JSONStore::list_customers() const
{
    std::vector<Customer> customers;
    const auto stored = read(customers_file_);
    for (const auto& record : list_at(stored, "customers"))
        customers.push_back(customer_from_json(record));
    return customers;
}

void JSONStore::upsert_company(const Company& company)
{
    upsert(supplier_file_, "suppliers", "profile_name", to_json(company));
}

std::optional<Company> JSONStore::get_company() const
{
    auto companies = list_companies();
    // New companies are appended, so storing another one does not change which comes first.
    return companies.empty() ? std::nullopt : std::optional(std::move(companies.front()));
}

std::vector<Company> JSONStore::list_companies() const
{
    std::vector<Company> companies;
    const auto stored = read(supplier_file_);
    // The older layout is one profile by itself.
    if (is_missing(stored, "suppliers") && !is_missing(stored, "name"))
        companies.push_back(company_from_json(stored));
    for (const auto& record : list_at(stored, "suppliers"))
        companies.push_back(company_from_json(record));
    return companies;
}

void JSONStore::delete_company(const std::string& name)
{
    const auto lock = lock_file_changes(supplier_file_);
    auto stored = read(supplier_file_);
    const auto key = to_lower(trimmed(name));
    Json kept = Json::array();
    // The first of the three members that holds text decides, and all entries matching it go, not
    // just the first.
    for (const auto& record : list_at(stored, "suppliers"))
        if (to_lower(trimmed(first_text(record, {"firm_name", "profile_name", "name"}))) != key)
            kept.push_back(record);
    // Equal counts mean that nothing matched, or that there was no file; nothing is written then.
    if (kept.size() == list_at(stored, "suppliers").size())
        return;
    stored["suppliers"] = std::move(kept);
    write_json_file(supplier_file_, stored);
}

}
