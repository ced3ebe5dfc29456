#pragma once

#include "foundation/period.h"

#include <string>
#include <string_view>

// Periods of exports: both days belong to them.
namespace orvedo::exports {

// Dates as people and files write them, 2026-04-01 or 01.04.2026; an empty text leaves that side open. Throws
// ExportError with the message for the user when a date cannot be read or the period ends before it begins.
Period read_period(std::string_view first, std::string_view last);

// By the day in a stored date, whatever time stands behind it. A text without a day never lies in a period.
bool is_in_period(const Period& period, std::string_view date);

std::string first_day(const Period& period); // 2026-04-01; empty when open
std::string last_day(const Period& period);

std::string date_digits(Date day); // 20260401

// The day of a stored date as 2026-04-01; empty when it holds none.
std::string iso_day(std::string_view date);

}
