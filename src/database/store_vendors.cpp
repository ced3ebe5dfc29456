/*
 * Keeps vendor records in the vendors table and ranks them as possible counterparties of a bank
 * transaction. Each write shares one transaction with its journal entry, so the two are stored
 * together or not at all. Matching runs on a list of active vendors whose names and IBANs are
 * already normalised. That list is shared behind a mutex and rebuilt when the journal revision has
 * moved on, so a change to vendors must reach the journal to be seen by the matching.
 */
#include "database/store_sql.h"

#include "database/change_journal.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::database {

// A vendor with name and IBAN ready for comparing.
struct SQLiteStore::IndexedVendor {
    Json vendor;
    std::string number;
    std::string name;
    std::string match_name;
    std::string match_iban;
};

namespace {

constexpr const char* PLAIN_FIELDS[] = {"street", "house_no", "postcode", "city", "country", "country_code",
    "contact_name", "contact_email", "contact_phone", "vat_id", "tax_no", "global_id", "global_id_scheme",
    "endpoint_id", "endpoint_scheme", "iban", "bic", "bank_name", "payment_terms_supplier",
    "discount_terms_supplier", "datev_creditor_account_no", "datev_creditor_number"};

// Each name in PLAIN_FIELDS becomes a column of the row, even when the caller did not supply it.
// An update therefore overwrites all of these columns and does not merge with the stored ones.
Json vendor_row(const Json& vendor)
{
    Json row = {{"vendor_number", trimmed_at(vendor, "vendor_number")}, {"name", trimmed_at(vendor, "name")}};
    for (const auto* field : PLAIN_FIELDS)
        row[field] = get(vendor, field);
    // The country is settled first because the code falls back on it: with neither given both
    // become "DE", and with only the country "AT" given the code becomes "AT" too.
    if (is_unset(row["country"]))
        row["country"] = "DE";
    if (is_unset(row["country_code"]))
        row["country_code"] = row["country"];
    return row;
}

// Flags the row and keeps it, which is what lets restore_vendor undo archive_vendor. The
// identifier may be a number, a name or an id written as text; a blank one changes nothing and
// leaves no journal entry.
void set_vendor_deleted(const SQLiteStore& store, const std::string& identifier, bool deleted)
{
    const auto wanted = trimmed(identifier);
    if (wanted.empty())
        return;
    in_transaction(store, [&](SQLite::Database& db) {
        execute(db,
            "UPDATE vendors SET is_deleted = ?1, updated_at = datetime('now')"
            " WHERE vendor_number = ?2 OR name = ?2 OR CAST(id AS TEXT) = ?2",
            {int(deleted), wanted});
        append_journal(db, "vendors", identifier, deleted ? "DELETE" : "UPSERT");
    });
}

struct Reason {
    int points = 0;
    const char* code = "";
};

// Two empty strings do not count as equal, or a payment without an IBAN would match every vendor
// that has none.
bool same(const std::string& a, const std::string& b)
{
    return !a.empty() && a == b;
}

// Both must be non-empty, since an empty string is found at position 0 of any string.
bool one_contains_other(const std::string& a, const std::string& b)
{
    return !a.empty() && !b.empty() && (a.find(b) != std::string::npos || b.find(a) != std::string::npos);
}

}

// The trimmed number decides between insert and update; a blank one throws before anything is
// written. The lookup also finds archived vendors, and as the row has no `is_deleted` column,
// saving an archived vendor leaves it archived. The transaction answers the row as it was before,
// null for a new vendor, for the audit that follows.
void SQLiteStore::upsert_vendor(const Json& vendor)
{
    const auto row = vendor_row(vendor);
    const auto number = as_text(row["vendor_number"]);
    if (number.empty())
        throw StoreError("vendor_number is required");
    const auto before = in_transaction(*this, [&](SQLite::Database& db) {
        auto stored = query_row(db, "SELECT * FROM vendors WHERE vendor_number = ?", {number});
        if (stored.is_null())
            insert_row(db, "vendors", row, Stamps::created_and_updated);
        else
            update_row(db, "vendors", row, "vendor_number", number);
        append_journal(db, "vendors", number);
        return stored;
    });
    audit_saved_record(*this, "vendor", number, before, row);
}

Records SQLiteStore::list_vendors(Vendors which) const
{
    // COALESCE counts a null flag as not deleted.
    const auto* condition = which == Vendors::all ? "1"
        : which == Vendors::archived              ? "is_deleted = 1"
                                                  : "COALESCE(is_deleted, 0) = 0";
    auto db = conn();
    return query(db, fmt::format("SELECT * FROM vendors WHERE {} ORDER BY name, vendor_number", condition));
}

std::optional<Json> SQLiteStore::get_vendor_by_number(const std::string& vendor_number) const
{
    const auto number = trimmed(vendor_number);
    if (number.empty())
        return std::nullopt;
    auto db = conn();
    return if_found(query_row(db, "SELECT * FROM vendors WHERE vendor_number = ?", {number}));
}

std::optional<Json> SQLiteStore::get_vendor_by_id(const std::string& vendor_id) const
{
    const auto id = trimmed(vendor_id);
    if (id.empty())
        return std::nullopt;
    auto db = conn();
    return if_found(query_row(db, "SELECT * FROM vendors WHERE id = ?", {id}));
}

void SQLiteStore::archive_vendor(const std::string& identifier)
{
    set_vendor_deleted(*this, identifier, true);
}

void SQLiteStore::restore_vendor(const std::string& identifier)
{
    set_vendor_deleted(*this, identifier, false);
}

Similar SQLiteStore::exists_similar_vendor(const SimilarQuery& query) const
{
    auto db = conn();
    return find_similar(db, {"vendors", "vendor_number", "contact_email", "postcode"}, query);
}

// Adds the points for the IBAN to those for the name. An equal IBAN with a partly matching name
// gives 120 + 40 = 160 and the reason "iban_exact,name_partial"; an equal name alone gives 80.
std::vector<VendorCandidate> SQLiteStore::find_vendor_candidates_for_bank_tx(
    const Counterparty& counterparty, int limit) const
{
    const auto name = normalize_bank_match_text(counterparty.name);
    const auto iban = normalize_bank_match_iban(counterparty.iban);
    const auto raw_iban = normalize_bank_match_iban(counterparty.iban_raw);

    std::vector<VendorCandidate> candidates;
    for (const auto& entry : *active_vendors()) {
        Reason by_iban;
        // At most one of the two IBAN forms counts, so a vendor matching both gets 120 and not
        // 230.
        if (same(iban, entry.match_iban))
            by_iban = {120, "iban_exact"};
        else if (same(raw_iban, entry.match_iban))
            by_iban = {110, "iban_raw_exact"};
        Reason by_name;
        if (same(name, entry.match_name))
            by_name = {80, "name_exact"};
        else if (one_contains_other(name, entry.match_name))
            by_name = {40, "name_partial"};

        if (const int score = by_iban.points + by_name.points; score > 0) {
            const auto* comma = by_iban.points && by_name.points ? "," : "";
            candidates.push_back({entry.number, entry.name, score,
                fmt::format("{}{}{}", by_iban.code, comma, by_name.code), entry.vendor});
        }
    }
    // Best score first, then by name; the stable sort leaves full ties in the order of the vendor
    // list.
    std::ranges::stable_sort(candidates, [](const auto& a, const auto& b) {
        return a.score != b.score ? a.score > b.score : a.name < b.name;
    });
    // A limit of 0 means the default of 5, and a negative one still answers one candidate: -3
    // becomes 1.
    const size_t count = limit == 0 ? 5 : std::max(1, limit);
    if (candidates.size() > count)
        candidates.resize(count);
    return candidates;
}

std::shared_ptr<const std::vector<SQLiteStore::IndexedVendor>> SQLiteStore::active_vendors() const
{
    auto db = conn();
    // Held through the rebuild as well, so that threads arriving together wait for one rebuild and
    // do not each start their own.
    const std::lock_guard lock(vendors_mutex_);
    // Read before the vendors: a change that falls between the two reads leaves an older revision
    // stored here, and the next call rebuilds the list. The other way round it would go unnoticed.
    const auto revision = change_journal_revision(db);
    if (indexed_vendors_ && revision == indexed_revision_)
        return indexed_vendors_;

    std::vector<IndexedVendor> vendors;
    for (const auto& vendor : list_vendors()) {
        const auto number = trimmed_at(vendor, "vendor_number");
        const auto name = trimmed_at(vendor, "name");
        if (!number.empty() || !name.empty())
            vendors.push_back({vendor, number, name, normalize_bank_match_text(name),
                normalize_bank_match_iban(text_at(vendor, "iban"))});
    }
    indexed_vendors_ = std::make_shared<const std::vector<IndexedVendor>>(std::move(vendors));
    indexed_revision_ = revision;
    return indexed_vendors_;
}

}
