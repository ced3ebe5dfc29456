#pragma once

#include "foundation/json.h"
#include "sales/form/filled_form.h"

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

struct CompanyForm {
    std::string name;
    std::string street;
    std::string house_no;
    std::string postcode;
    std::string city;
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string register_court;
    std::string legal_registration_id;
    bool small_business = false; // Kleinunternehmer: documents carry no tax
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string hr_no;
    std::string legal_form;
    std::string phone;
    std::string email;
    std::string website;
    std::string bank_name;
    std::string iban;
    std::string bic;
    std::string datev_creditor_number;
    std::string contact_person;
    std::string fax;
    std::string department;
    std::string address_addition;
    std::string bank_account_holder;
    std::string logo_path; // of the profile; documents do not change it

    bool operator==(const CompanyForm&) const = default;
};

struct PartyForms {
    BuyerForm buyer;
    CompanyForm company;
    // What differs from these was typed, and only that is saved to the stored records.
    FilledForm<BuyerForm> filled_buyer;
    FilledForm<CompanyForm> filled_company;
    std::string selected_customer; // the name chosen in the customer lists
    std::string selected_customer_id; // his row in the database, as long as it is known; no document has it
    std::string seller_profile; // the name chosen in the company lists
    // The company whose books the open document belongs to.
    std::string active_company_profile_id;
    std::string active_company_profile_label;

    bool operator==(const PartyForms&) const = default;
};

// A text field of a form with its key in snapshots and, where it differs, in stored customer records. Older
// keys are read when the first is empty.
template <class Form>
struct PartyField {
    std::string Form::*member;
    const char* key;
    const char* record_key = nullptr;
    std::array<const char*, 2> older_keys{};
};

inline constexpr std::array<PartyField<BuyerForm>, 26> BUYER_FIELDS{{
    {&BuyerForm::customer_number, "customer_number", nullptr, {"customer_id"}},
    {&BuyerForm::name, "name"},
    {&BuyerForm::street, "street"},
    {&BuyerForm::house_no, "house_no"},
    {&BuyerForm::postcode, "postcode", "zip", {"postal_code", "zip"}},
    {&BuyerForm::city, "city"},
    {&BuyerForm::country_code, "country_code", "country", {"country"}},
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
    {&BuyerForm::datev_debtor_number, "datev_debtor_number", nullptr, {"datevdebtornumber"}},
    {&BuyerForm::fax, "fax"},
    {&BuyerForm::website, "website"},
    {&BuyerForm::address_addition, "address_addition"},
    {&BuyerForm::department, "department"},
    {&BuyerForm::bank_account_holder, "bank_account_holder"},
    {&BuyerForm::bank_iban, "bank_iban"},
    {&BuyerForm::bank_bic, "bank_bic"},
}};

inline constexpr std::array<PartyField<CompanyForm>, 28> COMPANY_FIELDS{{
    {&CompanyForm::name, "name", nullptr, {"company_name"}},
    {&CompanyForm::street, "street"},
    {&CompanyForm::house_no, "house_no"},
    {&CompanyForm::postcode, "postcode", "zip", {"postal_code", "zip"}},
    {&CompanyForm::city, "city"},
    {&CompanyForm::country_code, "country_code", "country", {"country"}},
    {&CompanyForm::vat_id, "vat_id", nullptr, {"vat"}},
    {&CompanyForm::tax_no, "tax_no", nullptr, {"taxnr", "tax_number"}},
    {&CompanyForm::register_court, "register"},
    {&CompanyForm::legal_registration_id, "legal_registration_id"},
    {&CompanyForm::global_id, "global_id"},
    {&CompanyForm::global_id_scheme, "global_id_scheme"},
    {&CompanyForm::endpoint_id, "endpoint_id"},
    {&CompanyForm::endpoint_scheme, "endpoint_scheme"},
    {&CompanyForm::hr_no, "hr_no"},
    {&CompanyForm::legal_form, "legal_form"},
    {&CompanyForm::phone, "phone", nullptr, {"contact_phone"}},
    {&CompanyForm::email, "email", nullptr, {"contact_email"}},
    {&CompanyForm::website, "website"},
    {&CompanyForm::bank_name, "bank_name", nullptr, {"bank"}},
    {&CompanyForm::iban, "iban"},
    {&CompanyForm::bic, "bic"},
    {&CompanyForm::datev_creditor_number, "datev_creditor_number"},
    {&CompanyForm::contact_person, "contact_person"},
    {&CompanyForm::fax, "fax"},
    {&CompanyForm::department, "department"},
    {&CompanyForm::address_addition, "address_addition"},
    {&CompanyForm::bank_account_holder, "bank_account_holder"},
}};

// `seller`, `buyer` and `payment` for the snapshot builder.
Json export_masterdata(const PartyForms& forms);

void fill_buyer(PartyForms& forms, BuyerForm buyer, PartySource source = PartySource::document);
void fill_company(PartyForms& forms, CompanyForm company, PartySource source = PartySource::document);
// One party of other forms, with all that is known about it.
void copy_buyer(PartyForms& forms, const PartyForms& from);
void copy_company(PartyForms& forms, const PartyForms& from);

// Overwrites the whole party whose block the snapshot has; the other one stays, and the logo of the same
// company.
void load_from_snapshot(PartyForms& forms, const Json& snapshot);
BuyerForm buyer_from_snapshot(const Json& buyer);
CompanyForm company_from_snapshot(const Json& seller);

// What was typed since the form was known, on the party as it is kept now.
BuyerForm changes_on(const BuyerForm& kept, const BuyerForm& known, const BuyerForm& typed);
CompanyForm changes_on(const CompanyForm& kept, const CompanyForm& known, const CompanyForm& typed);
// Another record of the party follows a change where it still said the same. Address and account count as a
// whole: no letter may mix two.
BuyerForm follow_change(const BuyerForm& other, const BuyerForm& before, const BuyerForm& now);
CompanyForm follow_change(const CompanyForm& other, const CompanyForm& before, const CompanyForm& now);

// False when a document names another account than the company's: bank name and BIC must not be mixed.
bool is_company_account(std::string_view iban, std::string_view company_iban);
// Of the account to which a document asks the buyer to pay.
std::string payee_bic(const Json& document);

// The buyer as customer files keep it, and back.
Json customer_record(const BuyerForm& buyer);
BuyerForm buyer_from_record(const Json& record);

}
