#pragma once

#include "parties/company.h"
#include "sales/parties/filled_form.h"

#include <array>
#include <string>
#include <string_view>

// The forms of the master data: the buyer and the seller of the open document. The editor, the master-data
// tab, the e-invoice form and the snapshot read and write these records, never widgets.
namespace orvedo::sales {

struct BuyerForm {
    std::string customer_number;
    std::string name;
    std::string street;
    std::string house_no;
    std::string postcode;
    std::string city;
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string global_id; // Leitweg-ID
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme; // the bare EAS code; lists show it with its name
    std::string email;
    std::string phone;
    std::string contact_name;
    std::string contact_email;
    std::string contact_phone;
    std::string datev_debtor_number;
    std::string fax;
    std::string website;
    std::string address_addition;
    std::string department;
    std::string bank_account_holder;
    std::string bank_iban;
    std::string bank_bic;

    bool operator==(const BuyerForm&) const = default;
};

struct PartyForms {
    BuyerForm buyer;
    parties::Company company;
    // What differs from these was typed, and only that is saved to the stored records.
    FilledForm<BuyerForm> filled_buyer;
    FilledForm<parties::Company> filled_company;
    std::string selected_customer; // the name chosen in the customer lists
    std::string selected_customer_id; // his row in the database, as long as it is known; no document has it
    std::string seller_profile; // the name chosen in the company lists
    // The company whose books the open document belongs to.
    std::string active_company_profile_id;
    std::string active_company_profile_label;

    bool operator==(const PartyForms&) const = default;
};

// A text of the buyer, in the order of documents.
struct BuyerField {
    std::string BuyerForm::*member;
    const char* key; // in documents
    std::array<const char*, 2> older_keys{}; // read there when the first is empty
    const char* record_key = key; // in stored customer records
};

inline constexpr BuyerField BUYER_FIELDS[] = {
    {&BuyerForm::customer_number, "customer_number", {"customer_id"}},
    {&BuyerForm::name, "name"},
    {&BuyerForm::street, "street"},
    {&BuyerForm::house_no, "house_no"},
    {&BuyerForm::postcode, "postcode", {"postal_code", "zip"}, "zip"},
    {&BuyerForm::city, "city"},
    {&BuyerForm::country_code, "country_code", {"country"}, "country"},
    {&BuyerForm::vat_id, "vat_id"},
    {&BuyerForm::tax_no, "tax_no"},
    {&BuyerForm::global_id, "global_id"},
    {&BuyerForm::global_id_scheme, "global_id_scheme"},
    {&BuyerForm::endpoint_id, "endpoint_id"},
    {&BuyerForm::endpoint_scheme, "endpoint_scheme"},
    {&BuyerForm::email, "email"},
    {&BuyerForm::phone, "phone"},
    {&BuyerForm::contact_name, "contact_name"},
    {&BuyerForm::contact_email, "contact_email"},
    {&BuyerForm::contact_phone, "contact_phone"},
    {&BuyerForm::datev_debtor_number, "datev_debtor_number", {"datevdebtornumber"}},
    {&BuyerForm::fax, "fax"},
    {&BuyerForm::website, "website"},
    {&BuyerForm::address_addition, "address_addition"},
    {&BuyerForm::department, "department"},
    {&BuyerForm::bank_account_holder, "bank_account_holder"},
    {&BuyerForm::bank_iban, "bank_iban"},
    {&BuyerForm::bank_bic, "bank_bic"},
};

// `seller`, `buyer` and `payment` for the snapshot builder.
Json export_masterdata(const PartyForms& forms);

void fill_buyer(PartyForms& forms, BuyerForm buyer, PartySource source = PartySource::document);
void fill_company(PartyForms& forms, parties::Company company, PartySource source = PartySource::document);
// One party of other forms, with all that is known about it.
void copy_buyer(PartyForms& forms, const PartyForms& from);
void copy_company(PartyForms& forms, const PartyForms& from);

// Overwrites the whole party whose block the snapshot has; the other one stays, and the logo of the same
// company.
void load_from_snapshot(PartyForms& forms, const Json& snapshot);
BuyerForm buyer_from_snapshot(const Json& buyer);
parties::Company company_from_snapshot(const Json& seller);

// What was typed since the form was known, on the party as it is kept now.
BuyerForm changes_on(const BuyerForm& kept, const BuyerForm& known, const BuyerForm& typed);
// Another record of the party follows a change where it still said the same. Address and account count as a
// whole: no letter may mix two.
BuyerForm follow_change(const BuyerForm& other, const BuyerForm& before, const BuyerForm& now);
parties::Company follow_change(
    const parties::Company& other, const parties::Company& before, const parties::Company& now);

// The address of a party that is saved: the one on the screen as soon as something of it was typed. The form
// may show a former one.
BuyerForm with_typed_address(BuyerForm typed, const BuyerForm& kept, const BuyerForm& shown);
parties::Company with_typed_address(
    parties::Company typed, const parties::Company& kept, const parties::Company& shown);

// False when a document names another account than the company's: bank name and BIC must not be mixed.
bool is_company_account(std::string_view iban, std::string_view company_iban);
// A Leitweg-ID is known by its scheme; without one, by how it is written.
inline constexpr const char* LEITWEG_SCHEME = "0204";
bool is_leitweg_id(const std::string& id, std::string_view scheme);
// Of the account to which a document asks the buyer to pay.
std::string payee_bic(const Json& document);

// The buyer as customer files keep it, and back.
Json customer_record(const BuyerForm& buyer);
BuyerForm buyer_from_record(const Json& record);

}
