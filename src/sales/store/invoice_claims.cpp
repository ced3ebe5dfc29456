#include "sales/store/invoice_claims.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"
#include "foundation/decimal.h"
#include "foundation/time.h"

#include <algorithm>

namespace orvedo::sales {

using finance::LinkedPayments;

namespace {

const std::string& id_of(const ArchiveRow& row)
{
    return row.id.empty() ? row.number : row.id;
}

MoneyReceived money_received(const LinkedPayments& payments, std::span<const ArchiveRow> invoices)
{
    MoneyReceived received;
    std::vector<size_t> settled;
    for (size_t place = 0; place < invoices.size(); ++place) {
        if (!payments.has(id_of(invoices[place])))
            continue;
        const auto money = payments.of(id_of(invoices[place]), invoices[place].currency);
        received[id_of(invoices[place])] = money.cents;
        if (money.settles)
            settled.push_back(place);
    }
    // A payment in another currency is worth what was open.
    if (!settled.empty()) {
        const auto worths = read_invoice_worths(invoices, received).invoices;
        for (const auto place : settled)
            received[id_of(invoices[place])] += worths[place].open();
    }
    return received;
}

// Who has paid in time less the discount that the invoice states has paid. Money needs a few days from one
// bank to the other.
bool took_cash_discount(const ArchiveRow& row, const InvoiceWorth& worth, const LinkedPayments& payments)
{
    constexpr int DAYS_OF_THE_BANK = 3;
    constexpr long long TOLERANCE = 1; // cents
    const auto issued = row.cash_discounts.empty() || worth.due <= 0 || worth.paid <= 0
        ? std::nullopt
        : parse_date(std::string_view(row.date).substr(0, 10));
    return issued && std::ranges::any_of(row.cash_discounts, [&](const CashDiscount& discount) {
        const auto last_day = to_iso(add_days(*issued, discount.days + DAYS_OF_THE_BANK));
        const auto late = payments.of(id_of(row), row.currency).cents
            - payments.of(id_of(row), row.currency, last_day).cents;
        const auto deducted = Decimal::from_cents(worth.due).percent(Decimal::from_double(discount.percent));
        return worth.paid - late >= worth.due - deducted.rounded().to_cents() - TOLERANCE;
    });
}

}

MoneyReceived read_money_received(const database::SQLiteStore& store, std::span<const ArchiveRow> invoices)
{
    return money_received(LinkedPayments::read(store, finance::TARGET_TYPE_OUTGOING_INVOICE), invoices);
}

std::vector<InvoiceWorth> read_invoice_claims(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices)
{
    const auto payments = LinkedPayments::read(store, finance::TARGET_TYPE_OUTGOING_INVOICE);
    auto worths = read_invoice_worths(invoices, money_received(payments, invoices)).invoices;
    for (size_t place = 0; place < invoices.size(); ++place)
        if (auto& worth = worths[place];
            worth.open() > 0 && took_cash_discount(invoices[place], worth, payments))
            worth.due = worth.paid;
    return worths;
}

}
