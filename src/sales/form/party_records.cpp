/*
 * Carries buyers and companies between the editor's forms, the stored records and the JSON of
 * presets. Companies go through tables of member pointers and keys, buyers through the JSON of
 * customer_record and buyer_from_record. To save a form, changed_by turns the stored record into a
 * form and back, and takes the result as what was known before typing. Defaults such as the
 * country DE have to be set after the copying, since empty stored values overwrite those of a new
 * form.
 */
#include "sales/form/party_records.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"

namespace orvedo::sales {

namespace {

using parties::Company;

struct CompanyField {
    std::string CompanyForm::*form;
    std::string Company::*stored;
};
// Used in both directions, so a field added here is saved and loaded alike. Some names differ:
// postcode is paired with zip, tax_no with tax_number, register_court with commercial_register.
// small_business is no text and is copied by hand in both functions.
constexpr CompanyField STORED_COMPANY_FIELDS[] = {
    {&CompanyForm::name, &Company::name},
    {&CompanyForm::street, &Company::street},
    {&CompanyForm::house_no, &Company::house_no},
    {&CompanyForm::postcode, &Company::zip},
    {&CompanyForm::city, &Company::city},
    {&CompanyForm::country_code, &Company::country_code},
    {&CompanyForm::vat_id, &Company::vat_id},
    {&CompanyForm::tax_no, &Company::tax_number},
    {&CompanyForm::register_court, &Company::commercial_register},
    {&CompanyForm::legal_registration_id, &Company::legal_registration_id},
    {&CompanyForm::global_id, &Company::global_id},
    {&CompanyForm::global_id_scheme, &Company::global_id_scheme},
    {&CompanyForm::endpoint_id, &Company::endpoint_id},
    {&CompanyForm::endpoint_scheme, &Company::endpoint_scheme},
    {&CompanyForm::hr_no, &Company::hr_no},
    {&CompanyForm::legal_form, &Company::legal_form},
    {&CompanyForm::phone, &Company::phone},
    {&CompanyForm::email, &Company::email},
    {&CompanyForm::website, &Company::website},
    {&CompanyForm::bank_name, &Company::bank_name},
    {&CompanyForm::iban, &Company::iban},
    {&CompanyForm::bic, &Company::bic},
    {&CompanyForm::datev_creditor_number, &Company::datev_creditor_number},
    {&CompanyForm::contact_person, &Company::contact_person},
    {&CompanyForm::fax, &Company::fax},
    {&CompanyForm::department, &Company::department},
    {&CompanyForm::address_addition, &Company::address_addition},
    {&CompanyForm::bank_account_holder, &Company::bank_account_holder},
    {&CompanyForm::logo_path, &Company::logo_path},
};

// What customer_preset takes from customer_record; a key that is not listed here does not get into
// the preset. Country and postcode go by their record names, country and zip.
constexpr const char* CUSTOMER_KEYS[]
    = {"name", "street", "zip", "city", "country", "vat_id", "customer_number", "house_no", "tax_no",
        "contact_name", "contact_email", "contact_phone", "datev_debtor_number", "global_id",
        "global_id_scheme", "endpoint_id", "endpoint_scheme", "email", "phone", "fax", "website",
        "address_addition", "department", "bank_account_holder", "bank_iban", "bank_bic"};

// In the order of the file. Keys without a member are kept for older versions.
struct CompanyKey {
    const char* key;
    std::string CompanyForm::*member = nullptr;
    const char* leading_key = nullptr; // of other versions: wins when it is set
    const char* older_key = nullptr; // read when the key is empty
};
// Keys without a member are written as empty text and skipped on reading. Of them, company_preset
// then fills profile_name and small_business, while address and bank stay empty.
constexpr CompanyKey COMPANY_KEYS[] = {
    {"profile_name"},
    {"name", &CompanyForm::name},
    {"address"},
    {"street", &CompanyForm::street},
    {"house_no", &CompanyForm::house_no},
    {"zip", &CompanyForm::postcode},
    {"city", &CompanyForm::city},
    {"country_code", &CompanyForm::country_code, nullptr, "country"},
    {"register", &CompanyForm::register_court},
    {"legal_registration_id", &CompanyForm::legal_registration_id},
    {"vat", &CompanyForm::vat_id, "vat_id"},
    {"taxnr", &CompanyForm::tax_no, "tax_number"},
    {"phone", &CompanyForm::phone, "contact_phone"},
    {"email", &CompanyForm::email, "contact_email"},
    {"website", &CompanyForm::website},
    {"bank"},
    {"iban", &CompanyForm::iban},
    {"bic", &CompanyForm::bic},
    {"small_business"},
    {"datev_creditor_number", &CompanyForm::datev_creditor_number},
    {"global_id", &CompanyForm::global_id},
    {"global_id_scheme", &CompanyForm::global_id_scheme},
    {"endpoint_id", &CompanyForm::endpoint_id},
    {"endpoint_scheme", &CompanyForm::endpoint_scheme},
    {"hr_no", &CompanyForm::hr_no},
    {"legal_form", &CompanyForm::legal_form},
    {"bank_name", &CompanyForm::bank_name},
    {"fax", &CompanyForm::fax},
    {"contact_person", &CompanyForm::contact_person},
    {"department", &CompanyForm::department},
    {"address_addition", &CompanyForm::address_addition},
    {"bank_account_holder", &CompanyForm::bank_account_holder},
    {"logo_path", &CompanyForm::logo_path},
};

}

// customer_record knows only country and zip. Both are repeated under country_code and postcode,
// so that the two spellings cannot disagree in the customer made from them.
parties::Customer customer_from_form(const BuyerForm& buyer)
{
    auto record = customer_record(buyer);
    record["country_code"] = Json(record["country"]);
    record["postcode"] = Json(record["zip"]);
    return parties::customer_from_json(record);
}

// A country_code of AT wins over what buyer_from_record has read, but DE does not, because it may
// be just the default.
BuyerForm form_from_customer(const parties::Customer& customer)
{
    auto buyer = buyer_from_record(parties::to_json(customer));
    // Older records fill only one of the two; the other one then says DE.
    if (!customer.country_code.empty() && customer.country_code != "DE")
        buyer.country_code = customer.country_code;
    return buyer;
}

// Both sides of the comparison have passed through customer_from_form, so what the way through the
// form alters by itself does not count as typed. A value compared directly with the stored one
// could look changed though nobody touched it.
parties::Customer changed_by(const BuyerForm& form, const parties::Customer& stored)
{
    auto customer = parties::changes_on(stored, customer_from_form(form_from_customer(stored)),
        customer_from_form(form), parties::customer_fields());
    // The form has no members for these three, so they come from the stored customer whatever the
    // comparison gives.
    customer.id = stored.id;
    customer.is_deleted = stored.is_deleted;
    customer.extra = stored.extra;
    return customer;
}

// Texts are trimmed on the way into the record. The form has one country, which is stored in both
// country and country_code.
Company company_from_form(const CompanyForm& form)
{
    Company company;
    for (const auto& [entered, stored] : STORED_COMPANY_FIELDS)
        company.*stored = trimmed(form.*entered);
    company.country = company.country_code;
    // A choice from a list may carry the name behind the code; only the code is stored.
    company.endpoint_scheme = code_before_dash(company.endpoint_scheme);
    company.small_business = form.small_business;
    return company;
}

CompanyForm form_from_company(const Company& company)
{
    CompanyForm form;
    for (const auto& [entered, stored] : STORED_COMPANY_FIELDS)
        form.*entered = trimmed(company.*stored);
    // The table reads zip; the separate postcode of the record counts only where zip is blank.
    if (form.postcode.empty())
        form.postcode = company.postcode;
    // A new form starts with DE, but the loop above has overwritten it with whatever is stored,
    // even with nothing.
    if (form.country_code.empty())
        form.country_code = "DE";
    form.small_business = company.small_business;
    return form;
}

// As for customers, the stored company is first sent through the form. If its country_code is
// empty, the form shows DE: untouched, DE meets DE and is no change, while a typed AT is one.
Company changed_by(const CompanyForm& form, const Company& stored)
{
    auto company
        = parties::changes_on(stored, company_from_form(form_from_company(stored)), company_from_form(form));
    // The form knows neither the profile's id nor the extra values, so they are taken from the
    // stored company.
    company.company_profile_id = stored.company_profile_id;
    company.extra = stored.extra;
    return company;
}

Json customer_preset(const BuyerForm& buyer, const std::string& name)
{
    const auto values = customer_record(buyer);
    auto record = Json::object();
    for (const auto* key : CUSTOMER_KEYS)
        record[key] = text_at(values, key);
    // After the loop, which has put the buyer's own name under the same key: the preset carries
    // the name given for it.
    record["name"] = name;
    return record;
}

// The company keeps its own name under "name"; that of the preset goes to profile_name, unlike in
// customer_preset.
Json company_preset(const CompanyForm& company, const std::string& profile_name)
{
    auto record = Json::object();
    for (const auto& field : COMPANY_KEYS)
        record[field.key] = field.member ? trimmed(company.*field.member) : "";
    // These lines must follow the loop: it has written empty text for profile_name and
    // small_business, and the scheme is read back from the record to cut it down to its code.
    record["profile_name"] = profile_name;
    record["small_business"] = company.small_business;
    record["endpoint_scheme"] = code_before_dash(text_at(record, "endpoint_scheme"));
    return record;
}

CompanyForm company_from_preset(const Json& record)
{
    CompanyForm company;
    for (const auto& field : COMPANY_KEYS) {
        if (!field.member)
            continue;
        // The first text that is not empty wins, in the order leading key, key, older key. A
        // record with vat_id "DE1" and vat "DE2" gives DE1; one with an empty country_code and
        // country "AT" gives AT.
        auto value = field.leading_key ? text_at(record, field.leading_key) : std::string();
        if (value.empty())
            value = text_at(record, field.key);
        if (value.empty() && field.older_key)
            value = text_at(record, field.older_key);
        company.*field.member = std::move(value);
    }
    if (company.country_code.empty())
        company.country_code = "DE";
    // Either place is enough: a false in one does not cancel a true in the other.
    company.small_business = flag_at(record, "small_business") || flag_at(record, "tax_meta.small_business");
    return company;
}

}
