#include "sales/form/party_records.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"

namespace orvedo::sales {

namespace {

using database::Supplier;

struct SupplierField {
    std::string CompanyForm::*form;
    std::string Supplier::*stored;
};
constexpr SupplierField SUPPLIER_FIELDS[] = {
    {&CompanyForm::name, &Supplier::name},
    {&CompanyForm::street, &Supplier::street},
    {&CompanyForm::house_no, &Supplier::house_no},
    {&CompanyForm::postcode, &Supplier::zip},
    {&CompanyForm::city, &Supplier::city},
    {&CompanyForm::country_code, &Supplier::country_code},
    {&CompanyForm::vat_id, &Supplier::vat_id},
    {&CompanyForm::tax_no, &Supplier::tax_number},
    {&CompanyForm::register_court, &Supplier::commercial_register},
    {&CompanyForm::legal_registration_id, &Supplier::legal_registration_id},
    {&CompanyForm::global_id, &Supplier::global_id},
    {&CompanyForm::global_id_scheme, &Supplier::global_id_scheme},
    {&CompanyForm::endpoint_id, &Supplier::endpoint_id},
    {&CompanyForm::endpoint_scheme, &Supplier::endpoint_scheme},
    {&CompanyForm::hr_no, &Supplier::hr_no},
    {&CompanyForm::legal_form, &Supplier::legal_form},
    {&CompanyForm::phone, &Supplier::phone},
    {&CompanyForm::email, &Supplier::email},
    {&CompanyForm::website, &Supplier::website},
    {&CompanyForm::bank_name, &Supplier::bank_name},
    {&CompanyForm::iban, &Supplier::iban},
    {&CompanyForm::bic, &Supplier::bic},
    {&CompanyForm::datev_creditor_number, &Supplier::datev_creditor_number},
    {&CompanyForm::contact_person, &Supplier::contact_person},
    {&CompanyForm::fax, &Supplier::fax},
    {&CompanyForm::department, &Supplier::department},
    {&CompanyForm::address_addition, &Supplier::address_addition},
    {&CompanyForm::bank_account_holder, &Supplier::bank_account_holder},
    {&CompanyForm::logo_path, &Supplier::logo_path},
};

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

database::Customer customer_from_form(const BuyerForm& buyer)
{
    auto record = customer_record(buyer);
    record["country_code"] = Json(record["country"]);
    record["postcode"] = Json(record["zip"]);
    return database::customer_from_json(record);
}

BuyerForm form_from_customer(const database::Customer& customer)
{
    auto buyer = buyer_from_record(database::to_json(customer));
    // Older records fill only one of the two; the other one then says DE.
    if (!customer.country_code.empty() && customer.country_code != "DE")
        buyer.country_code = customer.country_code;
    return buyer;
}

Supplier supplier_from_form(const CompanyForm& company)
{
    Supplier supplier;
    for (const auto& [form, stored] : SUPPLIER_FIELDS)
        supplier.*stored = trimmed(company.*form);
    supplier.country = supplier.country_code;
    supplier.endpoint_scheme = code_before_dash(supplier.endpoint_scheme);
    supplier.small_business = company.small_business;
    return supplier;
}

CompanyForm form_from_supplier(const Supplier& supplier)
{
    CompanyForm company;
    for (const auto& [form, stored] : SUPPLIER_FIELDS)
        company.*form = trimmed(supplier.*stored);
    if (company.postcode.empty())
        company.postcode = supplier.postcode;
    if (company.country_code.empty())
        company.country_code = "DE";
    company.small_business = supplier.small_business;
    return company;
}

Json customer_preset(const BuyerForm& buyer, const std::string& name)
{
    const auto values = customer_record(buyer);
    auto record = Json::object();
    for (const auto* key : CUSTOMER_KEYS)
        record[key] = text_at(values, key);
    record["name"] = name;
    return record;
}

Json company_preset(const CompanyForm& company, const std::string& profile_name)
{
    auto record = Json::object();
    for (const auto& field : COMPANY_KEYS)
        record[field.key] = field.member ? trimmed(company.*field.member) : "";
    record["profile_name"] = profile_name;
    record["small_business"] = company.small_business;
    record["endpoint_scheme"] = code_before_dash(text_at(record, "endpoint_scheme"));
    return record;
}

CompanyForm company_from_preset(const Json& record, PresetKeys keys)
{
    const bool older = keys == PresetKeys::with_older;
    CompanyForm company;
    for (const auto& field : COMPANY_KEYS) {
        if (!field.member)
            continue;
        auto value = older && field.leading_key ? text_at(record, field.leading_key) : std::string();
        if (value.empty())
            value = text_at(record, field.key);
        if (value.empty() && older && field.older_key)
            value = text_at(record, field.older_key);
        company.*field.member = std::move(value);
    }
    company.small_business
        = flag_at(record, "small_business") || (older && flag_at(record, "tax_meta.small_business"));
    return company;
}

}
