#include "sales/store/invoice_claims.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"

namespace orvedo::sales {

namespace {

// A part of a payment in another currency lowers nothing.
std::vector<Payment> payments_in(
    const std::string& currency, std::span<const finance::LinkedPayment> linked, std::string_view last_day)
{
    std::vector<Payment> payments;
    for (const auto& [paid_in, day, cents, is_whole, reopens] : linked) {
        const bool is_foreign = paid_in != finance::currency_or_euro(currency);
        if ((last_day.empty() || day <= last_day) && (is_whole || !is_foreign))
            payments.push_back({day, cents, is_foreign, reopens});
    }
    return payments;
}

}

MoneyReceived read_money_received(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices, std::string_view last_day)
{
    const auto linked = finance::LinkedPayments::read(store, finance::TARGET_TYPE_OUTGOING_INVOICE);
    MoneyReceived received;
    for (const auto& row : invoices)
        if (const auto payments = linked.list(document_id(row)); !payments.empty())
            received.emplace(document_id(row), payments_in(row.currency, payments, last_day));
    return received;
}

}
