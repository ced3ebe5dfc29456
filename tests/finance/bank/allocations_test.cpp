/*
 * Checks how bank transactions are set against the documents linked to them. One test counts
 * outgoing payments without a document by receiver, the other follows the state of a single
 * transaction as links are added. Both read the lists anew from the store after booking, so they
 * show what is stored.
 */
#include "finance/bank/allocations.h"

#include "finance/bank/transaction_list.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

TEST_F(FinanceTest, PaymentsWithoutDocumentAreCountedByReceiver)
{
    book(-10, {{"counterparty_iban", "DE02 1203 0000 0000 2020 51"}, {"booking_date", "2026-03-01"}});
    // Spaces and case of an IBAN do not matter, so this payment counts for the same receiver as
    // the one before.
    book(-20, {{"counterparty_iban", "de02120300000000202051"}, {"booking_date", "2026-03-09"}});
    // Three links of 39.90 cover 119.70 completely, so this payment drops out of the count. The
    // comparison has to survive sums of doubles that are not exact.
    const auto covered = book(-119.7, {{"counterparty_iban", "DE02120300000000202051"}});
    for (const char* document : {"a", "b", "c"})
        BankLinks(store_).create_bank_tx_link(covered, document, 39.9, TARGET_TYPE_INCOMING_DOC);
    // Incoming money from the same IBAN is no payment and must not raise the count.
    book(30, {{"counterparty_iban", "DE02120300000000202051"}});
    const auto payments = read_unmatched_payments(store_);
    ASSERT_EQ(payments.size(), 1u);
    EXPECT_EQ(payments.at("DE02120300000000202051").count, 2);
    EXPECT_EQ(payments.at("DE02120300000000202051").last_date, "2026-03-09");
}

TEST_F(FinanceTest, ATransactionIsListedWithWhatIsLinkedOfIt)
{
    const auto id = book(-119.7, {{"purpose", "Miete"}, {"booking_date", "2026-03-21"}});
    // Booked later and ignored; it must not take the first place in the list, which the checks
    // below read.
    book(5, {{"status", "IGNORED"}});
    const auto state
        = [&] { return std::string(link_state_text(link_state(list_transactions(store_).at(0)))); };
    EXPECT_EQ(state(), "Unzugeordnet");
    BankLinks(store_).create_bank_tx_link(id, "a", 39.9);
    BankLinks(store_).create_bank_tx_link(id, "b", 39.9);
    EXPECT_EQ(state(), "Teilzugeordnet");
    BankLinks(store_).create_bank_tx_link(id, "c", 39.9);
    EXPECT_EQ(state(), "Zugeordnet");
    // 119.70 is linked of 119.71, and a difference of one cent still counts as fully linked.
    run("UPDATE bank_transactions SET amount = -119.71 WHERE id = ?", {id});
    EXPECT_EQ(state(), "Zugeordnet") << "a cent is missing";
    const auto row = list_transactions(store_, profile_).at(0);
    EXPECT_EQ(row.id, id);
    EXPECT_EQ(row.purpose, "Miete");
    EXPECT_EQ(row.currency, "EUR");
    EXPECT_EQ(list_transactions(store_, profile_ + 1).size(), 0u);
}

}
}
