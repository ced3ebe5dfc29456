/*
 * Turns the headers of a contact list into the names of the record fields that they fill. A header
 * is first brought into one spelling and looked up in the table of its kind of contact;
 * map_headers then settles the columns whose field depends on their neighbours. The set of mapped
 * fields decides whether a list counts as reduced or full and which usual columns it lacks.
 * join_names changes the list itself, so it has to run before its headers are mapped.
 */
#include "parties/contact_columns.h"

#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

namespace {

struct Column {
    std::string_view target;
    // Compared word by word with the result of normalize_header, so an entry with a capital, an
    // umlaut or a hyphen would match no header.
    std::string_view headers; // normalised, separated by blanks
    // Shown to the user when the column is missing. A field in one of the required sets below
    // needs one, or the message would have an empty entry.
    const char* label = ""; // of those that a list is expected to have
};

// What these fill depends on the other columns.
constexpr std::string_view FIRM = "firm";
constexpr std::string_view PLAIN_NUMBER = "nr";
constexpr std::string_view ADDRESS = "address"; // the street, unless another column has it
constexpr std::string_view CUSTOMER_ID = "customer_id"; // lists of ours name by it who has no number

// Lists of customers and of vendors call these alike.
constexpr std::string_view COUNTRY_CODE = "country_code laendercode laenderkuerzel laenderkennzeichen";
constexpr std::string_view VAT_ID
    = "vat_id ust_id ustid ust_idnr ust_id_nr ustidnr umsatzsteuer_id uid_nummer";
constexpr std::string_view TAX_NO = "tax_no steuernr steuernummer steuer_nr st_nr";
constexpr std::string_view GLOBAL_ID = "global_id leitweg_id";
constexpr std::string_view CONTACT_NAME = "contact_name ansprechpartner kontaktperson";

// Every other field of a customer is known by its key.
constexpr Column CUSTOMER_COLUMNS[] = {
    {"customer_number", "customer_number kundennummer kunden_nr kundennr kd_nr kdnr", "Kundennummer"},
    {CUSTOMER_ID, "customer_id kunden_id"},
    {"name", "name nachname vorname_nachname vorname_name kundenname", "Name"},
    {FIRM, "firma firmenname"},
    {"street", "street strasse strase str", "Straße"},
    {ADDRESS, "anschrift adresse address"},
    {"house_no", "house_no hausnr haus_nr hausnummer"},
    {PLAIN_NUMBER, "nr"},
    {"zip", "zip plz postcode postleitzahl", "PLZ"},
    {"city", "city stadt ort", "Ort"},
    {"country", "country land", "Land"},
    {"country_code", COUNTRY_CODE},
    {"vat_id", VAT_ID, "USt-IdNr."},
    {"tax_no", TAX_NO, "Steuernummer"},
    {"email", "email e_mail mail e_mail_adresse emailadresse", "E-Mail"},
    {"phone", "telefon phone tel telefonnummer telefon_nr telefonnr", "Telefon"},
    {"fax", "fax telefax faxnummer"},
    {"website", "website webseite homepage internet"},
    {"contact_name", CONTACT_NAME},
    {"contact_email", "contact_email kontakt_e_mail"},
    {"contact_phone", "contact_phone kontakt_telefon"},
    {"address_addition", "address_addition adresszusatz adress_zusatz anschriftenzusatz"},
    {"department", "department abteilung"},
    {"datev_debtor_number",
        "datev_debtor_number datev_debtor_account_no debtor_number datev_debitor datev_konto debitor "
        "debitorennummer debitorenkonto"},
    {"global_id", GLOBAL_ID},
    {"bank_account_holder", "bank_account_holder kontoinhaber"},
    {"bank_iban", "bank_iban iban"},
    {"bank_bic", "bank_bic bic"},
};

// Unlike in the table of customers, a plain "E-Mail" or "Telefon" fills the field of the contact
// person, and the postcode has a field of its own name instead of `zip`.
constexpr Column VENDOR_COLUMNS[] = {
    {"vendor_number", "vendor_number lieferantennummer lieferanten_nr lieferantennr kreditorennummer",
        "Lieferantennummer"},
    {"vendor_id", "vendor_id"}, // the database gives its own
    {"name", "name nachname vorname_nachname vorname_name lieferantenname", "Name"},
    {FIRM, "firma firmenname"},
    {"street", "street strasse strase str", "Straße"},
    {ADDRESS, "anschrift adresse address"},
    {"house_no", "house_no hausnr haus_nr hausnummer"},
    {PLAIN_NUMBER, "nr"},
    {"postcode", "postcode postleitzahl plz", "PLZ"},
    {"city", "city stadt ort", "Ort"},
    {"country", "country land", "Land"},
    {"country_code", COUNTRY_CODE},
    {"vat_id", VAT_ID, "USt-IdNr."},
    {"tax_no", TAX_NO},
    {"contact_name", CONTACT_NAME},
    {"contact_email", "email e_mail contact_email mail e_mail_adresse emailadresse", "E-Mail"},
    {"contact_phone", "phone telefon contact_phone tel telefonnummer telefon_nr telefonnr", "Telefon"},
    {"global_id", GLOBAL_ID},
    {"global_id_scheme", "global_id_scheme"},
    {"endpoint_id", "endpoint_id"},
    {"endpoint_scheme", "endpoint_scheme"},
    {"iban", "iban", "IBAN"},
    {"bic", "bic", "BIC"},
    {"bank_name", "bank_name bankname bank kreditinstitut"},
    {"payment_terms_supplier", "payment_terms payment_terms_supplier zahlungsbedingungen zahlungsbedingung",
        "Zahlungsbedingungen"},
    {"discount_terms_supplier", "discount_terms_supplier skontobedingungen"},
    {"datev_creditor_account_no",
        "creditor_number datev_creditor_account_no datev_konto datev_kreditor_konto kreditorenkonto",
        "DATEV-Konto"},
    {"datev_creditor_number", "datev_creditor_number datev_kreditor_nr"},
};

const Targets CUSTOMER_REQUIRED_COLUMNS
    = {"customer_number", "name", "street", "zip", "city", "country", "vat_id", "tax_no", "email", "phone"};
const Targets VENDOR_REQUIRED_COLUMNS_REDUCED = {"vendor_number", "name", "street", "postcode", "city",
    "country", "contact_email", "contact_phone", "datev_creditor_account_no"};
// Has all of the reduced columns and four more: iban, bic, vat_id and payment_terms_supplier.
const Targets VENDOR_REQUIRED_COLUMNS_FULL
    = {"vendor_number", "name", "street", "postcode", "city", "country", "contact_email", "contact_phone",
        "datev_creditor_account_no", "iban", "bic", "vat_id", "payment_terms_supplier"};

std::span<const Column> columns_of(ContactType type)
{
    return type == ContactType::customer ? std::span<const Column>(CUSTOMER_COLUMNS)
                                         : std::span<const Column>(VENDOR_COLUMNS);
}

std::string_view target_of_header(ContactType type, std::string_view header)
{
    // "Straße/Nr." becomes `strasse_nr` and matches as `strasse` plus one `_nr`; "Straße und
    // Hausnummer" matches with two endings. Such a column then counts as the street.
    static const std::regex STREET_AND_NUMBER("(strasse|str)(_(und|u|haus|nr|hausnr|hausnummer))+");
    auto wanted = normalize_header(header);
    if (matches(wanted, STREET_AND_NUMBER))
        wanted = "strasse";
    for (const auto& column : columns_of(type))
        for (const auto& known : split(column.headers, " "))
            if (known == wanted)
                return column.target;
    // Customers have this second chance after the table; a vendor field without an entry in the
    // table stays unknown.
    if (type == ContactType::customer)
        for (const auto& field : CUSTOMER_FIELDS) // as our own lists have them
            if (field.key == wanted)
                return field.key;
    // Empty stands for an unknown header; callers test for that.
    return {};
}

const Targets& reduced_columns(ContactType type)
{
    return type == ContactType::customer ? CUSTOMER_REQUIRED_COLUMNS : VENDOR_REQUIRED_COLUMNS_REDUCED;
}

}

std::string normalize_header(std::string_view header)
{
    // The underscore is among them so that a header which is normalised already stays as it is.
    constexpr std::string_view GAPS = "-/. _";
    std::string result;
    for (const char letter : write_out_umlauts(to_lower(collapse_blanks(header)))) {
        // "USt-IdNr." gives `ust`, a gap for the hyphen, `idnr` and a gap for the dot, which is
        // taken off at the end: `ust_idnr`. Gaps in a row become one, and a leading gap is
        // dropped. Other signs vanish without a gap.
        if (is_digit(letter) || is_ascii_letter(letter))
            result += letter;
        else if (GAPS.find(letter) != GAPS.npos && !result.empty() && result.back() != '_')
            result += '_';
    }
    if (result.ends_with('_'))
        result.pop_back();
    return result;
}

void join_names(ContactList& list)
{
    const auto find = [&](std::string_view name) {
        return std::ranges::find(
            list.columns, name, [](const auto& column) { return normalize_header(column.header); });
    };
    const auto none = list.columns.end();
    const auto first = find("vorname");
    const auto surname = find("nachname");
    const auto name = find("name"); // the surname, too, unless that has a column of its own
    // Goes on only with a first name and exactly one of "Nachname" and "Name". With both of them,
    // "Name" is a column in its own right, and nothing is joined.
    if (first == none || (surname == none) == (name == none))
        return;
    const auto last = surname == none ? name : surname;
    for (auto& row : list.rows) {
        const auto& first_name = ContactList::cell(row, *first);
        auto whole = ContactList::cell(row, *last);
        // The blanks around both make it a search for whole words: "Anna" is found in "Anna
        // Schmidt", but not in "Annabel Schmidt". Trimming covers rows that lack one of the two
        // names.
        if ((" " + whole + " ").find(" " + first_name + " ") == whole.npos) // "Name" may have both
            whole = trimmed(first_name + " " + whole);
        // A row may have fewer cells than the list has columns. `first_name` may refer into the
        // row, so it must not be used after this.
        row.resize(std::max(row.size(), last->index + 1));
        row[last->index] = std::move(whole);
    }
    // "Vorname Nachname" and "Vorname Name" are both known as headers of the name. The header is
    // read before the erasure, which invalidates the iterators. The cells of the rows stay where
    // they are, as each column carries its own index.
    last->header = first->header + " " + last->header;
    list.columns.erase(first);
}

bool is_known_header(ContactType type, std::string_view header)
{
    return !target_of_header(type, header).empty();
}

HeaderMapping map_headers(ContactType type, const std::vector<std::string>& headers)
{
    // Runs parallel to `headers`: the same index means the same column. The loop below relies on
    // that when it looks at the column before.
    std::vector<std::string_view> targets;
    for (const auto& header : headers)
        targets.push_back(target_of_header(type, header));
    const auto find = [&](std::string_view target) {
        const auto found = std::ranges::find(targets, target);
        return found == targets.end() ? "" : headers[size_t(found - targets.begin())];
    };

    // Must come before the loop, so that "Nr." behind "Anschrift" is seen as standing behind a
    // street. Beside a real street column the address becomes an unknown one.
    std::ranges::replace(targets, ADDRESS, find("street").empty() ? "street" : "");
    HeaderMapping mapping;
    // With "Firma" and "Name", the firm fills `name`, and the person fills `contact_name`.
    if (!find(FIRM).empty())
        mapping.person = find("name");
    Targets mapped;
    for (size_t i = 0; i < headers.size(); ++i) {
        auto target = targets[i];
        if (target == CUSTOMER_ID) {
            // The id stands in for the number only where no column has the number. Otherwise it is
            // passed over without being reported as unknown.
            if (!find("customer_number").empty())
                continue;
            target = "customer_number";
        } else if (target == FIRM) {
            target = "name";
        } else if (target == "name" && !mapping.person.empty()) {
            target = "contact_name";
            // A column such as "Ansprechpartner" goes first. The person's column is then mapped to
            // nothing, but `person` still names it for rows without a firm.
            if (!find(target).empty())
                continue;
        } else if (target == PLAIN_NUMBER) {
            // "Straße; Nr." gives a house number; "PLZ; Nr." or a list that also has "Hausnummer"
            // leaves "Nr." unknown.
            const bool is_behind_street = i > 0 && targets[i - 1] == "street";
            target = is_behind_street && find("house_no").empty() ? "house_no" : "";
            if (!target.empty())
                mapping.plain_number = true;
        }
        // A second column for the same field, such as "Mail" after "E-Mail", lands neither in the
        // mapping nor among the unknown.
        if (target.empty())
            mapping.unknown.push_back(headers[i]);
        else if (mapped.insert(target).second)
            mapping.columns.push_back({std::string(target), headers[i]});
    }
    return mapping;
}

ListStructure detect_structure(ContactType type, const Targets& mapped)
{
    // Reduced means that nothing beyond the reduced columns is mapped, even if some of them are
    // missing. One more, such as the IBAN of a vendor, makes it full. Both sets are sorted, as
    // std::includes demands.
    return std::ranges::includes(reduced_columns(type), mapped) ? ListStructure::reduced
                                                                : ListStructure::full;
}

MissingColumns find_missing_columns(ContactType type, ListStructure structure, const Targets& mapped)
{
    // Customers have one set for either structure.
    const auto& expected = type == ContactType::vendor && structure == ListStructure::full
        ? VENDOR_REQUIRED_COLUMNS_FULL
        : reduced_columns(type);
    MissingColumns missing;
    // Goes through the table rather than the set, because the labels are there; the message lists
    // them in the order of the table.
    for (const auto& column : columns_of(type)) {
        if (!expected.contains(column.target) || mapped.contains(column.target))
            continue;
        const bool is_needed = column.target == "name" || column.target == "customer_number"
            || column.target == "vendor_number";
        (is_needed ? missing.needed : missing.usual).emplace_back(column.label);
    }
    return missing;
}

}
