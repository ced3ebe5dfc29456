/*
 * Reads the period that a user types and tests stored dates against it. Typed bounds are strict
 * and throw a message for the user, while stored dates that cannot be read just count as having no
 * day.
 */
#include "exports/runs/export_period.h"

#include "exports/runs/export_job.h"
#include "foundation/text.h"

namespace orvedo::exports {

namespace {

// Long enough for 2026-04-01 and 01.04.2026 alike, so 2026-04-30T23:59 is cut to its day and still
// lies in a period ending on 2026-04-30.
constexpr size_t DAY_LENGTH = 10;

std::optional<Date> day_of(std::string_view text)
{
    return parse_date(text.substr(0, DAY_LENGTH));
}

std::optional<Date> read_bound(std::string_view text, const std::string& name)
{
    const auto typed = trimmed(text);
    if (typed.empty())
        return std::nullopt;
    const auto date = parse_date(typed);
    if (!date)
        throw ExportError("Das Datum „" + typed + "“ im Feld „" + name
            + "“ ist kein gültiger Tag. Bitte als 01.04.2026 oder 2026-04-01 eingeben.");
    return date;
}

}

Period read_period(std::string_view first, std::string_view last)
{
    // Braces evaluate from left to right, so with two unreadable dates the message names „Von“.
    const Period period{read_bound(first, "Von"), read_bound(last, "Bis")};
    // Equal days pass and make a period of one day.
    if (period.first && period.last && *period.last < *period.first)
        throw ExportError("Der Zeitraum endet vor seinem Beginn: " + to_german(*period.first) + " bis "
            + to_german(*period.last) + ".");
    return period;
}

bool is_in_period(const Period& period, std::string_view date)
{
    const auto day = day_of(date);
    return day && (!period.first || *day >= *period.first) && (!period.last || *day <= *period.last);
}

std::string first_day(const Period& period)
{
    return period.first ? to_iso(*period.first) : "";
}

std::string last_day(const Period& period)
{
    return period.last ? to_iso(*period.last) : "";
}

std::string date_digits(Date day)
{
    return replace_all(to_iso(day), "-", "");
}

std::string iso_day(std::string_view date)
{
    const auto day = day_of(date);
    return day ? to_iso(*day) : "";
}

}
