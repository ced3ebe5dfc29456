/*
 * Joins unpaid invoices with their stored dunning state and a suggested next stage, then keeps
 * those that the chosen mode asks for. Both public functions differ just in where the open items
 * come from; with_reminders does the rest. It reads all states once and looks them up by invoice
 * id, so an invoice without a state counts as stage 0.
 */
#include "finance/dunning/dunning_list.h"

namespace orvedo::finance {

namespace {

bool belongs(const DunningItem& item, DunningMode mode)
{
    // suggest_stage answers with the current stage while a letter has to wait, and with 0 when
    // nothing is due. The strict comparison drops both: at stage 1, a suggestion of 1 stays out
    // and 2 gets in.
    if (mode == DunningMode::candidates)
        return !item.state.blocked && item.item.is_overdue() && item.suggestion.stage > item.state.stage;
    return mode == DunningMode::all || item.state.stage > 0;
}

OpenItemFilter unpaid(const DunningFilter& filter)
{
    using enum PaymentStatus;
    return {.status = {open, partial, overdue}, .customer_number = filter.customer_number};
}

std::vector<DunningItem> with_reminders(const database::SQLiteStore& store, std::vector<OpenItem> open_items,
    const DunningDays& days, DunningMode mode, Date today)
{
    const auto states = read_dunning_states(store);
    std::vector<DunningItem> items;
    for (auto& open_item : open_items) {
        if (open_item.is_draft)
            continue;
        DunningItem item{std::move(open_item)};
        if (const auto state = states.find(item.item.id); state != states.end())
            item.state = state->second;
        // Needs the state from above, since the suggestion builds on the stage reached and its
        // waiting date.
        item.suggestion
            = suggest_stage(item.item.due_date, item.state.stage, item.state.next_due_at, days, today);
        if (const auto due = parse_any_date(item.item.due_date))
            item.days_overdue = days_overdue(*due, today);
        if (belongs(item, mode))
            items.push_back(std::move(item));
    }
    return items;
}

}

std::vector<DunningItem> list_dunning_items(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const DunningDays& days, const DunningFilter& filter,
    Date today)
{
    return with_reminders(
        store, OpenItems(store, repository).list(unpaid(filter), today), days, filter.mode, today);
}

std::vector<DunningItem> list_dunning_items(const database::SQLiteStore& store,
    std::vector<sales::ArchiveRow> invoices, const DunningDays& days, Date today)
{
    // The defaults mean candidates of every customer.
    const DunningFilter filter;
    return with_reminders(
        store, list_open_items(store, std::move(invoices), unpaid(filter), today), days, filter.mode, today);
}

}
