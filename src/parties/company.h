#pragma once

#include "parties/record_fields.h"

#include <array>

namespace orvedo::parties {

// One of the user's own companies, the seller of every document.
struct Company {
    std::string name;
    std::string street;
    std::string house_no;
    std::string postcode;
    std::string city;
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string commercial_register;
    std::string legal_registration_id;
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
    bool small_business = false; // Kleinunternehmer: documents carry no tax

    // No form shows these: there they are empty, and saving one leaves them as they are stored.
    std::string company_profile_id; // the row in the database
    std::string profile_name;
    std::string address;
    std::string country = "DE";
    std::string contact_email;
    std::string contact_phone;
    std::string bank;
    std::string former_names; // one a line: documents still say them; only a new name changes it
    Json extra; // members that other programs added, if any; kept, never stored

    bool operator==(const Company&) const = default;
};

// A text that forms show, and what it is called wherever it is kept. The list has the order of documents.
struct CompanyField {
    std::string Company::*member;
    const char* word; // for people
    const char* key; // in documents
    std::array<const char*, 2> older_keys{}; // read there when the first is empty
    const char* column = key; // in the database
    const char* preset_key = column; // in firms.json
    const char* leading_key = column; // of other versions: wins there when it is set
};

inline constexpr CompanyField COMPANY_FIELDS[] = {
    {&Company::name, "Name", "name", {"company_name"}},
    {&Company::street, "Straße", "street"},
    {&Company::house_no, "Hausnr.", "house_no"},
    {&Company::postcode, "PLZ", "postcode", {"postal_code", "zip"}, "zip"},
    {&Company::city, "Ort", "city"},
    {&Company::country_code, "Land", "country_code", {"country"}},
    {&Company::vat_id, "USt-ID", "vat_id", {"vat"}, "vat_id", "vat"},
    {&Company::tax_no, "Steuernummer", "tax_no", {"taxnr", "tax_number"}, "tax_number", "taxnr"},
    {&Company::commercial_register, "Handelsregister", "register"},
    {&Company::legal_registration_id, "Reg.-ID", "legal_registration_id"},
    {&Company::global_id, "Leitweg-ID", "global_id"},
    {&Company::global_id_scheme, "ID-Schema", "global_id_scheme"},
    {&Company::endpoint_id, "Endpoint-ID", "endpoint_id"},
    {&Company::endpoint_scheme, "Endpoint-Schema", "endpoint_scheme"},
    {&Company::hr_no, "HRB-Nr.", "hr_no"},
    {&Company::legal_form, "Rechtsform", "legal_form"},
    {&Company::phone, "Telefon", "phone", {"contact_phone"}, "phone", "phone", "contact_phone"},
    {&Company::email, "E-Mail", "email", {"contact_email"}, "email", "email", "contact_email"},
    {&Company::website, "Website", "website"},
    {&Company::bank_name, "Bank", "bank_name", {"bank"}},
    {&Company::iban, "IBAN", "iban"},
    {&Company::bic, "BIC", "bic"},
    {&Company::datev_creditor_number, "DATEV Kreditor", "datev_creditor_number"},
    {&Company::contact_person, "Kontaktperson", "contact_person"},
    {&Company::fax, "Fax", "fax"},
    {&Company::department, "Abteilung", "department"},
    {&Company::address_addition, "Adresszusatz", "address_addition"},
    {&Company::bank_account_holder, "Kontoinhaber", "bank_account_holder"},
    {&Company::logo_path, "Logo", "logo_path"},
};

// Every text that the profile table holds, also those that no form shows.
std::span<const TextField<Company>> company_columns();

Company company_from_json(const Json& record);
Json to_json(const Company& company);

// What was typed since the company was known, on the company as it is kept now.
Company changes_on(const Company& kept, const Company& known, const Company& typed);

}
