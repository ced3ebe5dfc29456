/*
 * Decides which reminder an invoice is ready for and whether a letter's dates are allowed.
 * suggest_stage checks the due date first, then the last stage, the waiting date and at last the
 * days overdue, and gives a German reason with each answer. Nothing is stored here: callers pass
 * in today's date and the state.
 */
#include "finance/dunning/dunning_rules.h"

#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

std::string dunning_stage_label(int stage)
{
    return stage >= 1 && stage <= LAST_STAGE ? STAGE_LABELS[stage - 1] : fmt::format("Mahnstufe {}", stage);
}

int DunningDays::after(int stage) const
{
    return days[own_stage(stage) - 1];
}

int DunningDays::needed_for(int stage) const
{
    // Adds up the days of all earlier stages. With 7, 7 and 7, stage 1 needs 0 days, stage 2 needs
    // 7, stage 3 needs 14 and stage 4 needs 21; higher stages need no more than stage 4.
    int needed = 0;
    for (int before = 1; before < std::min(stage, LAST_STAGE); ++before)
        needed += after(before);
    return needed;
}

std::optional<Date> parse_any_date(std::string_view text)
{
    const auto date = trimmed(text);
    // Ten characters hold the date of a time stamp: "2026-01-31 10:15:00" is read as 2026-01-31.
    return date.empty() ? std::nullopt : parse_date(std::string_view(date).substr(0, 10));
}

int days_overdue(Date due, Date today)
{
    using std::chrono::sys_days;
    return std::max(0, int((sys_days(today) - sys_days(due)).count()));
}

StageSuggestion suggest_stage(const std::string& due_date, int current_stage, const std::string& next_due_at,
    const DunningDays& days, Date today)
{
    if (trimmed(due_date).empty())
        return {0, "Kein Fälligkeitsdatum"};
    const auto due = parse_any_date(due_date);
    if (!due)
        return {0, "Ungültiges Fälligkeitsdatum"};
    if (today <= *due)
        return {0, "Noch nicht fällig"};
    const int next = current_stage + 1;
    if (next > LAST_STAGE)
        return {current_stage, "Höchste Mahnstufe erreicht"};
    // The waiting date itself still belongs to the wait. A date that is empty or cannot be read
    // holds nothing back.
    if (const auto waits = parse_any_date(next_due_at); waits && today <= *waits)
        return {current_stage, fmt::format("Wartefrist bis {} läuft", next_due_at)};
    const int overdue = days_overdue(*due, today);
    const int needed = days.needed_for(next);
    // With 7 days for each stage, an invoice at stage 1 stays there when 5 days overdue and moves
    // to stage 2 from day 7.
    if (overdue >= needed)
        return {next, fmt::format("{} Tage überfällig", overdue)};
    return {current_stage,
        fmt::format("Wartet auf Stufe {} (benötigt {} Tage, aktuell {})", next, needed, overdue)};
}

std::string check_letter_dates(const std::string& due_date, Date dunning_date, const std::string& deadline)
{
    const auto due = parse_any_date(due_date);
    if (!due)
        return "Rechnungsfälligkeit fehlt oder ist ungültig. Mahnung kann nicht erzeugt werden.";
    // Both limits are strict: for an invoice due on 2026-01-31, the first possible letter is of
    // 2026-02-01 and its earliest deadline 2026-02-02.
    if (*due >= dunning_date)
        return "Mahnung ist erst nach Rechnungsfälligkeit zulässig.";
    const auto until = parse_any_date(deadline);
    if (!until)
        return "Neue Zahlungsfrist fehlt oder ist ungültig.";
    if (*until <= dunning_date)
        return "Neue Zahlungsfrist muss nach dem Mahnungsdatum liegen.";
    return {};
}

}
