/*
 * Sums up for each customer what is open and overdue and how far dunning has gone.
 * read_customer_figures fetches the dunning states and the open items, drops items that contribute
 * nothing, finds the customer of the rest, and folds each item and its dunning state into that
 * customer's summary. Euros and other currencies are summed apart.
 */
#include "finance/dunning/customer_figures.h"

#include "finance/dunning/dunning_cases.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

const Logger LOG("contacts_tab");

// Empty stands for no date yet and has to be caught, as it would sort before any day. ISO dates
// compare as text.
void take_earlier(std::string& date, const std::string& other)
{
    if (date.empty() || other < date)
        date = other;
}

void add_sum(Decimal& euros, SumsByCurrency& others, const OpenItem& item)
{
    (item.currency == "EUR" ? euros : others[item.currency]) += item.payment.open();
}

void add_open_item(CustomerFinanceSummary& summary, const OpenItem& item, const std::string& today)
{
    // A paid item adds nothing here, but its dunning state is still counted by add_dunning.
    if (item.payment.status == PaymentStatus::paid)
        return;
    ++summary.open_items_count;
    add_sum(summary.open_amount_total, summary.open_in_other_currencies, item);
    if (!item.due_date.empty()) {
        take_earlier(summary.oldest_due_date, item.due_date);
        if (item.due_date >= today)
            take_earlier(summary.next_due_date, item.due_date);
    }
    if (item.is_overdue()) {
        ++summary.overdue_count;
        add_sum(summary.overdue_amount_total, summary.overdue_in_other_currencies, item);
    }
}

// Each maximum is taken on its own, so stage and date may stem from different invoices: stage 2 of
// 2026-01-10 and stage 1 of 2026-03-05 give stage 2 and 2026-03-05. One blocked invoice marks the
// whole customer as blocked.
void add_dunning(CustomerFinanceSummary& summary, const DunningState& state)
{
    summary.max_dunning_level = std::max(summary.max_dunning_level, state.stage);
    summary.dunning_blocked |= state.blocked;
    summary.last_dunning_date = std::max(summary.last_dunning_date, state.last_date);
}

}

std::map<std::string, CustomerFinanceSummary> read_customer_figures(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, Date today)
{
    const auto dunned = read_dunning_states(store);
    const auto today_text = to_iso(today);
    auto items = OpenItems(store, repository).list({}, today);
    std::erase_if(items, [&](const OpenItem& item) { // those that add nothing
        return item.is_draft || (item.payment.status == PaymentStatus::paid && !dunned.contains(item.id));
    });
    const auto customers = find_customers(store, repository, items);
    int nobodys = 0;
    std::map<std::string, CustomerFinanceSummary> result;
    for (const auto& item : items) {
        // Relies on an entry for each item passed in: at() throws if one is missing. An empty key
        // means that no customer was determined.
        const auto& key = customers.at(item.id);
        if (key.empty()) {
            ++nobodys;
            continue;
        }
        auto& summary = result[key];
        add_open_item(summary, item, today_text);
        if (const auto state = dunned.find(item.id); state != dunned.end())
            add_dunning(summary, state->second);
    }
    if (nobodys > 0)
        LOG.warning("{} offene Posten zählen bei keinem Kontakt: Ihr Kunde ist nicht gespeichert, oder "
                    "mehrere können gemeint sein.",
            nobodys);
    return result;
}

}
