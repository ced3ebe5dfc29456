/*
 * Formats JSON values as the dates and numbers of a letter. The public formatters share one path:
 * the value is parsed, then written by language, and what cannot be parsed comes back as its own
 * text instead of raising an error. German and English have their own forms. Another language gets
 * ISO dates and plain amounts with the currency code.
 */
#include "pdf/letter/formats.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

constexpr std::string_view MONTHS[] = {"January", "February", "March", "April", "May", "June", "July",
    "August", "September", "October", "November", "December"};

constexpr std::pair<std::string_view, std::string_view> SYMBOLS[]
    = {{"EUR", "€"}, {"USD", "$"}, {"GBP", "£"}, {"CHF", "CHF"}};

struct DateTime {
    Date date;
    int hour = 0;
    int minute = 0;
};

std::optional<Date> parse_iso_date(std::string_view text)
{
    // The length is tested first, so that reading the fifth character stays within the text.
    return text.size() == 10 && text[4] == '-' ? parse_date(text) : std::nullopt;
}

// 2024-03-05, 2024-03-05T14:07 and longer forms with seconds and zone.
std::optional<DateTime> parse_iso_time(std::string_view text)
{
    const auto date = parse_iso_date(text.substr(0, 10));
    // A bare date is a complete result and stands for midnight, since hour and minute default to
    // 0.
    if (!date || text.size() == 10)
        return date ? std::optional(DateTime{*date}) : std::nullopt;
    // Sixteen characters reach just to the end of the minutes, which also keeps the later cuts in
    // range. What follows is ignored and no zone is converted: 2024-03-05T14:07:59+02:00 gives
    // 14:07.
    if (text.size() < 16 || (text[10] != 'T' && text[10] != ' ') || text[13] != ':')
        return std::nullopt;
    const auto hour = parse_integer(text.substr(11, 2));
    const auto minute = parse_integer(text.substr(14, 2));
    if (!hour || !minute || *hour > 23 || *minute > 59)
        return std::nullopt;
    return DateTime{*date, static_cast<int>(*hour), static_cast<int>(*minute)};
}

std::string date_text(Date date, std::string_view language)
{
    if (language == "de")
        return to_german(date);
    if (language != "en")
        return to_iso(date);
    // Figures alone are read differently on both sides of the Atlantic.
    return fmt::format("{} {} {}", static_cast<unsigned>(date.day()),
        MONTHS[static_cast<unsigned>(date.month()) - 1], static_cast<int>(date.year()));
}

std::optional<double> to_number(const Json& value)
{
    if (value.is_boolean() || value.is_null())
        return as_number(value);
    const auto number = sales::stored_number(value);
    return number ? std::optional(number->to_double()) : std::nullopt;
}

}

std::string format_date(const Json& value, std::string_view language)
{
    if (is_unset(value))
        return {};
    const auto text = as_text(value);
    // Only a 'T' leads to the longer forms here. Without it the text must be exactly ten
    // characters long, or it is returned unchanged.
    if (text.find('T') != std::string::npos) {
        const auto time = parse_iso_time(text);
        return time ? date_text(time->date, language) : text;
    }
    const auto date = parse_iso_date(text);
    return date ? date_text(*date, language) : text;
}

std::string format_datetime(const Json& value, std::string_view language)
{
    if (is_unset(value))
        return {};
    const auto text = as_text(value);
    const auto time = parse_iso_time(text);
    if (!time)
        return text;
    const auto date = date_text(time->date, language);
    if (language != "en")
        return fmt::format("{} {:02}:{:02}", date, time->hour, time->minute);
    // The hour is turned to the twelve-hour clock without a 0: hour 0 gives 11 % 12 + 1 = 12 AM,
    // hour 12 gives 23 % 12 + 1 = 12 PM and hour 13 gives 24 % 12 + 1 = 1 PM.
    return fmt::format(
        "{} {:02}:{:02} {}", date, (time->hour + 11) % 12 + 1, time->minute, time->hour < 12 ? "AM" : "PM");
}

std::string format_currency(const Json& value, std::string_view currency, std::string_view language)
{
    const auto number = to_number(value);
    if (!number)
        return as_text(value);
    const auto code = currency.empty() ? std::string_view("EUR") : currency;
    const auto digits = fixed_text(*number, 2);
    if (language == "de")
        return fmt::format("{} {}", with_separators(digits, language), currency_symbol(code));
    if (language == "en")
        return fmt::format("{}{}", currency_symbol(code), with_separators(digits, language));
    // Other languages get neither groups nor symbol: 1234.5 in EUR is "1234.50 EUR".
    return fmt::format("{} {}", digits, code);
}

std::string format_number(const Json& value, int decimals, std::string_view language)
{
    const auto number = to_number(value);
    return number ? with_separators(fixed_text(*number, decimals), language) : as_text(value);
}

std::string format_percent(const Json& value, int decimals, std::string_view language)
{
    // Null prints as zero percent, without decimals whatever `decimals` asks for.
    if (value.is_null())
        return "0%";
    const auto number = to_number(value);
    if (!number)
        return as_text(value);
    const auto digits = fixed_text(*number, decimals);
    // Only the decimal mark changes with the language; thousands are not grouped.
    return (language == "de" ? replace_all(digits, ".", ",") : digits) + "%";
}

// The result may be a view of the argument itself, so the caller's text has to outlive it.
std::string_view currency_symbol(std::string_view currency)
{
    for (const auto& [code, symbol] : SYMBOLS)
        if (code == currency)
            return symbol;
    return currency;
}

// "-1234567.5" becomes "-1.234.567,5" in German and "-1,234,567.5" otherwise.
std::string with_separators(std::string_view number, std::string_view language)
{
    const bool german = language == "de";
    // The minus is copied apart from the digits. Inside the loop it would get a mark of its own:
    // "-123" would become "-,123".
    const size_t sign = number.starts_with('-') ? 1 : 0;
    // Without a point, find() yields npos; the minimum turns this into the length, so that all
    // digits count as whole ones.
    const auto point = std::min(number.find('.'), number.size());
    std::string result(number.substr(0, sign));
    for (size_t i = sign; i < point; ++i) {
        result += number[i];
        // `left` is the number of digits still to come before the point. In "1234" it is 3 after
        // the 1, where a mark goes, and 0 after the 4, where none may follow.
        if (const auto left = point - i - 1; left > 0 && left % 3 == 0)
            result += german ? '.' : ',';
    }
    if (point < number.size()) {
        result += german ? ',' : '.';
        result += number.substr(point + 1);
    }
    return result;
}

}
