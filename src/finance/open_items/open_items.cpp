#include "finance/open_items/open_items.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_links.h"
#include "foundation/text.h"
#include "sales/document/document_list.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

constexpr std::array CODES = {"OPEN", "PARTIAL", "PAID", "OVERDUE"};

// A cent may be missing or too much: 99.99 of 100.00 is paid.
constexpr long long TOLERANCE = 1;

using sales::is_refund;

long long due_cents(const sales::ArchiveRow& row)
{
    const auto due = std::llround(row.amount_due * 100);
    return is_refund(row) ? std::abs(due) : std::max(0LL, due);
}

const std::string& id_of(const sales::ArchiveRow& row)
{
    return row.id.empty() ? row.number : row.id;
}

bool is_open_item(const sales::ArchiveRow& row)
{
    return (row.status == sales::DocumentStatus::FINAL || row.status == sales::DocumentStatus::DRAFT)
        && !is_refund(row);
}

PaymentStatus status_of(long long due, long long allocated)
{
    if (allocated >= due - TOLERANCE)
        return PaymentStatus::paid;
    return allocated > TOLERANCE ? PaymentStatus::partial : PaymentStatus::open;
}

bool is_iso(std::string_view date)
{
    return date.size() == 10 && date[4] == '-' && date[7] == '-';
}

// Tells which days are over. Long lists are nearly all in ISO form, where the texts compare as the days do.
class PastDays {
public:
    explicit PastDays(Date today) : today_(today), iso_(to_iso(today)) { }

    bool contain(const std::string& due_date) const
    {
        const auto text = std::string_view(due_date).substr(0, 10);
        if (is_iso(text))
            return text < iso_;
        const auto date = parse_date(text);
        return date && *date < today_;
    }

private:
    Date today_;
    std::string iso_;
};

bool contains(std::string_view text, std::string_view part)
{
    return to_lower(text).find(part) != std::string::npos;
}

// What is due and what has come in, in cents.
struct Sum {
    long long due;
    long long allocated;
};

// Credit notes and cancellations lower the invoices that they name.
void set_off_refunds(std::span<const sales::ArchiveRow> invoices, std::vector<Sum>& sums)
{
    std::unordered_map<std::string_view, size_t> numbers;
    for (size_t refund = 0; refund < invoices.size(); ++refund) {
        const auto& lowers = invoices[refund].preceding_number;
        if (lowers.empty() || !is_refund(invoices[refund]))
            continue;
        if (numbers.empty())
            for (size_t place = 0; place < invoices.size(); ++place)
                if (!is_refund(invoices[place]))
                    numbers.try_emplace(invoices[place].number, place);
        const auto named = numbers.find(lowers);
        if (named == numbers.end())
            continue;
        // What was still owed is set off; only the rest has to be paid back.
        auto& lowered = sums[named->second];
        const auto credit = sums[refund].due;
        sums[refund].due -= std::clamp(lowered.due - lowered.allocated, 0LL, credit);
        lowered.due = std::max(0LL, lowered.due - credit);
    }
}

// In the order of the invoices.
std::vector<InvoicePayment> payments_of(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices, Date today)
{
    const auto flow = money_flow_of_invoices(store);
    std::vector<Sum> sums;
    sums.reserve(invoices.size());
    for (const auto& row : invoices) {
        const auto found = flow.find(id_of(row));
        const auto money = found == flow.end() ? 0 : found->second;
        sums.push_back({due_cents(row), std::max(0LL, money && is_refund(row) ? -money : money)});
    }
    set_off_refunds(invoices, sums);

    const PastDays past(today);
    std::vector<InvoicePayment> payments;
    payments.reserve(invoices.size());
    for (size_t place = 0; place < invoices.size(); ++place) {
        const auto [due, allocated] = sums[place];
        auto status = status_of(due, allocated);
        if (status != PaymentStatus::paid && is_open_item(invoices[place])
            && past.contain(invoices[place].due_date))
            status = PaymentStatus::overdue;
        payments.push_back({Decimal::from_cents(due), Decimal::from_cents(allocated), status});
    }
    return payments;
}

}

const char* payment_code(PaymentStatus status)
{
    return CODES[static_cast<size_t>(status)];
}

InvoicePayments read_invoice_payments(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices, Date today)
{
    auto found = payments_of(store, invoices, today);
    InvoicePayments payments;
    payments.reserve(invoices.size());
    for (size_t place = 0; place < invoices.size(); ++place)
        payments.try_emplace(id_of(invoices[place]), std::move(found[place]));
    return payments;
}

std::vector<OpenItem> list_open_items(const database::SQLiteStore& store,
    std::vector<sales::ArchiveRow> invoices, const OpenItemFilter& filter, Date today)
{
    auto payments = payments_of(store, invoices, today);
    const auto search = to_lower(filter.search);
    const auto customer_number = trimmed(filter.customer_number);
    std::vector<OpenItem> items;
    for (size_t place = 0; place < invoices.size(); ++place) {
        auto& row = invoices[place];
        if (!is_open_item(row))
            continue;
        const auto status = payments[place].status;
        if (!filter.status.empty() && std::ranges::find(filter.status, status) == filter.status.end())
            continue;
        if (!customer_number.empty() && trimmed(row.customer_number) != customer_number)
            continue;
        if (!search.empty() && !contains(row.number, search) && !contains(row.customer, search))
            continue;
        items.push_back({id_of(row), std::move(row.number), std::move(row.customer),
            std::move(row.customer_number), std::move(row.date), std::move(row.due_date),
            std::move(row.currency), std::move(payments[place])});
    }
    return items;
}

std::vector<OpenItem> OpenItems::list(const OpenItemFilter& filter, Date today) const
{
    std::vector<sales::ArchiveRow> invoices;
    try {
        invoices = repository_.list_invoices_for_archive_strict();
    } catch (const std::exception& error) {
        throw OpenItemsError(fmt::format("Open Items cannot be computed: {}", error.what()));
    }
    return list_open_items(store_, std::move(invoices), filter, today);
}

std::optional<OpenItem> OpenItems::find(const std::string& id, Date today) const
{
    for (auto& item : list({}, today))
        if (item.id == id)
            return std::move(item);
    return std::nullopt;
}

database::Records OpenItems::linked_transactions(const std::string& id) const
{
    return BankLinks(store_).list_bank_transactions_for_target(TARGET_TYPE_OUTGOING_INVOICE, id);
}

}
