#pragma once

#include "database/store.h"
#include "parties/party_list.h"
#include "parties/record_fields.h"

#include <optional>
#include <vector>

namespace orvedo::parties {

// One of the user's own companies, the seller of every document.
struct Company {
    std::string name;
    std::string profile_name;
    std::string company_profile_id;
    std::string address;
    std::string street;
    std::string house_no;
    std::string zip;
    std::string postcode;
    std::string city;
    std::string country = "DE";
    std::string country_code = "DE";
    std::string address_addition;
    std::string commercial_register; // "register" in JSON and in the database
    std::string legal_registration_id;
    std::string legal_form;
    std::string hr_no;
    std::string vat_id;
    std::string tax_number;
    bool small_business = false;
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string contact_email;
    std::string contact_phone;
    std::string email;
    std::string phone;
    std::string fax;
    std::string website;
    std::string contact_person;
    std::string department;
    std::string bank;
    std::string bank_name;
    std::string bank_account_holder;
    std::string iban;
    std::string bic;
    std::string datev_creditor_number;
    std::string logo_path;
    Json extra;

    bool operator==(const Company&) const = default;
};

Company company_from_json(const Json& record);
Json to_json(const Company& company);
PartyKey key_of(const Company& company);

// Which company is meant, such as the one that has written a document: that of the row as long as it bears
// the name, since rows are numbered anew when a company is restored or another database taken over; else the
// newest of that name. Letter case counts only where names differ in nothing else.
const Company* find_company(std::span<const Company> companies, const PartyKey& key);
std::vector<Company> read_companies(SQLite::Database& db); // the newest last, as `find_company` takes them

// What was typed since `loaded` was read, on the profile as it is stored now.
Company changes_on(const Company& stored, const Company& loaded, const Company& typed);

// The profiles of the user's companies, in the table `suppliers`.
class Companies {
public:
    explicit Companies(const database::SQLiteStore& store) : store_(store) { }

    // Replaces the profile of its row; one without a row that of its name. A new name makes a new profile.
    void upsert_company(const Company& company);
    // The profile that was added last.
    std::optional<Company> get_company() const;
    std::optional<Company> get_company_profile(const std::string& profile_name) const;
    std::optional<Company> find_company(const PartyKey& key) const;
    std::vector<Company> list_companies() const;

    // Deleted profiles are kept and can be restored. Both throw a StoreError for an unknown one.
    void delete_company(const PartyKey& key);
    // `deleted_row` tells the deleted ones apart. None comes back while another company has its name.
    void restore_company(long long deleted_row);
    database::Records list_deleted_companies() const;

private:
    const database::SQLiteStore& store_;
};

}
