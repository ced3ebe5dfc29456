#include "finance/dunning/customer_figures.h"

#include "finance/dunning/dunning_cases.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

const Logger LOG("contacts_tab");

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
    if (item.is_draft || item.payment.status == PaymentStatus::paid)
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
    std::map<std::string, CustomerFinanceSummary> result;
    int without_number = 0;
    for (const auto& item : OpenItems(store, repository).list({}, today)) {
        const auto number = trimmed(item.customer_number);
        if (number.empty()) {
            ++without_number;
            continue;
        }
        auto& summary = result[number];
        add_open_item(summary, item, today_text);
        if (const auto state = dunned.find(item.id); state != dunned.end())
            add_dunning(summary, state->second);
    }
    // Never matched by name: two customers may share one.
    if (without_number > 0)
        LOG.warning("{} offene Posten ohne Kundennummer zählen bei keinem Kontakt.", without_number);
    return result;
}

}
