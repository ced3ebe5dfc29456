#pragma once

#include "database/store.h"
#include "parties/record_fields.h"
#include "parties/similar.h"

#include <optional>
#include <vector>

namespace orvedo::parties {

// A creditor: who sends the user invoices.
struct Vendor {
    long long id = 0; // 0 until it is stored
    std::string vendor_number;
    std::string name;
    std::string street;
    std::string house_no;
    std::string postcode;
    std::string city;
    std::string country = "DE";
    std::string country_code; // as `country` when empty
    std::string contact_name;
    std::string contact_email;
    std::string contact_phone;
    std::string vat_id;
    std::string tax_no;
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string iban;
    std::string bic;
    std::string bank_name;
    std::string payment_terms_supplier;
    std::string discount_terms_supplier;
    std::string datev_creditor_account_no;
    std::string datev_creditor_number;
    bool is_deleted = false; // in the archive; saving leaves it as it is stored
    std::string updated_at; // 2026-01-31 10:15:00

    bool operator==(const Vendor&) const = default;
};

std::span<const TextField<Vendor>> vendor_fields();
Json to_json(const Vendor& vendor);

// For many vendors in one transaction of the caller. Each is stored with its row in the audit trail, in place
// of `before`, none for a new one.
std::vector<Vendor> read_vendors(SQLite::Database& db, const std::vector<std::string>& vendor_numbers);
std::optional<Vendor> read_vendor(SQLite::Database& db, long long id);
void write_vendor(SQLite::Database& db, const Vendor& vendor, const Vendor* before);

// The stored vendors.
class Vendors {
public:
    explicit Vendors(const database::SQLiteStore& store) : store_(store) { }

    enum class Which { active, archived, all };
    // By name.
    std::vector<Vendor> list_vendors(Which which = Which::active) const;
    std::vector<Vendor> list_active_vendors() const { return list_vendors(); }
    std::vector<Vendor> list_archived_vendors() const { return list_vendors(Which::archived); }
    std::optional<Vendor> get_vendor_by_number(const std::string& vendor_number) const;
    Similar exists_similar_vendor(const SimilarQuery& query) const;

    // Called by nothing yet: the program stores vendors by `write_vendor`.
    std::optional<Vendor> get_vendor_by_id(const std::string& vendor_id) const;
    // Replaces the vendor of that number; without a number it throws a StoreError.
    void upsert_vendor(const Vendor& vendor);
    // By number, name or id.
    void archive_vendor(const std::string& identifier);
    void restore_vendor(const std::string& identifier);

private:
    const database::SQLiteStore& store_;
};

}
