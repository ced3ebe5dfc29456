/*
 * Checks which number next_free_number hands out, given what the database and the copies beside it
 * already hold. Each test builds a NumberingContext, puts documents in place and asks again, so an
 * expected number depends on the stores before it. The last part of a number is the stage, and
 * that is what counts on.
 */
#include "sales/steps/free_number.h"

#include "sales/files/document_files.h"
#include "sales/files/team_checkout_journal.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

class FreeNumber : public testing::Test {
protected:
    void store(const char* type, const std::string& number)
    {
        Json document = {{"meta", {{"doc_type", type}}}, {"doc", {{"document_number", number}}}};
        repository_.save_document_snapshot(document);
    }

    test::TemporaryAppData data_;
    SalesRepository repository_;
};

TEST_F(FreeNumber, GoesOnFromTheHighestStoredOne)
{
    NumberingContext context{"offer", "K7", "", "", "2025-03-07", "", {}};
    EXPECT_EQ(next_free_number(repository_, context), "AN-2025-K7-1");
    store("OFFER", "AN-2025-K7-270"); // by another workstation, whose counters are not ours
    // K71 starts with the same characters as K7 but is another customer, so its 900 must not
    // count: 270 + 1 gives 271.
    store("OFFER", "AN-2025-K71-900");
    EXPECT_EQ(next_free_number(repository_, context), "AN-2025-K7-271");
}

// The office counts on meanwhile.
TEST_F(FreeNumber, EndsWithAMarkInATeamCheckout)
{
    NumberingContext context{"invoice", "K7", "", "", "2025-03-07", "", {}};
    // It opens the same database as repository_; the journal is what makes its numbers end in -M.
    const SalesRepository checkout({.db_path = repository_.db_path(),
        .checkout_journal = std::make_shared<TeamCheckoutJournal>(data_.scratch() / "checkout_state.json")});
    store("INVOICE", "RE-2025-K7-01");
    EXPECT_EQ(next_free_number(checkout, context), "RE-2025-K7-02-M");
    store("INVOICE", "RE-2025-K7-02-M");
    EXPECT_EQ(next_free_number(checkout, context), "RE-2025-K7-03-M");
    EXPECT_EQ(next_free_number(repository_, context), "RE-2025-K7-03") << "back at the office";
}

TEST_F(FreeNumber, AnInvoiceCountsTheStagesOfItsJob)
{
    NumberingContext context{"invoice", "K7", "", "", "2025-03-07", "", {}};
    EXPECT_EQ(next_free_number(repository_, context), "RE-2025-K7-01");
    store("INVOICE", "RE-2025-K7-01");
    EXPECT_EQ(next_free_number(repository_, context), "RE-2025-K7-02");
    // A number handed in is kept with its three digits, as it fits the year and customer and lies
    // above the stored stage 1.
    EXPECT_EQ(next_free_number(repository_, context, "RE-2025-K7-004"), "RE-2025-K7-004");
    // Each breaks the pattern in one way: no prefix, another year, another customer, an extra
    // part.
    for (const auto* other : {"2026001234", "RE-2024-K7-40", "RE-2025-K71-50", "RE-2025-K7-T9-60"})
        EXPECT_EQ(next_free_number(repository_, context, other), "RE-2025-K7-02") << other;
}

// A restored backup knows nothing of them.
TEST_F(FreeNumber, IsNoneThatOnlyACopyHoldsUnlessItIsADraft)
{
    const DocumentFiles copies(repository_.db_path());
    const auto copy = [&](const std::string& number, const char* status) {
        copies.write("INVOICE", number, {{"doc_id", number}, {"meta", {{"status", status}}}});
    };
    for (int stage = 1; stage <= 60; ++stage)
        copy(fmt::format("RE-2025-K7-{:02}", stage), "FINAL");
    copy("RE-2025-K7-61", "DRAFT");
    NumberingContext context{"invoice", "K7", "", "", "2025-03-07", "", {}};
    EXPECT_EQ(next_free_number(repository_, context), "RE-2025-K7-61");
    // Stages compare by value, so 060 is taken by the copy of 60; 061 keeps the width, and the
    // draft copy of 61 does not block it.
    EXPECT_EQ(next_free_number(repository_, context, "RE-2025-K7-060"), "RE-2025-K7-061");
    EXPECT_FALSE(repository_.document_exists("INVOICE", "RE-2025-K7-61"));
    EXPECT_TRUE(repository_.document_exists("INVOICE", "RE-2025-K7-60"));
    // The generator repeats a taken number for ever, so the search has to give up with nullopt.
    EXPECT_EQ(repository_.first_free_number("INVOICE", [] { return "RE-2025-K7-60"; }), std::nullopt);
}

}
