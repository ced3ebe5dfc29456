#include "ui/contacts/contact_figures.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"
#include "finance/dunning/dunning_cases.h"
#include "finance/incoming/vendor_documents.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("contacts_tab");

void take_earlier(std::string& date, const std::string& other)
{
    if (date.empty() || other < date)
        date = other;
}

void add_sum(Decimal& euros, SumsByCurrency& others, const finance::OpenItem& item)
{
    (item.currency == "EUR" ? euros : others[item.currency]) += item.payment.open();
}

void add_open_item(CustomerFinanceSummary& summary, const finance::OpenItem& item, const std::string& today)
{
    if (item.is_draft || item.payment.status == finance::PaymentStatus::paid)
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

void add_dunning(CustomerFinanceSummary& summary, const finance::DunningState& state)
{
    summary.max_dunning_level = std::max(summary.max_dunning_level, state.stage);
    summary.dunning_blocked |= state.blocked;
    summary.last_dunning_date = std::max(summary.last_dunning_date, state.last_date);
}

std::map<std::string, CustomerFinanceSummary> read_customer_figures(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, Date today)
{
    const auto dunned = finance::read_dunning_states(store);
    const auto today_text = to_iso(today);
    std::map<std::string, CustomerFinanceSummary> result;
    int without_number = 0;
    for (const auto& item : finance::OpenItems(store, repository).list({}, today)) {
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

std::map<std::string, VendorFinanceSummary> read_vendor_figures(
    const database::SQLiteStore& store, std::span<const parties::Vendor> vendors)
{
    std::map<std::string, VendorFinanceSummary> result;
    for (const auto& [number, documents] : finance::read_vendor_documents(store)) {
        auto& summary = result[trimmed(number)];
        summary.incoming_docs_count_total += documents.total;
        summary.incoming_docs_unlinked_count += documents.unlinked;
    }
    const auto payments = finance::read_unmatched_payments(store);
    for (const auto& vendor : vendors) {
        const auto iban = finance::normalize_bank_match_iban(vendor.iban);
        const auto found = iban.empty() ? payments.end() : payments.find(iban);
        if (found == payments.end())
            continue;
        auto& summary = result[trimmed(vendor.vendor_number)];
        summary.unmatched_bank_tx_count += found->second.count;
        summary.last_bank_tx_date = std::max(summary.last_bank_tx_date, found->second.last_date);
    }
    return result;
}

template <class Summary>
Summary find_summary(const std::map<std::string, Summary>& summaries, const std::string& number)
{
    const auto found = summaries.find(trimmed(number));
    return found == summaries.end() ? Summary() : found->second;
}

std::string marker(std::initializer_list<std::pair<const char*, int>> counts)
{
    std::vector<std::string> parts;
    for (const auto& [label, count] : counts)
        if (count > 0)
            parts.push_back(fmt::format("{}:{}", label, count));
    return text_or(join(parts, " | "), "—");
}

}

CustomerFinanceSummary ContactFigures::customer(const std::string& number) const
{
    return find_summary(customers, number);
}

VendorFinanceSummary ContactFigures::vendor(const std::string& number) const
{
    return find_summary(vendors, number);
}

ContactFigures read_contact_figures(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const parties::Vendor> vendors, Date today)
{
    return {read_customer_figures(store, repository, today), read_vendor_figures(store, vendors)};
}

std::string finance_marker(const CustomerFinanceSummary& summary)
{
    return marker(
        {{"OP", summary.open_items_count}, {"ÜF", summary.overdue_count}, {"M", summary.max_dunning_level}});
}

std::string finance_marker(const VendorFinanceSummary& summary)
{
    return marker({{"Belege unverknüpft", summary.incoming_docs_unlinked_count},
        {"Bank-TX offen", summary.unmatched_bank_tx_count}});
}

}
