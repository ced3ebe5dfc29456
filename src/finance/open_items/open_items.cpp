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

bool is_past(const std::string& due_date, Date today)
{
    const auto date = parse_date(std::string_view(due_date).substr(0, 10));
    return date && *date < today;
}

bool contains(std::string_view text, std::string_view part)
{
    return to_lower(text).find(part) != std::string::npos;
}

}

const char* payment_code(PaymentStatus status)
{
    return CODES[static_cast<size_t>(status)];
}

InvoicePayments read_invoice_payments(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices, Date today)
{
    const auto flow = money_flow_of_invoices(store);
    const auto received = [&](const std::string& id) {
        const auto found = flow.find(id);
        return found == flow.end() ? 0 : found->second;
    };

    struct Sum {
        long long due;
        long long allocated;
    };
    std::unordered_map<std::string, Sum> sums;
    sums.reserve(invoices.size());
    std::unordered_map<std::string_view, const sales::ArchiveRow*> numbers;
    std::vector<const sales::ArchiveRow*> refunds;
    for (const auto& row : invoices) {
        const auto money = received(id_of(row));
        sums.try_emplace(id_of(row), due_cents(row), std::max(0LL, is_refund(row) ? -money : money));
        if (is_refund(row))
            refunds.push_back(&row);
        else
            numbers.try_emplace(row.number, &row);
    }
    for (const auto* row : refunds) {
        const auto named = numbers.find(row->preceding_number);
        if (row->preceding_number.empty() || named == numbers.end())
            continue;
        // What was still owed is set off; only the rest has to be paid back.
        auto& refund = sums.at(id_of(*row));
        auto& lowered = sums.at(id_of(*named->second));
        const auto set_off = std::clamp(lowered.due - lowered.allocated, 0LL, refund.due);
        lowered.due = std::max(0LL, lowered.due - refund.due);
        refund.due -= set_off;
    }

    InvoicePayments payments;
    payments.reserve(invoices.size());
    for (const auto& row : invoices) {
        const auto& sum = sums.at(id_of(row));
        auto status = status_of(sum.due, sum.allocated);
        if (status != PaymentStatus::paid && is_open_item(row) && is_past(row.due_date, today))
            status = PaymentStatus::overdue;
        payments.try_emplace(id_of(row),
            InvoicePayment{Decimal::from_cents(sum.due), Decimal::from_cents(sum.allocated), status});
    }
    return payments;
}

std::vector<OpenItem> OpenItems::list(const OpenItemFilter& filter, Date today) const
{
    std::vector<sales::ArchiveRow> invoices;
    try {
        invoices = repository_.list_invoices_for_archive_strict();
    } catch (const std::exception& error) {
        throw OpenItemsError(fmt::format("Open Items cannot be computed: {}", error.what()));
    }
    auto payments = read_invoice_payments(store_, invoices, today);
    const auto search = to_lower(filter.search);
    const auto customer_number = trimmed(filter.customer_number);
    std::vector<OpenItem> items;
    for (auto& row : invoices) {
        if (!is_open_item(row))
            continue;
        // Taken out, so that an id that turns up again is no second debt.
        auto payment = payments.extract(id_of(row));
        if (payment.empty())
            continue;
        const auto status = payment.mapped().status;
        if (!filter.status.empty() && std::ranges::find(filter.status, status) == filter.status.end())
            continue;
        if (!customer_number.empty() && trimmed(row.customer_number) != customer_number)
            continue;
        if (!search.empty() && !contains(row.number, search) && !contains(row.customer, search))
            continue;
        items.push_back({std::move(payment.key()), std::move(row.number), std::move(row.customer),
            std::move(row.customer_number), std::move(row.date), std::move(row.due_date),
            std::move(row.currency), std::move(payment.mapped())});
    }
    return items;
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
