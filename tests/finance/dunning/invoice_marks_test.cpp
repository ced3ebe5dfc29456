/*
 * Runs a table of stage, block and payment status through dunning_code(): stage 5 is shown as D3,
 * payment closes an invoice only if it was dunned, and a block outranks both with STOP.
 */
#include "finance/dunning/invoice_marks.h"

#include <gtest/gtest.h>

namespace orvedo::finance {

TEST(InvoiceMark, ADunnedInvoiceIsClosedByItsPayment)
{
    struct {
        int stage;
        bool blocked;
        PaymentStatus payment;
        std::string code;
    } cases[] = {{0, false, PaymentStatus::overdue, "—"}, {1, false, PaymentStatus::overdue, "D1"},
        {5, false, PaymentStatus::partial, "D3"}, {2, false, PaymentStatus::paid, "CLOSED"},
        {0, false, PaymentStatus::paid, "—"}, {2, true, PaymentStatus::paid, "STOP"}};
    for (const auto& [stage, blocked, payment, code] : cases)
        EXPECT_EQ((InvoiceMark{.payment = payment, .dunning = {stage, blocked, ""}}.dunning_code()), code);
}

}
