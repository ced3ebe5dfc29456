#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace orvedo {

using Date = std::chrono::year_month_day;

// 2026-01-31T09:15:00Z. Texts of this form compare correctly as text.
std::string utc_now_iso();
std::string to_utc_iso(std::chrono::system_clock::time_point time);
// Reads that form; nothing for anything else.
std::optional<std::chrono::system_clock::time_point> parse_utc_iso(std::string_view text);
// Also with a fraction, an offset in place of the `Z`, or neither, which means local time.
std::optional<std::chrono::system_clock::time_point> parse_iso_time(std::string_view text);
// 2026-01-31T09:15:00.123456+00:00, as the event logs write it.
std::string utc_now_precise();

// Local wall-clock time without zone, 2026-01-31T10:15:00.123456, as document snapshots carry it.
std::string local_now_iso();
// 20260131_101500, for file names.
std::string file_stamp();

Date today();
std::string to_iso(Date date);
std::string to_german(Date date);
// An existing day written as 2026-01-31 or 31.01.2026; nothing for any other text.
std::optional<Date> parse_date(std::string_view text);
// One written as ISO 8601 allows: 2026-01-31, 20260131, or by its week as 2026-W05-6 or 2026W056. A week
// alone means its Monday.
std::optional<Date> parse_iso8601(std::string_view text);
Date add_days(Date date, int days);

}
