/*
 * Converts customers and companies between the form on the screen, the stored record and the
 * preset. The way from a form to a record trims the fields and fills the second names of postcode
 * and country, which older data use. `changed_by` sends the stored record through both conversions
 * before comparing, so that only real changes reach it. Presets are written with a fixed list of
 * keys; when they are read, several keys may supply the same value.
 */
#include "sales/parties/party_records.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"

namespace orvedo::sales {

namespace {

using parties::Company;
using parties::COMPANY_FIELDS;
using parties::Customer;
using parties::CUSTOMER_FIELDS;

// The keys of preset files in their order; newer ones follow.
constexpr const char* CUSTOMER_KEYS[]
    = {"name", "street", "zip", "city", "country", "vat_id", "customer_number", "house_no", "tax_no",
        "contact_name", "contact_email", "contact_phone", "datev_debtor_number", "global_id",
        "global_id_scheme", "endpoint_id", "endpoint_scheme", "email", "phone", "fax", "website",
        "address_addition", "department", "bank_account_holder", "bank_iban", "bank_bic"};

// `address` and `bank` stay empty, for older versions.
constexpr const char* COMPANY_KEYS[] = {"profile_name", "name", "address", "street", "house_no", "zip",
    "city", "country_code", "register", "legal_registration_id", "vat", "taxnr", "phone", "email", "website",
    "bank", "iban", "bic", "small_business", "datev_creditor_number", "global_id", "global_id_scheme",
    "endpoint_id", "endpoint_scheme", "hr_no", "legal_form", "bank_name", "fax", "contact_person",
    "department", "address_addition", "bank_account_holder", "logo_path"};

template <size_t COUNT>
Json in_order(const char* const (&keys)[COUNT], const Json& values)
{
    auto record = Json::object();
    // Each listed key is created empty first, so that one without a value is still written. The
    // update then overwrites those that have one and adds keys that the list lacks.
    for (const auto* key : keys)
        record[key] = "";
    record.update(values);
    return record;
}

}

Customer customer_from_form(const Customer& form)
{
    Customer customer;
    // Starts from an empty customer, so members outside the table, such as his row or former
    // numbers, are not taken from the form. `changed_by` keeps those of the stored record.
    for (const auto& field : CUSTOMER_FIELDS)
        customer.*field.member = trimmed(form.*field.member);
    customer.country_code = text_or(customer.country_code, "DE");
    customer.endpoint_scheme = code_before_dash(customer.endpoint_scheme);
    // `form_from_customer` prefers `zip`. If only `postcode` went from 10115 to 20095, the next
    // form would show 10115 again.
    customer.zip = customer.postcode;
    customer.country = customer.country_code;
    return customer;
}

Customer form_from_customer(const Customer& customer)
{
    Customer form;
    for (const auto& field : CUSTOMER_FIELDS)
        form.*field.member = customer.*field.member;
    form.postcode = text_or(trimmed(customer.zip), customer.postcode); // older versions fill `zip` alone
    form.country_code = text_or(stored_country_code(customer), "DE");
    form.endpoint_scheme = code_before_dash(form.endpoint_scheme);
    return form;
}

Customer changed_by(const Customer& form, const Customer& stored)
{
    // The stored customer takes the same way as the form, so trimming and defaults do not count as
    // changes. If he has no country, both sides say DE and his record stays without one; once FR
    // is chosen, the sides differ and FR is stored.
    return changes_on(stored, customer_from_form(form_from_customer(stored)), customer_from_form(form));
}

Company company_from_form(const Company& form)
{
    // Starts from a copy, unlike the customer, because the small-business flag is not in the table
    // and would be lost.
    auto company = form;
    for (const auto& field : COMPANY_FIELDS)
        company.*field.member = trimmed(form.*field.member);
    company.country = company.country_code;
    company.endpoint_scheme = code_before_dash(company.endpoint_scheme);
    return company;
}

Company form_from_company(const Company& company)
{
    Company form;
    for (const auto& field : COMPANY_FIELDS)
        form.*field.member = trimmed(company.*field.member);
    form.country_code = text_or(form.country_code, "DE");
    // The table holds text members only, so the flag is carried over by itself.
    form.small_business = company.small_business;
    return form;
}

Company changed_by(const Company& form, const Company& stored)
{
    return changes_on(stored, company_from_form(form_from_company(stored)), company_from_form(form));
}

Json customer_preset(const Customer& form, const std::string& name)
{
    const auto customer = customer_from_form(form);
    auto values = Json::object();
    for (const auto& field : CUSTOMER_FIELDS)
        values[field.preset_key] = customer.*field.member;
    // Set after the loop, so that the name chosen for the preset replaces the one in the form.
    values["name"] = name;
    return in_order(CUSTOMER_KEYS, values);
}

Customer customer_from_preset(const Json& record)
{
    // `zip` and `country` lead there.
    auto keyed = record;
    // A filled preset key replaces the value under the document's key, and an empty one leaves it
    // alone. Reading from `record` instead of `keyed` keeps a value just copied for one field from
    // being taken for another.
    for (const auto& field : CUSTOMER_FIELDS)
        if (!is_empty(get(record, field.preset_key)))
            keyed[field.key] = Json(get(record, field.preset_key));
    return buyer_from_snapshot(keyed);
}

Json company_preset(const Company& form, const std::string& profile_name)
{
    const auto company = company_from_form(form);
    Json values = {{"profile_name", profile_name}, {"small_business", company.small_business}};
    for (const auto& field : COMPANY_FIELDS)
        values[field.preset_key] = company.*field.member;
    return in_order(COMPANY_KEYS, values);
}

Company company_from_preset(const Json& record)
{
    Company company;
    // Two keys may hold the same value, and the preset key is asked only when the leading one
    // gives nothing. The country has a third source in `country` before it falls back to DE.
    for (const auto& field : COMPANY_FIELDS)
        company.*field.member
            = text_or(text_at(record, field.leading_key), text_at(record, field.preset_key));
    company.country_code = text_or(company.country_code, text_or(text_at(record, "country"), "DE"));
    // The flag counts if either place has it, so a false at the top does not cancel a true in
    // `tax_meta`.
    company.small_business = flag_at(record, "small_business") || flag_at(record, "tax_meta.small_business");
    return company;
}

}
