/*
 * Checks that the dunning state of an invoice is put together from its case row and its logged
 * letters, either of which is enough for the invoice to be known.
 */
#include "finance/dunning/dunning_cases.h"

#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

TEST_F(FinanceTest, ADunnedInvoiceIsKnownByItsCaseAndItsLetters)
{
    // Only 0012 has a stored invoice; the other two are known from dunning rows alone.
    save(invoice("0012", 119));
    run("INSERT INTO dunning_cases (invoice_id, stage, blocked, last_generated_at) VALUES ('0012', 2, 1,"
        " '2026-03-01'), ('RE-3', 1, 0, '2026-04-01')");
    run("INSERT INTO dunning_events (invoice_id, stage, action, created_at) VALUES"
        " ('0012', 1, 'GENERATED', '2026-02-01 10:00:00'), ('0012', 2, 'GENERATED', '2026-03-02 10:00:00'),"
        " ('RE-4', 1, 'GENERATED', '2026-05-01 10:00:00')");
    const auto states = read_dunning_states(store_);
    ASSERT_EQ(states.size(), 3u);
    EXPECT_EQ(states.at("0012").stage, 2);
    EXPECT_TRUE(states.at("0012").blocked);
    // The later date wins: the letter of March 2 over the March 1 in the case.
    EXPECT_EQ(states.at("0012").last_date, "2026-03-02");
    EXPECT_EQ(states.at("RE-3").last_date, "2026-04-01");
    // A letter without a case leaves the stage at 0.
    EXPECT_EQ(states.at("RE-4").stage, 0);
}

}
}
