/*
 * Reads and writes the vendors table and records changes in the journal and the audit trail. One
 * field table drives the SELECT list, the reading of rows and the JSON that is stored. Writing
 * goes two ways: `upsert_vendor` opens its own transaction and finds the row by number, while
 * `write_vendor` works on the caller's connection and finds it by id. Archiving only sets a flag,
 * so no row is removed here.
 */
#include "parties/vendors.h"

#include "database/store_sql.h"
#include "foundation/text.h"
#include "parties/record_audit.h"

#include <fmt/format.h>

namespace orvedo::parties {

using namespace database;

namespace {

// Each name is used both as the JSON key and as the column in SQL, so a field added here needs a
// column of that name. `id`, `is_deleted` and `updated_at` are handled apart; since `is_deleted`
// is absent, saving passes no value for it.
constexpr TextField<Vendor> VENDOR_FIELDS[] = {
    {"vendor_number", &Vendor::vendor_number},
    {"name", &Vendor::name},
    {"street", &Vendor::street},
    {"house_no", &Vendor::house_no},
    {"postcode", &Vendor::postcode},
    {"city", &Vendor::city},
    {"country", &Vendor::country},
    {"country_code", &Vendor::country_code},
    {"contact_name", &Vendor::contact_name},
    {"contact_email", &Vendor::contact_email},
    {"contact_phone", &Vendor::contact_phone},
    {"vat_id", &Vendor::vat_id},
    {"tax_no", &Vendor::tax_no},
    {"global_id", &Vendor::global_id},
    {"global_id_scheme", &Vendor::global_id_scheme},
    {"endpoint_id", &Vendor::endpoint_id},
    {"endpoint_scheme", &Vendor::endpoint_scheme},
    {"iban", &Vendor::iban},
    {"bic", &Vendor::bic},
    {"bank_name", &Vendor::bank_name},
    {"payment_terms_supplier", &Vendor::payment_terms_supplier},
    {"discount_terms_supplier", &Vendor::discount_terms_supplier},
    {"datev_creditor_account_no", &Vendor::datev_creditor_account_no},
    {"datev_creditor_number", &Vendor::datev_creditor_number},
};

Json vendor_row(const Vendor& vendor)
{
    auto row = columns_of(vendor, vendor_fields());
    row["vendor_number"] = trimmed(vendor.vendor_number);
    row["name"] = trimmed(vendor.name);
    // The country must be filled first, as the code is taken from it: both empty give "DE" and
    // "DE", while country "AT" without a code gives "AT" for both.
    set_path_if_empty(row, "country", "DE");
    set_path_if_empty(row, "country_code", row["country"]);
    return row;
}

std::vector<Vendor> read_vendors(
    const SQLite::Database& db, const std::string& condition, const Values& values = {})
{
    auto columns = std::string("id, COALESCE(is_deleted, 0), updated_at");
    for (const auto& field : vendor_fields())
        columns += fmt::format(", {}", field.name);
    // The condition goes into the SQL as it stands, so anything variable belongs in `values`. It
    // may end with an ORDER BY, as `list_vendors` uses.
    SQLite::Statement rows(db, fmt::format("SELECT {} FROM vendors WHERE {}", columns, condition));
    bind_values(rows, values);
    std::vector<Vendor> vendors;
    while (rows.executeStep()) {
        auto& vendor = vendors.emplace_back();
        // Columns are read by position: the three fixed ones, then the field table in its own
        // order. A change to the SELECT list must be made here too.
        int column = 0;
        vendor.id = rows.getColumn(column++).getInt64();
        vendor.is_deleted = rows.getColumn(column++).getInt() != 0;
        vendor.updated_at = rows.getColumn(column++).getString();
        for (const auto& field : vendor_fields())
            vendor.*field.member = rows.getColumn(column++).getString();
        if (vendor.country_code.empty())
            vendor.country_code = vendor.country;
    }
    return vendors;
}

std::vector<Vendor> read_vendors(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    return read_vendors(store.conn(), condition, values);
}

// Answers what was stored before, or null.
Json store_vendor_row(SQLite::Database& db, const Json& row)
{
    const auto& number = row["vendor_number"];
    if (is_empty(number))
        throw StoreError("vendor_number is required");
    // Read before the write, because the audit needs the former state; null means there was none.
    // This row also holds columns outside the field table, such as `id`, which
    // `saved_record_event` names in its diff call.
    auto stored = query_row(db, "SELECT * FROM vendors WHERE vendor_number = ?", {number});
    if (stored.is_null())
        insert_row(db, "vendors", row, Stamps::created_and_updated);
    else
        update_row(db, "vendors", row, "vendor_number", number);
    append_journal(db, "vendors", as_text(number));
    return stored;
}

void set_vendor_deleted(const SQLiteStore& store, const std::string& identifier, bool deleted)
{
    const auto wanted = trimmed(identifier);
    if (wanted.empty())
        return;
    // The update and its journal entry share one transaction. SQLite's `datetime('now')` is UTC.
    in_transaction(store, [&](SQLite::Database& db) {
        execute(db,
            "UPDATE vendors SET is_deleted = ?1, updated_at = datetime('now')"
            " WHERE vendor_number = ?2 OR name = ?2 OR CAST(id AS TEXT) = ?2",
            {int(deleted), wanted});
        append_journal(db, "vendors", identifier, deleted ? "DELETE" : "UPSERT");
    });
}

}

std::span<const TextField<Vendor>> vendor_fields()
{
    return VENDOR_FIELDS;
}

Json to_json(const Vendor& vendor)
{
    auto json = columns_of(vendor, vendor_fields());
    json["id"] = vendor.id;
    return json;
}

std::vector<Vendor> read_vendors(SQLite::Database& db, const std::vector<std::string>& vendor_numbers)
{
    // The whole list travels as one JSON parameter, so its length does not change the SQL. Rows
    // come in no promised order, and numbers without a vendor are simply absent.
    return read_vendors(db, "vendor_number IN (SELECT value FROM json_each(?))", {Json(vendor_numbers)});
}

std::optional<Vendor> read_vendor(SQLite::Database& db, long long id)
{
    return first(read_vendors(db, "id = ?", {id}));
}

void write_vendor(SQLite::Database& db, const Vendor& vendor, const Vendor* before)
{
    const auto row = vendor_row(vendor);
    const auto number = as_text(row["vendor_number"]);
    // The row is found by the former id, so the vendor number itself may change.
    if (before)
        update_row(db, "vendors", row, "id", before->id);
    else
        insert_row(db, "vendors", row, Stamps::created_and_updated);
    append_journal(db, "vendors", number);
    // `before` passes through `vendor_row` too, so trimming and the country defaults do not appear
    // as changes of the user's.
    audit_saved_record(db, "vendor", number, before ? vendor_row(*before) : Json(), row);
}

void Vendors::upsert_vendor(const Vendor& vendor)
{
    const auto row = vendor_row(vendor);
    // The event follows once the transaction has returned, so a store that throws leaves none.
    const auto before
        = in_transaction(store_, [&](SQLite::Database& db) { return store_vendor_row(db, row); });
    audit_saved_record(store_, "vendor", as_text(row["vendor_number"]), before, row);
}

std::vector<Vendor> Vendors::list_vendors(Which which) const
{
    // The condition "1" holds for every row. A null `is_deleted` counts as active. The vendor
    // number orders namesakes, which keeps the choice in `find_vendor` repeatable.
    const auto* condition = which == Which::all ? "1"
        : which == Which::archived              ? "is_deleted = 1"
                                                : "COALESCE(is_deleted, 0) = 0";
    return read_vendors(store_, fmt::format("{} ORDER BY name, vendor_number", condition));
}

std::optional<Vendor> Vendors::get_vendor_by_number(const std::string& vendor_number) const
{
    const auto number = trimmed(vendor_number);
    if (number.empty())
        return std::nullopt;
    return first(read_vendors(store_, "vendor_number = ?", {number}));
}

std::optional<Vendor> Vendors::get_vendor_by_id(const std::string& vendor_id) const
{
    const auto id = trimmed(vendor_id);
    if (id.empty())
        return std::nullopt;
    return first(read_vendors(store_, "id = ?", {id}));
}

void Vendors::archive_vendor(const std::string& identifier)
{
    set_vendor_deleted(store_, identifier, true);
}

void Vendors::restore_vendor(const std::string& identifier)
{
    set_vendor_deleted(store_, identifier, false);
}

Similar Vendors::exists_similar_vendor(const SimilarQuery& query) const
{
    // `find_similar` takes a non-const reference, which a temporary could not bind to. Vendors
    // have one postcode column, so it is passed as the second one as well.
    auto db = store_.conn();
    return find_similar(db, {"vendors", "vendor_number", "contact_email", "postcode"}, query);
}

}
