/*
 * Gives one vendor six documents in turn and checks after each how many read_vendor_documents()
 * counts as unlinked.
 */
#include "finance/incoming/vendor_documents.h"

#include "einvoice/incoming/incoming_documents.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

TEST_F(FinanceTest, ADocumentCountsAsLinkedWhenPaymentsCoverIt)
{
    // A cent may be missing: 118.99 covers 119.00, but 118.98 does not. The payable amount goes
    // before the gross, so 100 covers f, and d has no amount to cover.
    struct {
        const char* id;
        Json gross;
        Json payable;
        double linked;
        bool unlinked;
    } const cases[] = {{"a", 119.0, nullptr, 119.0, false}, {"b", 119.0, nullptr, 118.99, false},
        {"c", 119.0, nullptr, 118.98, true}, {"d", nullptr, nullptr, 0, false}, {"e", 5.0, nullptr, 0, true},
        {"f", 119.0, 100.0, 100.0, false}};
    int unlinked = 0;
    for (const auto& item : cases) {
        einvoice::IncomingDocuments(store_).upsert_incoming_document({{"id", item.id},
            {"vendor_number", "L-1"}, {"amount_gross", item.gross}, {"amount_payable", item.payable}});
        if (item.linked > 0)
            BankLinks(store_).create_bank_tx_link(book(-item.linked), item.id, item.linked, "INCOMING");
        // Adds 0 or 1, since the vendor keeps the documents of earlier rows.
        unlinked += item.unlinked;
        const auto vendor = read_vendor_documents(store_).at("L-1");
        EXPECT_EQ(vendor.unlinked, unlinked) << item.id;
    }
    EXPECT_EQ(read_vendor_documents(store_).at("L-1").total, 6);
    // +119 cancels the earlier -119, so a is uncovered again.
    BankLinks(store_).create_bank_tx_link(book(119), "a", 119, "INCOMING");
    EXPECT_EQ(read_vendor_documents(store_).at("L-1").unlinked, unlinked + 1) << "the payment came back";
}

}
}
