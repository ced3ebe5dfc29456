/*
 * Keeps invoices, customers and company profiles as JSON files. Changes to the two lists lock the
 * file, read it, alter the parsed document and write it back whole, while the current invoice and
 * its snapshots are written without reading first. Reading goes through one helper that lets a
 * missing file pass as null and throws for a broken one, so a damaged file stops a change before
 * anything is written. Records are matched by trimmed, lower-case keys.
 */
#include "database/json_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::database {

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

// Both sides of a comparison go through here, so " K-7 " and "k-7" are the same key.
std::string key_of(const Json& record, const char* member)
{
    return to_lower(trimmed_at(record, member));
}

// Replaces the first entry with the same key, else appends.
void upsert(const fs::path& path, const char* list_name, const char* key_member, const Json& record)
{
    // Held from the read to the write; otherwise two writers could start from the same content and
    // the later one would drop the other's record.
    const auto lock = lock_file_changes(path);
    auto stored = read(path);
    auto& list = ensure_list(stored, list_name);
    const auto key = key_of(record, key_member);
    // A record with an empty key matches nothing and is appended each time, so records without a
    // number do not overwrite one another.
    const auto same = std::find_if(list.begin(), list.end(),
        [&](const Json& other) { return !key.empty() && key_of(other, key_member) == key; });
    if (same == list.end())
        list.push_back(record);
    else
        *same = record;
    write_json_file(path, stored);
}

// A missing date and one that cannot be parsed both end in the ValidationError, which names the
// member.
Date required_date(const Json& record, const char* member)
{
    if (const auto date = parse_date(text_at(record, member)))
        return *date;
    throw ValidationError(std::string(member) + " is required");
}

std::vector<AllowanceCharge> adjustments(const Json& record, const char* member)
{
    // Keeps a value that was not given apart from a zero; to_json writes the former as null.
    const auto optional_number = [](const Json& item, const char* key) {
        const auto& value = get(item, key);
        return value.is_null() ? std::nullopt : std::optional(as_number(value));
    };
    std::vector<AllowanceCharge> result;
    for (const auto& item : list_at(record, member))
        result.push_back({.amount = number_at(item, "amount"),
            .base_amount = optional_number(item, "base_amount"),
            .percentage = optional_number(item, "percentage"),
            .tax_category_code = text_at(item, "tax_category_code"),
            .tax_rate = optional_number(item, "tax_rate"),
            .reason = text_at(item, "reason"),
            .reason_code = text_at(item, "reason_code")});
    return result;
}

// Amounts are taken as stored and not recomputed. Throws ValidationError without an invoice date,
// or when customer or supplier has no name.
Invoice invoice_from_json(const Json& record)
{
    Invoice invoice{
        .invoice_number = text_at(record, "invoice_number"),
        .invoice_date = required_date(record, "invoice_date"),
        .due_date = parse_date(text_at(record, "due_date")),
        .service_date = parse_date(text_at(record, "service_date")),
        .customer = customer_from_json(get(record, "customer")),
        .supplier = supplier_from_json(get(record, "supplier")),
        .intro_text = text_at(record, "intro_text"),
        .payment_text = text_at(record, "payment_text"),
        .subtotal = number_at(record, "subtotal"),
        .tax_amount = number_at(record, "tax_amount"),
        .total = number_at(record, "total"),
        .document_allowances = adjustments(record, "document_allowances"),
        .document_charges = adjustments(record, "document_charges"),
    };
    // An item without a tax rate is read with 19 percent, whereas adjustments without one stay
    // without.
    for (const auto& item : list_at(record, "items"))
        invoice.items.push_back({.description = text_at(item, "description"),
            .quantity = number_at(item, "quantity"),
            .unit = text_at(item, "unit"),
            .unit_price = number_at(item, "unit_price"),
            .tax_rate = number_at(item, "tax_rate", 19.0),
            .allowances = adjustments(item, "allowances"),
            .charges = adjustments(item, "charges"),
            .total = number_at(item, "total")});
    return invoice;
}

// Makes a label fit for a file name: "Q1/2024: final" loses slash and colon and becomes
// "Q12024_final". It works on code points, so a letter of several bytes is kept or dropped as a
// whole.
std::string clean_label(const std::string& label)
{
    std::u32string clean;
    for (const char32_t letter : to_code_points(label))
        if (is_letter_or_digit(letter) || letter == U'-' || letter == U'_' || letter == U' ')
            clean += letter;
    return replace_all(trimmed(from_code_points(clean)), " ", "_");
}

}

// The defaults are derived from session_file_, as the parameter has already been moved from. This
// relies on session_file_ being declared before the other paths, because members are initialised
// in the order of their declaration.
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

// Nothing for a missing file and for an empty document alike; a file that cannot be parsed throws.
std::optional<Invoice> JSONStore::load_current_invoice() const
{
    const auto record = read(session_file_);
    return record.empty() ? std::nullopt : std::optional(invoice_from_json(record));
}

// The invoice is a copy, so the new totals reach the file but not the caller's object.
void JSONStore::save_current_invoice(Invoice invoice)
{
    invoice.recompute_totals();
    write_json_file(session_file_, to_json(invoice));
}

std::string JSONStore::snapshot_invoice(Invoice invoice, const std::string& label) const
{
    invoice.recompute_totals();
    // The stamp leads the name and so has the first say in the order of list_snapshots. An invoice
    // without a number leaves that part out.
    std::vector<std::string> parts = {file_stamp()};
    if (!invoice.invoice_number.empty())
        parts.push_back(safe_segment(invoice.invoice_number));
    parts.push_back(clean_label(label));
    const auto path = snapshots_dir_ / to_path(join(parts, "_") + ".json");
    write_json_file(path, to_json(invoice));
    return from_path(path);
}

Records JSONStore::list_snapshots() const
{
    Records names;
    std::error_code error;
    // With the error code, a folder that cannot be opened gives an empty list instead of an
    // exception.
    for (const auto& entry : fs::directory_iterator(snapshots_dir_, error))
        if (entry.path().extension() == ".json")
            names.push_back(from_path(entry.path().filename()));
    // The directory is walked in no particular order.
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
    // The list is a temporary that belongs to this loop, so the match can be moved out. An empty
    // number finds nobody, even if a stored customer has none.
    for (auto& customer : list_customers())
        if (!key.empty() && to_lower(trimmed(customer.customer_number)) == key)
            return std::move(customer);
    return std::nullopt;
}

// One stored record without a name makes customer_from_json throw, and with it the whole call,
// find_customer included.
std::vector<Customer> JSONStore::list_customers() const
{
    std::vector<Customer> customers;
    const auto stored = read(customers_file_);
    for (const auto& record : list_at(stored, "customers"))
        customers.push_back(customer_from_json(record));
    return customers;
}

void JSONStore::upsert_supplier(const Supplier& supplier)
{
    upsert(supplier_file_, "suppliers", "profile_name", to_json(supplier));
}

// The first profile in the file's order counts as the current one.
std::optional<Supplier> JSONStore::get_supplier() const
{
    auto suppliers = list_suppliers();
    return suppliers.empty() ? std::nullopt : std::optional(std::move(suppliers.front()));
}

std::vector<Supplier> JSONStore::list_suppliers() const
{
    std::vector<Supplier> suppliers;
    const auto stored = read(supplier_file_);
    // The older layout is one profile by itself.
    if (is_missing(stored, "suppliers") && !is_missing(stored, "name"))
        suppliers.push_back(supplier_from_json(stored));
    for (const auto& record : list_at(stored, "suppliers"))
        suppliers.push_back(supplier_from_json(record));
    return suppliers;
}

void JSONStore::delete_supplier(const std::string& name)
{
    const auto lock = lock_file_changes(supplier_file_);
    auto stored = read(supplier_file_);
    const auto key = to_lower(trimmed(name));
    Json kept = Json::array();
    // Drops each record whose name matches, not just the first. The name is looked for under
    // several members, so a profile can be deleted by its company name too.
    for (const auto& record : list_at(stored, "suppliers"))
        if (to_lower(trimmed(first_text(record, {"firm_name", "profile_name", "name"}))) != key)
            kept.push_back(record);
    // Nothing matched, so the file is left untouched, and a missing one is not created.
    if (kept.size() == list_at(stored, "suppliers").size())
        return;
    stored["suppliers"] = std::move(kept);
    write_json_file(supplier_file_, stored);
}

}
