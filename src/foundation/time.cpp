/*
 * Formats and parses times and dates. Points in time are system clock values in UTC; dates are
 * calendar days without a zone. The parsers return nothing for text that does not fit, and build
 * on each other: `parse_iso_time` on `parse_utc_iso`, that on `parse_date`. Dates written with a
 * month and a day end in `make_date`, which rejects days that do not exist.
 */
#include "foundation/time.h"

#include "foundation/matching.h"
#include "foundation/numbers.h"
#include "platform/local_time.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <fmt/format.h>

namespace orvedo {

namespace {

using namespace std::chrono;
using SystemTime = system_clock::time_point;

std::tm local_fields(SystemTime time)
{
    return platform::local_time(system_clock::to_time_t(floor<std::chrono::seconds>(time)));
}

long long microseconds_of(SystemTime time)
{
    // Rounding down, not towards zero, keeps the fraction between 0 and 999999 also for times
    // before 1970.
    return duration_cast<microseconds>(time - floor<std::chrono::seconds>(time)).count();
}

std::string utc_seconds(SystemTime time)
{
    const auto day = floor<days>(time);
    const hh_mm_ss clock(floor<std::chrono::seconds>(time - day));
    return fmt::format("{}T{:02}:{:02}:{:02}", to_iso(Date(day)), clock.hours().count(),
        clock.minutes().count(), clock.seconds().count());
}

std::optional<int> digits(std::string_view text)
{
    // Turns away signs and blanks before the number is read. The callers pass at most four
    // characters, so the result fits an int.
    if (text.find_first_not_of("0123456789") != std::string_view::npos)
        return std::nullopt;
    const auto number = parse_integer(text);
    return number ? std::optional(static_cast<int>(*number)) : std::nullopt;
}

std::optional<std::array<std::string_view, 3>> three_parts(std::string_view text, char separator)
{
    const auto first = text.find(separator);
    const auto second = first == text.npos ? text.npos : text.find(separator, first + 1);
    // Exactly two separators are wanted; the parts may still be empty, which `make_date` refuses.
    if (second == text.npos || text.find(separator, second + 1) != text.npos)
        return std::nullopt;
    return std::array{
        text.substr(0, first), text.substr(first + 1, second - first - 1), text.substr(second + 1)};
}

std::optional<Date> make_date(std::string_view year, std::string_view month, std::string_view day)
{
    if (year.size() != 4 || month.empty() || month.size() > 2 || day.empty() || day.size() > 2)
        return std::nullopt;
    const auto y = digits(year), m = digits(month), d = digits(day);
    if (!y || !m || !d)
        return std::nullopt;
    const Date date{std::chrono::year(*y), std::chrono::month(unsigned(*m)), std::chrono::day(unsigned(*d))};
    return date.ok() ? std::optional(date) : std::nullopt;
}

}

std::string utc_now_iso()
{
    return to_utc_iso(system_clock::now());
}

std::string to_utc_iso(SystemTime time)
{
    return utc_seconds(time) + "Z";
}

std::optional<SystemTime> parse_utc_iso(std::string_view text)
{
    if (text.size() != 20 || text[10] != 'T' || text[13] != ':' || text[16] != ':' || text[19] != 'Z')
        return std::nullopt;
    const auto date = parse_date(text.substr(0, 10));
    const auto hour = digits(text.substr(11, 2)), minute = digits(text.substr(14, 2)),
               second = digits(text.substr(17, 2));
    // The system clock counts nanoseconds and ends in 2262.
    if (!date || date->year() < year(1678) || date->year() > year(2261))
        return std::nullopt;
    if (!hour || !minute || !second || *hour > 23 || *minute > 59 || *second > 59)
        return std::nullopt;
    return sys_days(*date) + hours(*hour) + minutes(*minute) + seconds(*second);
}

std::optional<SystemTime> parse_iso_time(std::string_view text)
{
    constexpr size_t SECONDS_END = 19;
    if (text.size() < SECONDS_END)
        return std::nullopt;
    auto clock = std::string(text.substr(0, SECONDS_END));
    if (clock[10] == ' ')
        clock[10] = 'T';
    // Reads the clock as if it were UTC; the zone behind it corrects that below. A fraction of a
    // second is dropped.
    const auto time = parse_utc_iso(clock + "Z");
    auto zone = text.substr(SECONDS_END);
    if (zone.starts_with('.'))
        zone.remove_prefix(std::min(zone.find_first_not_of("0123456789", 1), zone.size()));
    if (!time || zone == "Z")
        return time;
    if (zone.empty()) {
        // Without a zone the text means local time. Its fields are written back as they stand and
        // mktime reads them in the local zone; -1 lets it find out whether daylight saving time
        // applies.
        auto fields = local_fields(*time);
        const hh_mm_ss of_day(floor<std::chrono::seconds>(*time) - floor<days>(*time));
        const Date day(floor<days>(*time));
        fields.tm_year = int(day.year()) - 1900;
        fields.tm_mon = int(unsigned(day.month())) - 1;
        fields.tm_mday = int(unsigned(day.day()));
        fields.tm_hour = int(of_day.hours().count());
        fields.tm_min = int(of_day.minutes().count());
        fields.tm_sec = int(of_day.seconds().count());
        fields.tm_isdst = -1;
        return system_clock::from_time_t(std::mktime(&fields));
    }
    const bool ahead = zone[0] == '+';
    const auto hour = zone.size() == 6 ? digits(zone.substr(1, 2)) : std::nullopt;
    const auto minute = zone.size() == 6 ? digits(zone.substr(4, 2)) : std::nullopt;
    // Wants the form "+02:00". A zone of another length has left both numbers empty, which ends
    // the test before zone[3] is read.
    if (!hour || !minute || zone[3] != ':' || (!ahead && zone[0] != '-'))
        return std::nullopt;
    const auto offset = hours(*hour) + minutes(*minute);
    // A zone ahead of UTC is subtracted: 12:00:00+02:00 is 10:00:00 in UTC.
    return ahead ? *time - offset : *time + offset;
}

std::string utc_now_precise()
{
    // One reading of the clock serves both halves; with two, the fraction could belong to another
    // second.
    const auto now = system_clock::now();
    return fmt::format("{}.{:06}+00:00", utc_seconds(now), microseconds_of(now));
}

std::string local_now_iso()
{
    const auto now = system_clock::now();
    const auto fields = local_fields(now);
    const auto fraction = microseconds_of(now);
    auto text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", fields.tm_year + 1900, fields.tm_mon + 1,
        fields.tm_mday, fields.tm_hour, fields.tm_min, fields.tm_sec);
    // Carries no zone, so `parse_iso_time` takes it as local time. The length varies, as a
    // fraction of zero is left out.
    return fraction == 0 ? text : text + fmt::format(".{:06}", fraction);
}

std::string file_stamp()
{
    const auto fields = local_fields(system_clock::now());
    return fmt::format("{:04}{:02}{:02}_{:02}{:02}{:02}", fields.tm_year + 1900, fields.tm_mon + 1,
        fields.tm_mday, fields.tm_hour, fields.tm_min, fields.tm_sec);
}

Date today()
{
    // The local day, which near midnight can differ from the day in UTC.
    const auto fields = local_fields(system_clock::now());
    return Date(
        year(fields.tm_year + 1900), month(unsigned(fields.tm_mon + 1)), day(unsigned(fields.tm_mday)));
}

std::string to_iso(Date date)
{
    return fmt::format("{:04}-{:02}-{:02}", int(date.year()), unsigned(date.month()), unsigned(date.day()));
}

std::string to_german(Date date)
{
    return fmt::format("{:02}.{:02}.{:04}", unsigned(date.day()), unsigned(date.month()), int(date.year()));
}

std::optional<Date> parse_date(std::string_view text)
{
    // Two hyphens mean year first, two dots day first: "7.3.2024" is 7 March 2024. A text with the
    // hyphens but no valid date is not tried as German.
    if (const auto iso = three_parts(text, '-'))
        return make_date((*iso)[0], (*iso)[1], (*iso)[2]);
    if (const auto german = three_parts(text, '.'))
        return make_date((*german)[2], (*german)[1], (*german)[0]);
    return std::nullopt;
}

std::optional<Date> parse_iso8601(std::string_view text)
{
    // The second group holds the hyphen or nothing, and \2 demands the same again: "2024-05-17"
    // and "20240517" fit, "2024-0517" does not.
    static const std::regex FORM(R"((\d{4})(-?)(?:(\d\d)\2(\d\d)|W(\d\d)(?:\2([1-7]))?))");
    const std::string whole(text);
    std::smatch parts;
    if (!matches(whole, parts, FORM))
        return std::nullopt;
    if (parts[3].matched)
        return make_date(parts.str(1), parts.str(3), parts.str(4));
    const year of_year(std::stoi(parts.str(1)));
    // 4 January always lies in week 1. For 2024-W20-5 it is a Thursday, so the first Monday is 1
    // January; 19 weeks on is 13 May, and day 5 is 17 May.
    const sys_days in_first_week = of_year / January / 4;
    const auto monday
        = in_first_week - (weekday(in_first_week) - Monday) + weeks(std::stoi(parts.str(5)) - 1);
    // A week belongs to the year of its Thursday.
    if (Date(monday + days(3)).year() != of_year)
        return std::nullopt;
    // Without a weekday the Monday stands for the week. Week 00, and week 53 in a year of 52
    // weeks, have been turned away above.
    return Date(monday + days(parts[6].matched ? std::stoi(parts.str(6)) - 1 : 0));
}

Date add_days(Date date, int count)
{
    // Counts on the line of days, so months and leap years come out right: 28 February 2024 plus 2
    // is 1 March. A negative count goes back.
    return Date(sys_days(date) + days(count));
}

}
