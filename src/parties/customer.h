#pragma once

#include "parties/record_fields.h"

#include <array>

namespace orvedo::parties {

// What documents may still say of a customer, each one a line: he is found by it. Only storing him changes
// it.
struct FormerCustomer {
    std::string numbers; // "-" for the time without one
    std::string names;
    std::string addresses;

    bool operator==(const FormerCustomer&) const = default;
};

// Whom the user sells to, the buyer of a document.
struct Customer {
    std::string customer_number;
    std::string name;
    std::string street;
    std::string house_no;
    std::string postcode;
    std::string city;
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string email;
    std::string phone;
    std::string fax;
    std::string website;
    std::string contact_name;
    std::string contact_email;
    std::string contact_phone;
    std::string address_addition;
    std::string department;
    std::string datev_debtor_number;
    std::string global_id; // Leitweg-ID
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme; // in forms the bare EAS code; lists show it with its name
    std::string bank_account_holder;
    std::string bank_iban;
    std::string bank_bic;

    // No form shows these. There they stay as they are here, so that two forms are equal when they show the
    // same; saving one leaves them as they are stored.
    std::string zip; // as `postcode`; older versions know only this one,
    std::string country = "DE"; // and only this one of the country
    std::string id; // the row in the database; empty while he is not stored
    bool is_deleted = false; // in the archive
    FormerCustomer former;
    Json extra; // members that other programs added, if any; kept, never stored

    bool operator==(const Customer&) const = default;
};

// A text that forms show, and what it is called wherever it is kept. The list has the order of documents.
struct CustomerField {
    std::string Customer::*member;
    const char* word; // for people; without one it belongs to the "Weitere Angaben" of a team's merge
    const char* key; // in documents and in the database
    std::array<const char*, 2> older_keys{}; // read in documents when the first is empty
    const char* preset_key = key; // in kunden.json
};

inline constexpr CustomerField CUSTOMER_FIELDS[] = {
    {&Customer::customer_number, "Kundennummer", "customer_number", {"customer_id"}},
    {&Customer::name, "Name", "name"},
    {&Customer::street, "Straße", "street"},
    {&Customer::house_no, "Hausnr.", "house_no"},
    {&Customer::postcode, "PLZ", "postcode", {"postal_code", "zip"}, "zip"},
    {&Customer::city, "Ort", "city"},
    {&Customer::country_code, "Land", "country_code", {"country"}, "country"},
    {&Customer::vat_id, "USt-ID", "vat_id"},
    {&Customer::tax_no, "Steuernummer", "tax_no"},
    {&Customer::global_id, nullptr, "global_id"},
    {&Customer::global_id_scheme, nullptr, "global_id_scheme"},
    {&Customer::endpoint_id, nullptr, "endpoint_id"},
    {&Customer::endpoint_scheme, nullptr, "endpoint_scheme"},
    {&Customer::email, "E-Mail", "email"},
    {&Customer::phone, "Telefon", "phone"},
    {&Customer::contact_name, "Kontaktperson", "contact_name"},
    {&Customer::contact_email, "Kontakt E-Mail", "contact_email"},
    {&Customer::contact_phone, "Kontakt Telefon", "contact_phone"},
    {&Customer::datev_debtor_number, "DATEV Debitor", "datev_debtor_number", {"datevdebtornumber"}},
    {&Customer::fax, "Fax", "fax"},
    {&Customer::website, "Website", "website"},
    {&Customer::address_addition, "Adresszusatz", "address_addition"},
    {&Customer::department, "Abteilung", "department"},
    {&Customer::bank_account_holder, "Kontoinhaber", "bank_account_holder"},
    {&Customer::bank_iban, "IBAN", "bank_iban"},
    {&Customer::bank_bic, "BIC", "bank_bic"},
};

// Every text that the table holds, also those that no form shows.
std::span<const TextField<Customer>> customer_columns();

Customer customer_from_json(const Json& record);
Json to_json(const Customer& customer);

// What was typed since the customer was known, on him as he is kept now.
Customer changes_on(const Customer& kept, const Customer& known, const Customer& typed);

}
