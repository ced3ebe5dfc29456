/*
 * Turns typed form text into a German message, stopping at the first test that fails, so the user
 * reads one problem at a time. Tests run from coarse to fine: emptiness, then shape or parsing,
 * then range or code list, and the later ones rely on the earlier ones having passed. Numbers
 * share one helper that takes bounds and a limit of decimals, while coded values are looked up in
 * the code lists. The functions share no changing state and may be called in any order.
 */
#include "einvoice/checks/field_checks.h"

#include "einvoice/model/accepted_codes.h"
#include "einvoice/model/code_lists.h"
#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

// Both years are still accepted: 1900 and 2099 pass, 1899 and 2100 do not.
constexpr int FIRST_YEAR = 1900;
constexpr int LAST_YEAR = 2099;

// A limit in two forms: `value` is compared, `text` goes into the message, so its wording does not
// depend on how a double is formatted. Change both together.
struct Bound {
    double value;
    const char* text;
};

// As written, zeros too: 2 for "12.50". An exponent moves the point: 1 for "1.25E+1".
long long decimals_of(const std::string& number)
{
    // Lower case first, so that "E" and "e" both split the mantissa from the exponent.
    const auto parts = split(to_lower(number), "e");
    const auto point = parts[0].find('.');
    const auto written = point == std::string::npos ? 0 : parts[0].size() - point - 1;
    const auto moved = parts.size() > 1 ? parse_integer(parts[1]).value_or(0) : 0;
    // A positive exponent takes decimals away and a negative one adds them: "1e-7" gives 0 + 7 =
    // 7, while "5e3" would give -3 and is held at 0.
    return std::max(0LL, static_cast<long long>(written) - moved);
}

// Both bounds are inclusive, and no `most` means no upper limit. Decimals are counted on the text
// because a double no longer knows how many were written. They are tested before the range, so a
// quantity of "0.0000001" is refused for its 7 decimals and not for being too small.
std::string validate_decimal(
    std::string_view value, const Bound& least, const std::optional<Bound>& most, int max_decimals)
{
    const auto text = trimmed(value);
    if (text.empty())
        return "Wert darf nicht leer sein";
    const auto number = parse_number(text);
    if (!number)
        return fmt::format("Ungültige Zahl: {}", value);
    if (const auto decimals = decimals_of(text); decimals > max_decimals)
        return fmt::format("Zu viele Nachkommastellen: {} (max: {})", decimals, max_decimals);
    if (*number < least.value)
        return fmt::format("Wert zu klein: {} (min: {})", text, least.text);
    if (most && *number > most->value)
        return fmt::format("Wert zu groß: {} (max: {})", text, most->text);
    return {};
}

// "A, B, C"
std::string first_codes(CodeList list, size_t count)
{
    // Codes come in the order of the list; a list shorter than `count` is given whole.
    std::vector<std::string> codes;
    for (const auto& code : get_codelist(list))
        if (codes.size() < count)
            codes.push_back(code.code);
    return join(codes, ", ");
}

// Compares with 'A' to 'Z' directly, so neither the locale nor an umlaut can let another letter
// through. The size is in bytes, and an empty value fails for any `count` above 0.
bool has_capitals(std::string_view value, size_t count)
{
    return value.size() == count
        && std::ranges::all_of(value, [](char letter) { return letter >= 'A' && letter <= 'Z'; });
}

// The value is passed to the lookup as typed, without trimming. A refusal names the first five
// codes as a hint, not the whole list.
std::string validate_enum(std::string_view value, CodeList list, std::string_view field_name)
{
    if (value.empty())
        return fmt::format("{} darf nicht leer sein", field_name);
    if (is_listed(list, value))
        return {};
    return fmt::format("{}: Ungültiger Wert '{}' (erlaubt: {}...)", field_name, value, first_codes(list, 5));
}

}

std::string validate_date(std::string_view value)
{
    if (trimmed(value).empty())
        return "Datum darf nicht leer sein";
    // The parser gets the value as typed; trimming above serves only to tell a blank field from a
    // malformed date.
    const auto date = parse_iso8601(value);
    if (!date)
        return fmt::format("Ungültiges Datumsformat: {} (erwartet: YYYY-MM-DD)", value);
    if (static_cast<int>(date->year()) > LAST_YEAR)
        return "Jahr liegt zu weit in der Zukunft";
    return static_cast<int>(date->year()) < FIRST_YEAR ? "Jahr liegt zu weit in der Vergangenheit" : "";
}

std::string validate_email(std::string_view value)
{
    // As the official rules want it, umlauts among the letters.
    static const std::regex FORM(R"([^@\s]+@([^@.\s]+\.)+[^@.\s]+)");
    if (trimmed(value).empty())
        return "E-Mail darf nicht leer sein";
    return matches(std::string(value), FORM) ? "" : fmt::format("Ungültige E-Mail-Adresse: {}", value);
}

// Length and form are judged on the compacted text, so the number of characters in a message can
// differ from what was typed. The length comes first because its message is the more exact one;
// the form allows the same range, 2 + 13 = 15 to 2 + 32 = 34.
std::string validate_iban(std::string_view value)
{
    static const std::regex FORM("[A-Z]{2}[A-Z0-9]{13,32}");
    const auto iban = compact(value);
    if (iban.empty())
        return "IBAN darf nicht leer sein";
    if (iban.size() < 15 || iban.size() > 34)
        return fmt::format("IBAN-Länge ungültig: {} Zeichen (erwartet: 15-34)", iban.size());
    if (!matches(iban, FORM))
        return "IBAN-Format ungültig (erwartet: AA + Ziffern/Zeichen)";
    // A German IBAN has one fixed length, so one of 20 characters passes the general range above
    // and is stopped here.
    if (iban.starts_with("DE") && iban.size() != 22)
        return fmt::format("Deutsche IBAN muss 22 Zeichen haben (aktuell: {})", iban.size());
    return {};
}

// `country_code` picks the rule, not the prefix of the ID: with "DE" an ID that starts with "FR"
// is refused. Any other country code, an empty one too, gets the general form of 4 to 15
// characters.
std::string validate_vat_id(std::string_view value, std::string_view country_code)
{
    static const std::regex GERMAN("DE[0-9]{9}");
    static const std::regex OTHER("[A-Z]{2}[A-Z0-9]{2,13}");
    const auto id = compact(value);
    if (id.empty())
        return "USt-ID darf nicht leer sein";
    if (country_code == "DE")
        return matches(id, GERMAN)
            ? ""
            : fmt::format("Ungültige deutsche USt-ID: {} (erwartet: DE + 9 Ziffern)", value);
    return matches(id, OTHER) ? "" : fmt::format("Ungültiges USt-ID-Format: {}", value);
}

// Empty passes, so a caller that needs the ID must test for its presence separately.
std::string validate_leitweg_id(std::string_view value)
{
    const auto id = compact(value);
    return id.empty() || looks_like_leitweg_id(id)
        ? ""
        : fmt::format("Ungültige Leitweg-ID: {} (erwartet: 999-12345-67)", value);
}

std::string validate_not_empty(std::string_view value, std::string_view field_name)
{
    return trimmed(value).empty() ? fmt::format("{} darf nicht leer sein", field_name) : "";
}

std::string validate_quantity(std::string_view value)
{
    // The smallest step that six decimals can express, so zero and negative quantities are
    // refused: "0" is below it, "0.000001" just passes.
    constexpr Bound LEAST{0.000001, "1e-06"};
    return validate_decimal(value, LEAST, std::nullopt, 6);
}

std::string validate_amount(std::string_view value)
{
    // Zero is allowed, a negative amount is not, and there is no upper limit.
    return validate_decimal(value, {0, "0.0"}, std::nullopt, 4);
}

std::string validate_percent(std::string_view value)
{
    return validate_decimal(value, {0, "0.0"}, Bound{100, "100.0"}, 4);
}

std::string validate_invoice_type_code(std::string_view value)
{
    return validate_enum(value, CodeList::invoice_types, "Rechnungsart");
}

std::string validate_vat_category(std::string_view value)
{
    return validate_enum(value, CodeList::vat_categories, "Steuerkategorie");
}

std::string validate_currency(std::string_view value)
{
    // The shape is tested first, so "eur" is told about capitals and not given a list of codes. It
    // also catches an empty value.
    if (!has_capitals(value, 3))
        return fmt::format("Ungültiger Währungscode: {} (erwartet: 3 Großbuchstaben, z.B. EUR)", value);
    return is_listed(CodeList::currencies, value)
        ? ""
        : fmt::format(
            "Ungültiger Währungscode: {} (erlaubt: {}...)", value, first_codes(CodeList::currencies, 10));
}

std::string validate_unit_code(std::string_view value)
{
    static const std::regex FORM("[A-Z0-9]{2,3}");
    if (!matches(std::string(value), FORM))
        return fmt::format("Ungültiger Einheitencode: {} (erwartet: 2-3 Zeichen, z.B. C62)", value);
    return is_accepted_unit(value) ? "" : fmt::format("Ungültiger Einheitencode: {}", value);
}

std::string validate_country_code(std::string_view value)
{
    if (!has_capitals(value, 2))
        return fmt::format("Ungültiger Ländercode: {} (erwartet: 2 Großbuchstaben, z.B. DE)", value);
    return is_listed(CodeList::countries, value) ? "" : fmt::format("Ungültiger Ländercode: {}", value);
}

std::string validate_endpoint_scheme_id(std::string_view value)
{
    if (trimmed(value).empty())
        return "Endpoint SchemeID ist Pflichtfeld";
    return is_listed(CodeList::address_schemes, value)
        ? ""
        : "Endpoint SchemeID muss ein Code der EAS-Liste sein (z.B. EM oder 0204)";
}

std::string validate_endpoint_id(std::string_view value)
{
    return trimmed(value).empty() ? "EndpointID ist Pflichtfeld" : "";
}

// The same day for both ends is fine, as only a later start is refused. A date counts as missing
// only when it is empty; blanks go to the parser.
std::string validate_date_range(std::string_view start_date, std::string_view end_date)
{
    if (start_date.empty() || end_date.empty())
        return {};
    const auto start = parse_iso8601(start_date);
    const auto end = parse_iso8601(end_date);
    if (!start || !end)
        return "Ungültige Datumsangaben";
    return *start > *end ? fmt::format("Startdatum ({}) muss vor Enddatum ({}) liegen", start_date, end_date)
                         : "";
}

std::string validate_due_date_after_issue(std::string_view issue_date, std::string_view due_date)
{
    if (issue_date.empty() || due_date.empty())
        return {};
    const auto issue = parse_iso8601(issue_date);
    const auto due = parse_iso8601(due_date);
    if (!issue || !due)
        return "Ungültige Datumsangaben";
    // Payment due on the day of issue is accepted, only an earlier day is refused.
    return *due < *issue
        ? fmt::format("Fälligkeitsdatum ({}) darf nicht vor Rechnungsdatum ({}) liegen", due_date, issue_date)
        : "";
}

}
