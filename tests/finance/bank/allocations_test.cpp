#include "finance/bank/allocations.h"

#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

TEST_F(FinanceTest, PaymentsWithoutDocumentAreCountedByReceiver)
{
    book(-10, {{"counterparty_iban", "DE02 1203 0000 0000 2020 51"}, {"booking_date", "2026-03-01"}});
    book(-20, {{"counterparty_iban", "de02120300000000202051"}, {"booking_date", "2026-03-09"}});
    const auto covered = book(-119.7, {{"counterparty_iban", "DE02120300000000202051"}});
    for (const char* document : {"a", "b", "c"})
        BankLinks(store_).create_bank_tx_link(covered, document, 39.9, TARGET_TYPE_INCOMING_DOC);
    book(30, {{"counterparty_iban", "DE02120300000000202051"}});
    const auto payments = read_unmatched_payments(store_);
    ASSERT_EQ(payments.size(), 1u);
    EXPECT_EQ(payments.at("DE02120300000000202051").count, 2);
    EXPECT_EQ(payments.at("DE02120300000000202051").last_date, "2026-03-09");
}

}
}
