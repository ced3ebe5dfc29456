/*
 * Turns dunning items and history events into the Json rows, column definitions and info lines
 * that the lists and the details show. Row keys match column ids; further keys such as "open_raw",
 * "last_raw" and "pdf" have no column and serve sorting or later lookups. The mode labels come
 * from one table, which also feeds the filter, so that a chosen filter text can be turned back
 * into its mode.
 */
#include "ui/finance/dunning/dunning_rows.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using finance::DunningMode;

// Both directions of the mapping and the filter values read this table, so a new mode needs an
// entry here.
constexpr std::pair<DunningMode, const char*> MODES[] = {{DunningMode::candidates, "Kandidaten"},
    {DunningMode::in_dunning, "In Mahnung"}, {DunningMode::all, "Alle"}};

// A date that can be parsed is shown in German form. Other text goes through as it is, with "-" as
// the fallback.
std::string german_day(const std::string& text)
{
    const auto date = finance::parse_any_date(text);
    return date ? to_german(*date) : text_or(text, "-");
}

// The accessor captures the pointer and not the characters, so member must outlive the column; the
// callers here pass string literals.
ColumnDef sorted_by(ColumnDef column, const char* member)
{
    column.sort_accessor = [member](const Json& row) { return get(row, member); };
    return column;
}

// Stage 0 means that there is none yet and becomes "-".
std::string stage_text(int stage)
{
    return stage ? std::to_string(stage) : "-";
}

}

const char* dunning_mode_text(DunningMode mode)
{
    // The result is dereferenced without a comparison with the end, so the mode must be in MODES.
    return std::ranges::find(MODES, mode, &std::pair<DunningMode, const char*>::first)->second;
}

DunningMode dunning_mode_from(const std::string& text)
{
    // The labels are compared with a std::string, hence by content and not by address. Unknown or
    // empty text falls back to candidates.
    const auto* found = std::ranges::find(MODES, text, &std::pair<DunningMode, const char*>::second);
    return found == std::end(MODES) ? DunningMode::candidates : found->first;
}

std::vector<ColumnDef> dunning_columns()
{
    // The amount sorts by its number, because as text "1000.00" would come before "200.00". The
    // last dunning date sorts by its raw value instead of the German text.
    return {{.id = "number", .label = "Rechnung", .is_main = true},
        {.id = "customer", .label = "Kunde", .is_main = true},
        {.id = "due_date", .label = "Fällig", .is_second = true},
        {.id = "overdue_days", .label = "Tage überfällig", .anchor = Anchor::center},
        sorted_by(
            {.id = "open_amount", .label = "Offen", .anchor = Anchor::right, .is_main = true}, "open_raw"),
        {.id = "stage", .label = "Mahnstufe", .anchor = Anchor::center, .is_main = true},
        sorted_by({.id = "last_dunning_at", .label = "Letzte Mahnung am"}, "last_raw"),
        {.id = "reason", .label = "Vorschlagsgrund", .stretch = true}};
}

std::vector<FilterDef> dunning_filters()
{
    // Value and label are the same text, which is what dunning_mode_from reads back and what
    // dunning_rows puts under "filter_mode".
    FilterDef mode{.id = "filter_mode", .label = "Status:"};
    for (const auto& [value, text] : MODES)
        mode.values.push_back({text, text});
    return {std::move(mode)};
}

std::vector<Json> dunning_rows(std::span<const finance::DunningItem> items, DunningMode mode)
{
    std::vector<Json> rows;
    rows.reserve(items.size());
    for (const auto& [item, state, suggestion, days] : items) {
        const auto open = item.payment.open();
        // For candidates the stage shows the step ahead, so state 1 with suggestion 2 gives "1 →
        // 2", while the other modes show just "1". The currency is appended unless it is EUR.
        rows.push_back({{"id", item.id}, {"number", item.number}, {"customer", item.customer},
            {"due_date", item.due_date}, {"overdue_days", days},
            {"open_amount", open.to_fixed(2) + (item.currency == "EUR" ? "" : " " + item.currency)},
            {"open_raw", open.to_double()},
            {"stage",
                mode == DunningMode::candidates ? fmt::format("{} → {}", state.stage, suggestion.stage)
                                                : std::to_string(state.stage)},
            {"last_dunning_at", german_day(state.last_date)}, {"last_raw", state.last_date},
            {"reason", suggestion.reason}, {"filter_mode", dunning_mode_text(mode)}});
    }
    return rows;
}

std::vector<InfoLine> describe_dunning_item(const finance::DunningItem& item)
{
    return {{"Rechnung", item.item.number}, {"Kunde", text_or(item.item.customer, "-")},
        {"Offener Betrag", item.item.payment.open().to_fixed(2) + " " + item.item.currency},
        {"Vorgeschlagene Stufe", stage_text(item.suggestion.stage)},
        {"Letzte Mahnung am", german_day(item.state.last_date)},
        {"Grund", text_or(item.suggestion.reason, "-")}};
}

std::vector<ColumnDef> dunning_history_columns()
{
    return {{.id = "created", .label = "Datum/Zeit", .sortable = false},
        {.id = "stage", .label = "Stufe", .anchor = Anchor::center, .sortable = false},
        {.id = "total_due", .label = "Betrag", .anchor = Anchor::right, .sortable = false, .is_main = true},
        {.id = "deadline", .label = "Frist", .anchor = Anchor::center, .sortable = false},
        {.id = "action", .label = "Aktion", .sortable = false, .stretch = true}};
}

std::vector<Json> dunning_history_rows(
    std::span<const finance::DunningEvent> events, const std::string& currency)
{
    std::vector<Json> rows;
    // The first 16 characters keep the minutes and drop the seconds: "2024-05-03T14:07:22" becomes
    // "2024-05-03 14:07". Shorter text passes whole. An event without total_due shows "-", which
    // is not the same as an amount of zero.
    for (const auto& event : events)
        rows.push_back({{"created", replace_all(event.created_at.substr(0, 16), "T", " ")},
            {"stage", stage_text(event.stage)},
            {"total_due", event.total_due ? event.total_due->to_fixed(2) + " " + currency : "-"},
            {"deadline", text_or(event.deadline, "-")},
            {"action", event.action == "GENERATED" ? "Erstellt" : text_or(event.action, "-")},
            {"pdf", from_path(event.pdf)}});
    return rows;
}

}
