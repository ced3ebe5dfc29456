/*
 * Writes dates, periods, amounts, percentages and countries in the language of a letter. It builds
 * on the plain formatters and adds what print needs: no-break spaces inside a value and a true
 * minus sign. Input that is no date is passed on unchanged, whereas decimal_at throws for text
 * that is no number and names the field in German.
 */
#include "pdf/letter/letter_language.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/letter/formats.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/stored_number.h"
#include "sales/form/form_rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <unicode/locid.h>

namespace orvedo::pdf {

namespace {

constexpr std::pair<std::string_view, std::string_view> FIELD_NAMES[] = {
    {"subtotal_net", "Summe der Positionen"},
    {"tax_exclusive", "Summe netto"},
    {"tax_total", "Umsatzsteuer"},
    {"total_gross", "Gesamtbetrag"},
    {"payable", "Zahlbetrag"},
    {"amount_due", "Zahlbetrag"},
    {"quantity", "Menge"},
    {"unit_price", "Einzelpreis"},
    {"price", "Einzelpreis"},
    {"tax_rate", "Steuersatz"},
    {"net_amount", "Betrag"},
    {"amount_net", "Nettobetrag"},
    {"amount_tax", "Steuerbetrag"},
    {"amount_gross", "Bruttobetrag"},
    {"amount", "Betrag"},
    {"percent", "Prozentsatz"},
};

std::string_view field_name(std::string_view path)
{
    // For a path without a point, rfind() yields npos, and adding 1 wraps to 0, so the whole path
    // is the key. "amounts.total_gross" is looked up as "total_gross".
    const auto key = path.substr(path.rfind('.') + 1);
    for (const auto& [name, german] : FIELD_NAMES)
        if (name == key)
            return german;
    return path;
}

constexpr std::string_view NO_BREAK_SPACE = "\u00a0";
constexpr std::string_view MINUS = "\u2212";

// Must run after with_separators, which recognises only the ASCII minus as a sign.
std::string with_minus(std::string digits)
{
    return digits.starts_with('-') ? std::string(MINUS) + digits.substr(1) : digits;
}

// "12.500" as "12.5", but never fewer decimals than asked for.
std::string without_trailing_zeros(std::string digits, int least_decimals)
{
    const auto point = digits.find('.');
    if (point == std::string::npos)
        return digits;
    // "12.500000" becomes "12.5" with no least decimals and "12.50" with two. "12.000000" shrinks
    // to "12.", which then loses its point as well. Whole numbers returned above keep their zeros,
    // so 100 stays 100.
    while (digits.size() - point - 1 > static_cast<size_t>(least_decimals) && digits.back() == '0')
        digits.pop_back();
    if (digits.back() == '.')
        digits.pop_back();
    return digits;
}

}

std::string written_language(const Json& document)
{
    return text_or(
        first_text(document, {"settings.pdf_lang", "doc.language", "settings.default_lang"}), "de");
}

std::string LetterLanguage::date(const std::string& text) const
{
    const auto typed = sales::typed_date(text);
    const auto date = typed ? typed : parse_date(text.substr(0, 10)); // a time may follow
    return date ? replace_all(format_date(to_iso(*date), code()), " ", NO_BREAK_SPACE) : text;
}

std::string LetterLanguage::period(const std::string& from, const std::string& to) const
{
    // With one end missing, or both the same, a single date is enough.
    if (from.empty() || to.empty() || from == to)
        return date(from.empty() ? to : from);
    if (code() == "de")
        return date(from) + "–" + date(to);
    const auto first = date(from);
    const auto last = date(to);
    // The year is what follows the last no-break space, with that space. If both dates share it,
    // the first drops it: "5 March – 7 April 2024". ISO dates have no such space; the year is then
    // empty and the first date stays whole.
    const auto year = last.substr(std::min(last.rfind(NO_BREAK_SPACE), last.size()));
    return fmt::format(
        "{} – {}", first.ends_with(year) ? first.substr(0, first.size() - year.size()) : first, last);
}

std::string LetterLanguage::with_dates(const std::string& text) const
{
    constexpr size_t LENGTH = 10;
    // Letters, digits and hyphens next to a date make it part of a longer token, such as a
    // document number "A-2024-03-05", which must stay as it is. The cast is needed because isalnum
    // is undefined for negative char values, which bytes of UTF-8 text can be.
    const auto belongs_to_word = [&](size_t at) {
        return at < text.size() && (std::isalnum(static_cast<unsigned char>(text[at])) || text[at] == '-');
    };
    std::string result;
    for (size_t i = 0; i < text.size();) {
        const auto candidate = text.substr(i, LENGTH);
        const bool stands_alone = (i == 0 || !belongs_to_word(i - 1)) && !belongs_to_word(i + LENGTH);
        // The cheap tests come first, so parse_date runs only on ten characters with a hyphen in
        // the fifth place.
        if (stands_alone && candidate.size() == LENGTH && candidate[4] == '-' && parse_date(candidate)) {
            result += date(candidate);
            i += LENGTH;
        } else {
            result += text[i++];
        }
    }
    return result;
}

std::string LetterLanguage::amount(const Decimal& amount) const
{
    return with_minus(with_separators(amount.to_fixed(2), code()));
}

std::string LetterLanguage::money(const Decimal& amount, std::string_view currency) const
{
    const auto symbol = currency_symbol(currency);
    const auto digits = this->amount(amount);
    if (code() == "de")
        return fmt::format("{}{}{}", digits, NO_BREAK_SPACE, symbol);
    // A currency without a symbol is written as its code and needs a space: "CHF 12.00" beside
    // "€12.00".
    return fmt::format("{}{}{}", symbol, symbol == currency ? NO_BREAK_SPACE : "", digits);
}

std::string LetterLanguage::number(const Decimal& number, int least_decimals) const
{
    // At most six decimals are printed; zeros beyond `least_decimals` are dropped before grouping.
    const auto digits = without_trailing_zeros(number.to_fixed(6), least_decimals);
    return with_minus(with_separators(digits, code()));
}

std::string LetterLanguage::percent(const Decimal& rate) const
{
    return fmt::format("{}{}%", number(rate), code() == "de" ? NO_BREAK_SPACE : "");
}

std::string LetterLanguage::country(const std::string& country_code) const
{
    icu::UnicodeString name;
    // The locale is built without a language because only its country is read; the second locale
    // sets the language of the name.
    icu::Locale("", country_code.c_str()).getDisplayCountry(icu::Locale(code().c_str()), name);
    std::string text;
    return name.toUTF8String(text);
}

Decimal decimal_at(const Json& record, std::string_view path)
{
    const auto& value = get_path(record, path);
    const auto number = sales::stored_number(value);
    // Only text that says something and is no number is an error. A missing or unset value reads
    // as zero, so callers cannot tell it from a stored 0.
    if (!number && value.is_string() && !is_unset(value))
        throw sales::MalformedSnapshot(
            fmt::format("{}: „{}“ ist keine Zahl.", field_name(path), as_text(value)));
    return number.value_or(Decimal());
}

}
