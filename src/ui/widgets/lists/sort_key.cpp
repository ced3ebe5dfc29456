/*
 * Turns JSON cells into keys that put mixed columns in one order. sort_key() takes booleans and
 * numbers as they are; other values become trimmed text, which is tried as a date, then as an
 * amount, and else becomes a dictionary key. The date readers get their Scanner by value, so a
 * failed attempt leaves nothing consumed for the next. Dates end as seconds since 1970, which lets
 * them compare as plain numbers within their rank.
 */
#include "ui/widgets/lists/sort_key.h"

#include "foundation/collation.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ctime>

namespace orvedo::ui {

namespace {

using std::chrono::sys_days;

// What a date reader has found, perhaps not a real time yet. Missing clock parts mean midnight,
// and an empty offset means local time.
struct Moment {
    std::chrono::year_month_day day;
    int hour = 0;
    int minute = 0;
    double second = 0;
    std::optional<int> offset_seconds;

    // Lower bounds need no check, because the scanner reads digits without a sign. "31.02.2026"
    // parses but fails here at day.ok(), as do 24:00 and a second of 60.
    bool valid() const { return day.ok() && hour < 24 && minute < 60 && second < 60; }
};

double seconds_since_1970(const Moment& moment)
{
    // The wall clock is first counted as if it were UTC: 1970-01-02 01:00 gives 86400 + 3600 =
    // 90000.
    const double wall_clock = static_cast<double>(sys_days(moment.day).time_since_epoch().count()) * 86400
        + moment.hour * 3600 + moment.minute * 60 + moment.second;
    // An offset east of Greenwich is positive and therefore subtracted: 10:15 at +01:00 is 09:15
    // UTC.
    if (moment.offset_seconds)
        return wall_clock - *moment.offset_seconds;
    std::tm local{};
    // std::tm counts years from 1900 and months from 0.
    local.tm_year = static_cast<int>(moment.day.year()) - 1900;
    local.tm_mon = static_cast<int>(static_cast<unsigned>(moment.day.month())) - 1;
    local.tm_mday = static_cast<int>(static_cast<unsigned>(moment.day.day()));
    local.tm_hour = moment.hour;
    local.tm_min = moment.minute;
    // A negative value lets mktime find out itself whether daylight saving time holds on that day.
    local.tm_isdst = -1;
    const std::time_t time = std::mktime(&local);
    // On failure mktime returns -1; the wall clock then still gives a usable order. Seconds are
    // added here because tm_sec stayed 0 and could not hold a fraction.
    return time == -1 ? wall_clock : static_cast<double>(time) + moment.second;
}

// Reads from the front; a reader that does not fit changes nothing.
class Scanner {
public:
    // Holds only a view, so the text must outlive the scanner. A copy costs little and serves as a
    // way back to the front.
    explicit Scanner(std::string_view text) : rest_(text) { }

    bool at_end() const { return rest_.empty(); }
    bool next_is(char letter) const { return !rest_.empty() && rest_.front() == letter; }

    bool skip(char letter)
    {
        if (!next_is(letter))
            return false;
        rest_.remove_prefix(1);
        return true;
    }
    void skip_any()
    {
        // Takes one whole UTF-8 character: bytes of the form 10xxxxxx continue the one before. The
        // rest must not be empty, which scan_iso() checks first.
        size_t length = 1;
        while (length < rest_.size() && (static_cast<unsigned char>(rest_[length]) & 0xC0) == 0x80)
            ++length;
        rest_.remove_prefix(length);
    }
    // Between `least` and `most` digits, as many as there are.
    std::optional<int> digits(size_t least, size_t most)
    {
        // Greedy up to `most`: digits(1, 2) on "123" gives 12 and leaves "3". The callers ask for
        // at most four digits, so `value` cannot overflow.
        size_t count = 0;
        int value = 0;
        while (count < most && count < rest_.size() && is_digit(rest_[count]))
            value = value * 10 + (rest_[count++] - '0');
        // Nothing has been removed yet, so the caller can try another length at the same place.
        if (count < least)
            return {};
        rest_.remove_prefix(count);
        return value;
    }
    std::optional<int> digits(size_t count) { return digits(count, count); }

private:
    std::string_view rest_;
};

std::optional<std::chrono::year_month_day> iso_week_day(int year, int week, int weekday)
{
    // The fourth of January lies in week 1 of its ISO year by definition, so the Monday on or
    // before it starts that year. For 2026 it is a Sunday, which puts 2026-W01-1 at 29 December
    // 2025.
    const sys_days fourth_of_january = std::chrono::year(year) / 1 / 4;
    const int weekday_of_it = static_cast<int>(std::chrono::weekday(fourth_of_january).iso_encoding());
    const sys_days monday = fourth_of_january - std::chrono::days(weekday_of_it - 1);
    const sys_days day = monday + std::chrono::days((week - 1) * 7 + weekday - 1);
    const sys_days next_year = std::chrono::year(year + 1) / 1 / 4;
    const int next_weekday = static_cast<int>(std::chrono::weekday(next_year).iso_encoding());
    // Week 53 exists only in some years, so the day must lie before week 1 of the next year.
    // 2026-W53-1 is 28 December 2026 and passes; 2025-W53-1 would be 29 December 2025, where 2026
    // begins, and is refused.
    if (week < 1 || weekday < 1 || weekday > 7 || day >= next_year - std::chrono::days(next_weekday - 1))
        return {};
    return std::chrono::year_month_day(day);
}

std::optional<std::chrono::year_month_day> scan_iso_day(Scanner& text)
{
    const auto year = text.digits(4);
    if (!year)
        return {};
    // The first dash decides for the whole day: "2026-01-31" and "20260131" fit, "2026-0131" does
    // not.
    const bool dashed = text.skip('-');
    if (text.skip('W')) {
        const auto week = text.digits(2);
        const bool has_weekday = dashed ? text.skip('-') : true;
        const auto weekday = has_weekday ? text.digits(1) : std::nullopt;
        // The weekday may be missing, as in "2026-W05", which then means the Monday. A dash with
        // no digit behind it is an error.
        if (!week || (dashed && has_weekday && !weekday))
            return {};
        return iso_week_day(*year, *week, weekday.value_or(1));
    }
    const auto month = text.digits(2);
    if (!month || (dashed && !text.skip('-')))
        return {};
    const auto day = text.digits(2);
    if (!day)
        return {};
    // Month and day may be out of range here; Moment::valid() sorts that out later.
    return std::chrono::year(*year) / *month / *day;
}

// Hours, minutes and seconds, each pair with or without its colon.
bool scan_iso_clock(Scanner& text, int& hour, int& minute, double& second)
{
    const auto hours = text.digits(2);
    if (!hours)
        return false;
    hour = *hours;
    // Whether a colon follows the hours decides for all pairs. In "10:1530" the seconds are not
    // read for want of a colon, and the "30" left over makes scan_iso() refuse the text.
    const bool colons = text.next_is(':');
    const auto pair = [&]() -> std::optional<int> {
        if (colons && !text.skip(':'))
            return {};
        return text.digits(2);
    };
    // Minutes and seconds may be missing; the caller's zeros then stay.
    if (const auto minutes = pair()) {
        minute = *minutes;
        if (const auto seconds = pair()) {
            second = *seconds;
            if (text.skip('.') || text.skip(',')) {
                // Each further digit counts a tenth of the one before: ".25" adds 0.2 and then
                // 0.05.
                double place = 0.1;
                for (auto digit = text.digits(1); digit; digit = text.digits(1), place /= 10)
                    second += *digit * place;
            }
        }
    }
    return true;
}

std::optional<Moment> scan_iso(Scanner text)
{
    Moment moment;
    const auto day = scan_iso_day(text);
    if (!day)
        return {};
    moment.day = *day;
    // A day alone stands for its midnight, in local time.
    if (text.at_end())
        return moment;
    text.skip_any(); // "T", a blank or any other separator
    if (!scan_iso_clock(text, moment.hour, moment.minute, moment.second))
        return {};
    if (text.skip('Z')) {
        moment.offset_seconds = 0;
    } else if (text.next_is('+') || text.next_is('-')) {
        // One of the two signs is known to be there; the comma expression skips the plus and
        // yields 1. "-0330" becomes -(3 * 3600 + 30 * 60) = -12600 seconds.
        const int sign = text.skip('-') ? -1 : (text.skip('+'), 1);
        int hour = 0;
        int minute = 0;
        double second = 0;
        if (!scan_iso_clock(text, hour, minute, second))
            return {};
        moment.offset_seconds = sign * (hour * 3600 + minute * 60 + static_cast<int>(second));
    }
    // Anything left over means that the text is no date, however well it began.
    return text.at_end() ? std::optional(moment) : std::nullopt;
}

// "5.1.2026", "05.01.26" and "2026-1-5", alone or with a time of day.
std::optional<Moment> scan_written(Scanner text, bool day_first)
{
    const char separator = day_first ? '.' : '-';
    // The first number is the day or the year; only the year needs all four digits.
    const auto first = day_first ? text.digits(1, 2) : text.digits(4);
    if (!first || !text.skip(separator))
        return {};
    const auto month = text.digits(1, 2);
    if (!month || !text.skip(separator))
        return {};
    auto last = day_first ? text.digits(4) : text.digits(1, 2);
    // Four digits are tried first, since two would also fit the beginning of "2026" and leave "26"
    // behind.
    const bool short_year = day_first && !last;
    if (short_year)
        last = text.digits(2);
    if (!last)
        return {};
    // Two-digit years below 69 belong to this century: "26" is 2026 and "68" is 2068, but "69" is
    // 1969.
    const int year = !day_first ? *first : short_year ? *last + (*last < 69 ? 2000 : 1900) : *last;
    Moment moment;
    moment.day = std::chrono::year(year) / *month / (day_first ? *first : *last);
    if (text.at_end())
        return moment;
    // A time of day is taken only behind a full year, with one or more blanks between.
    if (short_year || !text.skip(' '))
        return {};
    while (text.skip(' ')) { }
    const auto hour = text.digits(1, 2);
    // An hour alone is not enough: "5.1.2026 10" is refused, "5.1.2026 10:15" is read.
    const auto minute = hour && text.skip(':') ? text.digits(1, 2) : std::nullopt;
    if (!minute)
        return {};
    moment.hour = *hour;
    moment.minute = *minute;
    if (text.skip(':')) {
        const auto second = text.digits(1, 2);
        if (!second)
            return {};
        moment.second = *second;
    }
    return text.at_end() ? std::optional(moment) : std::nullopt;
}

bool names_a_currency(std::string_view text)
{
    const auto part_of_word = [](char32_t letter) { return is_letter_or_digit(letter) || letter == U'_'; };
    const auto lowered = to_lower(text);
    for (const std::string_view currency : {"eur", "usd", "chf", "gbp", "jpy"})
        for (size_t at = lowered.find(currency); at != lowered.npos; at = lowered.find(currency, at + 1)) {
            // The currency must stand as a word of its own: "100 EUR" counts, "Europa 5" and
            // "100EUR" do not. Neighbours are compared as code points, so that a letter of several
            // bytes is seen whole.
            const auto before = to_code_points(lowered.substr(0, at));
            const auto after = to_code_points(lowered.substr(at + currency.size()));
            if ((before.empty() || !part_of_word(before.back()))
                && (after.empty() || !part_of_word(after.front())))
                return true;
        }
    return false;
}

// Commas and points as one decimal point: the last of both is the decimal sign.
std::string plain_decimal(std::string text)
{
    // With both signs the later one is the decimal sign: "1.234,56" and "1,234.56" both become
    // "1234.56". A lone comma counts as decimal, so "1,5" becomes "1.5"; without a comma the text
    // stays as it is.
    const size_t comma = text.rfind(',');
    const size_t point = text.rfind('.');
    if (comma == text.npos)
        return text;
    if (point == text.npos)
        return replace_all(std::move(text), ",", ".");
    if (comma < point)
        return replace_all(std::move(text), ",", "");
    return replace_all(replace_all(std::move(text), ".", ""), ",", ".");
}

}

std::string list_text(const Json& value)
{
    switch (value.type()) {
    case Json::value_t::string:
        return value.get_ref<const std::string&>();
    case Json::value_t::null:
    case Json::value_t::discarded:
        return {};
    case Json::value_t::boolean:
        return value.get<bool>() ? "True" : "False";
    default:
        // Numbers, arrays and objects show as compact JSON.
        return to_compact_json(value);
    }
}

std::strong_ordering SortKey::operator<=>(const SortKey& other) const
{
    // Ranks compare in the order in which the enum lists them, so that order is the order of the
    // groups in a column.
    if (rank != other.rank)
        return rank <=> other.rank;
    // Spelled out because comparing doubles gives only a partial ordering. It relies on NaN
    // staying out, which sort_key() sees to.
    if (number != other.number)
        return number < other.number ? std::strong_ordering::less : std::strong_ordering::greater;
    return text <=> other.text;
}

SortKey sort_key(const Json& value)
{
    using enum SortKey::Rank;
    // False and true sort among the numbers as 0 and 1.
    if (value.is_boolean())
        return {number, value.get<bool>() ? 1.0 : 0.0, {}};
    if (value.is_number()) {
        const double amount = value.get<double>();
        // NaN has no place in an order and would upset the sort, so it goes to the empty cells.
        return std::isnan(amount) ? SortKey{} : SortKey{number, amount, {}};
    }
    const std::string written = trimmed(list_text(value));
    if (written.empty())
        return {};
    // Dates come before amounts because read_amount() also accepts digits with points and dashes.
    // The text "20260131" thus becomes a day, while the JSON number 20260131 stays a number.
    if (const auto time = read_date_time(written))
        return {date_time, *time, {}};
    if (const auto amount = read_amount(written))
        return {number, *amount, {}};
    return {text, 0, dictionary_key(written)};
}

std::optional<double> read_date_time(std::string_view text)
{
    // The shortest date that the readers take is "5.1.26", with six characters; this spares other
    // texts three attempts.
    if (text.size() < 6 || !is_digit(text.front()))
        return {};
    // A moment that parses but is not valid lets the next reader try. "2026-1-5" fails the first
    // for its one-digit month and the second for its dash, and fits the third.
    for (const auto& moment :
        {scan_iso(Scanner(text)), scan_written(Scanner(text), true), scan_written(Scanner(text), false)}) {
        if (moment && moment->valid())
            return seconds_since_1970(*moment);
    }
    return {};
}

std::optional<double> read_amount(std::string_view text)
{
    // Letters make it a text unless a currency is named, so "Haus 5" does not sort as 5.
    if (std::any_of(text.begin(), text.end(), is_ascii_letter) && !names_a_currency(text))
        return {};
    std::string kept;
    for (const char letter : text) {
        // Blanks and currency signs drop out: "1 234,56 €" leaves "1234,56".
        if (is_digit(letter) || std::string_view("+-.,").find(letter) != std::string_view::npos)
            kept += letter;
    }
    kept = plain_decimal(std::move(kept));
    if (kept.starts_with('+'))
        kept.erase(0, 1);
    // A lone "-" or "." holds no amount.
    if (std::none_of(kept.begin(), kept.end(), is_digit))
        return {};
    return parse_number(kept);
}

}
