#include "finance/dunning/customer_figures.h"

#include "finance/dunning/dunning_cases.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/known_customers.h"
#include "sales/store/document_reader.h"

#include <algorithm>
#include <unordered_map>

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

// Whom each invoice means whose number does not tell it. Those that add nothing stay unread.
std::unordered_map<std::string, std::string> find_customers(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::vector<OpenItem>& items,
    const std::unordered_map<std::string, DunningState>& dunned)
{
    sales::KnownCustomers known(store);
    std::unordered_map<std::string, const OpenItem*> unclear;
    std::vector<std::string> ids;
    for (const auto& item : items)
        if (!known.is_told_by(trimmed(item.customer_number)) && !item.is_draft
            && (item.payment.status != PaymentStatus::paid || dunned.contains(item.id))) {
            unclear.emplace(item.id, &item);
            ids.push_back(item.id);
        }
    std::unordered_map<std::string, std::string> keys;
    int nobodys = 0;
    sales::read_documents(
        repository, sales::DocumentType::INVOICE, ids, [&](const std::string& id, const Json& invoice) {
            const auto& item = *unclear.at(id);
            const auto* customer
                = known.find(item.customer_number, item.customer, object_at(invoice, "buyer"));
            keys.emplace(id, customer ? figures_key(*customer) : "");
            nobodys += customer == nullptr;
        });
    if (nobodys > 0)
        LOG.warning("{} offene Posten zählen bei keinem Kontakt: Ihr Kunde ist nicht gespeichert, oder "
                    "mehrere können gemeint sein.",
            nobodys);
    return keys;
}

void add_dunning(CustomerFinanceSummary& summary, const DunningState& state)
{
    summary.max_dunning_level = std::max(summary.max_dunning_level, state.stage);
    summary.dunning_blocked |= state.blocked;
    summary.last_dunning_date = std::max(summary.last_dunning_date, state.last_date);
}

}

std::string figures_key(const parties::Customer& customer)
{
    return text_or(trimmed(customer.customer_number), "#" + customer.id);
}

std::map<std::string, CustomerFinanceSummary> read_customer_figures(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, Date today)
{
    const auto dunned = read_dunning_states(store);
    const auto today_text = to_iso(today);
    const auto items = OpenItems(store, repository).list({}, today);
    const auto customers = find_customers(store, repository, items, dunned);
    std::map<std::string, CustomerFinanceSummary> result;
    for (const auto& item : items) {
        const auto customer = customers.find(item.id);
        const auto key = customer == customers.end() ? trimmed(item.customer_number) : customer->second;
        if (key.empty())
            continue;
        auto& summary = result[key];
        add_open_item(summary, item, today_text);
        if (const auto state = dunned.find(item.id); state != dunned.end())
            add_dunning(summary, state->second);
    }
    return result;
}

}
