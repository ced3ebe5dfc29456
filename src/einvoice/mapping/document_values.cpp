/*
 * Turns loosely written values of stored records into the strict forms of an e-invoice: codes, ISO
 * dates, numbers, VAT ids and card numbers. The functions share no state and can be called in any
 * order. A value that cannot be read as a date, number or unit gives an empty result, so callers
 * must be ready for missing values.
 */
#include "einvoice/mapping/document_values.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/countries.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

struct Word {
    std::string_view text;
    const char* code;
};

constexpr Word UNIT_WORDS[]
    = {{"stück", "C62"}, {"stk", "C62"}, {"stueck", "C62"}, {"pc", "C62"}, {"pcs", "C62"}, {"piece", "C62"},
        {"pieces", "C62"}, {"kg", "KGM"}, {"kilogram", "KGM"}, {"kilogramm", "KGM"}, {"g", "GRM"},
        {"gram", "GRM"}, {"gramm", "GRM"}, {"l", "LTR"}, {"liter", "LTR"}, {"m", "MTR"}, {"meter", "MTR"},
        {"h", "HUR"}, {"std", "HUR"}, {"hour", "HUR"}, {"hours", "HUR"}, {"stunde", "HUR"}};

}

std::string country_code(const std::string& text)
{
    return parties::country_code_of(text).value_or(to_upper(trimmed(text)));
}

Number first_number(const Json& record, std::initializer_list<std::string_view> paths)
{
    for (const auto path : paths)
        if (const auto number = sales::stored_number(get_path(record, path)))
            return number;
    return std::nullopt;
}

std::string to_iso_date(const std::string& text)
{
    if (const auto date = parse_date(text))
        return to_iso(*date);
    // The backreference asks for the same separator twice, so 31.01/2026 does not match.
    static const std::regex DAY_FIRST(R"((\d{1,2})([./-])(\d{1,2})\2(\d{2}|\d{4}))");
    std::smatch parts;
    if (!matches(text, parts, DAY_FIRST))
        return {};
    int year = std::stoi(parts[4]);
    // Two digits below 50 belong to the 2000s: 49 becomes 2049, 50 becomes 1950.
    if (parts[4].length() == 2)
        year += year < 50 ? 2000 : 1900;
    const Date date{std::chrono::year(year), std::chrono::month(std::stoi(parts[3])),
        std::chrono::day(std::stoi(parts[1]))};
    // ok() rejects days such as 31.02.2026 that fit the pattern.
    return date.ok() && year >= 1900 && year <= 2100 ? to_iso(date) : std::string();
}

std::string first_date(const Json& record, std::initializer_list<std::string_view> paths)
{
    // The first text that is not blank decides: if it is no date, the result is empty and later
    // paths are not tried.
    for (const auto path : paths)
        if (const auto text = trimmed_at(record, path); !text.empty())
            return to_iso_date(text);
    return {};
}

std::string complete_vat_id(std::string id, std::string_view country_code)
{
    id = compact(id);
    const auto is_letter = [](char letter) { return letter >= 'A' && letter <= 'Z'; };
    const bool has_country = id.size() > 1 && is_letter(id[0]) && is_letter(id[1]);
    if (id.empty() || has_country || country_code.empty() || id.size() >= 15)
        return id;
    // With GR, 123456789 becomes EL123456789.
    return (country_code == "GR" ? "EL" : std::string(country_code)) + id;
}

std::string masked_card_number(const std::string& number)
{
    std::string digits;
    std::ranges::copy_if(
        number, std::back_inserter(digits), [](char letter) { return letter >= '0' && letter <= '9'; });
    // With ten digits or fewer, six in front and four behind would show the whole number, so at
    // most the last four stay. Sixteen digits keep 6, then 6 stars, then 4.
    if (digits.size() <= 10)
        return digits.size() > 4 ? digits.substr(digits.size() - 4) : digits;
    return digits.substr(0, 6) + std::string(digits.size() - 10, '*') + digits.substr(digits.size() - 4);
}

std::string guess_unit_code(std::string_view unit)
{
    const auto* word = std::ranges::find(UNIT_WORDS, to_lower(trimmed(unit)), &Word::text);
    return word == std::end(UNIT_WORDS) ? std::string() : word->code;
}

}
