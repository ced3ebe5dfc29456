/*
 * Turns bank transactions into the rows, columns and filters of a list. A row holds display texts
 * next to raw values: the user reads "amount" and "status_display", while sorting goes by
 * "amount_raw" and the status colour by "state". The keys written in feed_rows() must therefore
 * match the ids and keys used in feed_columns() and feed_filters().
 */
#include "ui/finance/payments/feed/feed_rows.h"

#include "foundation/json_access.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using finance::LinkState;

constexpr LinkState STATES[]
    = {LinkState::unlinked, LinkState::partial, LinkState::linked, LinkState::ignored};
// Indexed by the number of a LinkState, so the order must follow that enum: a row with state 2
// gets Tone::success.
constexpr Tone TONES[] = {Tone::warning, Tone::info, Tone::success, Tone::quiet};

constexpr const char* PAID = "Soll";
constexpr const char* RECEIVED = "Haben";

}

std::string money_text(double amount, const std::string& currency)
{
    // An empty currency counts as EUR, so -49.9 without one becomes "-49.90 EUR".
    return fmt::format("{:.2f} {}", amount, currency.empty() ? "EUR" : currency);
}

const char* direction_text(double amount)
{
    // An amount of zero counts as received.
    return amount < 0 ? PAID : RECEIVED;
}

FilterDef direction_filter(const char* label)
{
    // The values are the same constants that direction_text() writes into a row, so filter and
    // rows cannot drift apart.
    return {.id = "direction",
        .label = label,
        .values = {{"", "Alle"}, {PAID, "Soll (Debit)"}, {RECEIVED, "Haben (Credit)"}}};
}

Tone link_state_tone(const Json& row)
{
    return TONES[as_int(get(row, "state"))];
}

std::vector<ColumnDef> feed_columns()
{
    ColumnDef amount{.id = "amount", .label = "Betrag", .anchor = Anchor::right, .is_main = true};
    // Sorts by the number, because as text "1200.00 EUR" would come before "49.90 EUR".
    amount.sort_accessor = [](const Json& row) { return get(row, "amount_raw"); };
    ColumnDef allocated{.id = "allocated", .label = "Zugeordnet", .anchor = Anchor::right};
    allocated.formatter = [](const Json& value) { return fmt::format("{:.2f}", as_number(value)); };
    ColumnDef direction{.id = "direction", .label = "Typ"};
    direction.mark = [](const Json&) { return Tone::quiet; };
    ColumnDef status{.id = "status_display", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = link_state_tone;
    return {
        {.id = "date", .label = "Buchungsdatum", .is_second = true},
        {.id = "import_date", .label = "Importdatum"},
        std::move(amount),
        std::move(allocated),
        std::move(direction),
        {.id = "counterparty", .label = "Gegenpartei", .is_main = true},
        {.id = "purpose", .label = "Verwendungszweck", .stretch = true, .is_main = true},
        std::move(status),
    };
}

std::vector<FilterDef> feed_filters()
{
    FilterDef status{.id = "status_display", .label = "Status:", .values = {{"", "Alle"}}};
    // Ignored is the one state that gets no entry of its own.
    for (const auto state : STATES)
        if (state != LinkState::ignored)
            status.values.push_back({finance::link_state_text(state), finance::link_state_text(state)});
    return {std::move(status), direction_filter("Richtung:")};
}

std::vector<Json> feed_rows(std::span<const finance::TransactionRow> transactions)
{
    std::vector<Json> rows;
    rows.reserve(transactions.size());
    for (const auto& transaction : transactions) {
        // Worked out once, so that colour and text of a row come from the same state.
        const auto state = finance::link_state(transaction);
        rows.push_back({{"id", transaction.id}, {"date", transaction.booking_date},
            {"import_date", transaction.import_date},
            {"amount", money_text(transaction.amount, transaction.currency)},
            {"amount_raw", transaction.amount}, {"allocated", transaction.allocated},
            {"direction", direction_text(transaction.amount)},
            {"counterparty", transaction.counterparty_name}, {"purpose", transaction.purpose},
            {"state", static_cast<int>(state)}, {"status_display", finance::link_state_text(state)}});
    }
    return rows;
}

}
