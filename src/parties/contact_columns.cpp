#include "parties/contact_columns.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

namespace {

struct Column {
    std::string_view target;
    std::string_view headers; // normalised, separated by blanks
};

constexpr Column CUSTOMER_COLUMNS[] = {
    {"customer_number", "customer_number customer_id kundennummer kunden_nr kundennr kd_nr kdnr"},
    {"name", "name firma firmenname"},
    {"street", "street strasse strase"},
    {"house_no", "house_no nr hausnr haus_nr hausnummer"},
    {"zip", "zip plz postcode postleitzahl"},
    {"city", "city stadt ort"},
    {"country", "country land"},
    {"country_code", "country_code"},
    {"vat_id", "vat_id ust_id ustid"},
    {"tax_no", "steuernr steuernummer tax_no"},
    {"email", "email e_mail"},
    {"phone", "telefon phone"},
    {"fax", "fax"},
    {"website", "website"},
    {"contact_name", "contact_name ansprechpartner kontaktperson"},
    {"contact_email", "contact_email"},
    {"contact_phone", "contact_phone"},
    {"address_addition", "address_addition"},
    {"department", "department"},
    {"datev_debtor_number", "datev_debtor_number datev_debtor_account_no"},
    {"global_id", "global_id"},
    {"global_id_scheme", "global_id_scheme"},
    {"endpoint_id", "endpoint_id"},
    {"endpoint_scheme", "endpoint_scheme"},
    {"bank_account_holder", "bank_account_holder"},
    {"bank_iban", "bank_iban"},
    {"bank_bic", "bank_bic"},
};

constexpr Column VENDOR_COLUMNS[] = {
    {"vendor_number", "vendor_number lieferantennummer lieferanten_nr lieferantennr kreditorennummer"},
    {"vendor_id", "vendor_id"}, // the database gives its own
    {"name", "name firma firmenname"},
    {"street", "street strasse"},
    {"house_no", "house_no nr hausnr haus_nr hausnummer"},
    {"postcode", "postcode postleitzahl plz"},
    {"city", "city stadt ort"},
    {"country", "country land"},
    {"country_code", "country_code"},
    {"vat_id", "vat_id ust_id"},
    {"tax_no", "tax_no"},
    {"contact_name", "contact_name ansprechpartner kontaktperson"},
    {"contact_email", "email e_mail contact_email"},
    {"contact_phone", "phone telefon contact_phone"},
    {"global_id", "global_id"},
    {"global_id_scheme", "global_id_scheme"},
    {"endpoint_id", "endpoint_id"},
    {"endpoint_scheme", "endpoint_scheme"},
    {"iban", "iban"},
    {"bic", "bic"},
    {"bank_name", "bank_name"},
    {"payment_terms_supplier", "payment_terms payment_terms_supplier"},
    {"discount_terms_supplier", "discount_terms_supplier"},
    {"datev_creditor_account_no", "creditor_number datev_creditor_account_no"},
    {"datev_creditor_number", "datev_creditor_number"},
};

const Targets CUSTOMER_REQUIRED_COLUMNS
    = {"customer_number", "name", "street", "zip", "city", "country", "vat_id", "tax_no", "email", "phone"};
const Targets VENDOR_REQUIRED_COLUMNS_REDUCED = {"vendor_number", "name", "street", "postcode", "city",
    "country", "contact_email", "contact_phone", "datev_creditor_account_no"};
const Targets VENDOR_REQUIRED_COLUMNS_FULL
    = {"vendor_number", "name", "street", "postcode", "city", "country", "contact_email", "contact_phone",
        "datev_creditor_account_no", "iban", "bic", "vat_id", "payment_terms_supplier"};

const Targets& reduced_columns(ContactType type)
{
    return type == ContactType::customer ? CUSTOMER_REQUIRED_COLUMNS : VENDOR_REQUIRED_COLUMNS_REDUCED;
}

}

std::string normalize_header(std::string_view header)
{
    constexpr std::string_view GAPS = "-/. _";
    std::string result;
    for (const char letter : write_out_umlauts(to_lower(collapse_blanks(header)))) {
        if (is_digit(letter) || is_ascii_letter(letter))
            result += letter;
        else if (GAPS.find(letter) != GAPS.npos && !result.empty() && result.back() != '_')
            result += '_';
    }
    if (result.ends_with('_'))
        result.pop_back();
    return result;
}

std::string_view target_of_header(ContactType type, std::string_view header)
{
    const auto wanted = normalize_header(header);
    const auto columns = type == ContactType::customer ? std::span<const Column>(CUSTOMER_COLUMNS)
                                                       : std::span<const Column>(VENDOR_COLUMNS);
    for (const auto& column : columns)
        for (const auto& known : split(column.headers, " "))
            if (known == wanted)
                return column.target;
    return {};
}

ListStructure detect_structure(ContactType type, const Targets& mapped)
{
    return std::ranges::includes(reduced_columns(type), mapped) ? ListStructure::reduced
                                                                : ListStructure::full;
}

std::vector<std::string> missing_required_columns(
    ContactType type, ListStructure structure, const Targets& mapped)
{
    const auto& required = type == ContactType::vendor && structure == ListStructure::full
        ? VENDOR_REQUIRED_COLUMNS_FULL
        : reduced_columns(type);
    std::vector<std::string> missing;
    for (const auto target : required)
        if (!mapped.contains(target))
            missing.emplace_back(target);
    return missing;
}

}
