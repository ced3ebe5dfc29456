/*
 * Works out the short codes that a list shows for an invoice's payment and dunning.
 * read_invoice_marks reads payments and dunning states separately and merges them by id, so that a
 * failure of one leaves the other's marks in place. The methods of InvoiceMark derive their codes
 * from the merged values, and cancelling or blocking goes before the ordinary code.
 */
#include "finance/dunning/invoice_marks.h"

#include "finance/dunning/dunning_rules.h"
#include "foundation/log.h"
#include "sales/document/lifecycle.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

const Logger LOG("invoice_marks");

// Above LAST_STAGE, which is 4, so that blocked cases sort behind the others.
constexpr int BLOCKED_LAST = 99;

template <class Read>
auto read_or_nothing(const char* what, const Read& read) -> decltype(read())
{
    try {
        return read();
    } catch (const std::exception& error) {
        // A failed read ends up in the log and as an empty result of the same type that `read`
        // returns.
        LOG.warning("{} nicht gelesen: {}", what, error.what());
        return {};
    }
}

}

std::string InvoiceMark::shown_status(const std::string& status) const
{
    return is_cancelled ? sales::DocumentStatus::CANCELED : status;
}

const char* InvoiceMark::payment_mark() const
{
    switch (payment) {
    case PaymentStatus::paid:
        return is_cancelled ? "—" : "PAID"; // nobody had to
    case PaymentStatus::partial:
        return "PART";
    case PaymentStatus::overdue:
        return "OVER";
    case PaymentStatus::open:
        break;
    }
    return "OPEN";
}

const char* InvoiceMark::dunning_code() const
{
    constexpr const char* STAGES[] = {"—", "D1", "D2", "D3"};
    static_assert(std::size(STAGES) == OWN_STAGES + 1);
    if (dunning.blocked)
        return "STOP";
    if (dunning.stage > 0 && payment == PaymentStatus::paid)
        return "CLOSED";
    // Stage 4 shows as "D3" too, though dunning_order still sorts it behind stage 3.
    return STAGES[std::clamp(dunning.stage, 0, OWN_STAGES)];
}

int InvoiceMark::dunning_order() const
{
    return dunning.blocked ? BLOCKED_LAST : std::max(dunning.stage, 0);
}

InvoiceMarks read_invoice_marks(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices)
{
    const auto payments
        = read_or_nothing("Zahlungen", [&] { return read_invoice_payments(store, invoices); });
    const auto states = read_or_nothing("Mahnstände", [&] { return read_dunning_states(store); });
    InvoiceMarks marks;
    marks.reserve(payments.size());
    for (const auto& [id, payment] : payments)
        marks[id] = {payment.status, payment.is_cancelled, {}};
    // An id without a payment entry gets a new mark here, which counts as open. The result can
    // therefore hold more ids than `payments`.
    for (const auto& [id, state] : states)
        marks[id].dunning = state;
    return marks;
}

}
