/*
 * Checks the store that keeps the current invoice, its snapshots, customers and companies as JSON
 * files. The company file lies beside the session file, which lets a test write it directly and
 * then read it through the store.
 */
#include "sales/legacy/json_store.h"

#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales::legacy {
namespace {

using namespace std::chrono_literals;

class JsonStoreTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    std::filesystem::path session = app_data.scratch() / "session/current_invoice.json";
    // Built from the two members above, so it must stay below them.
    JSONStore store{session, app_data.scratch() / "snapshots"};
};

TEST_F(JsonStoreTest, KeepsTheCurrentInvoiceWithItsTotals)
{
    EXPECT_FALSE(store.load_current_invoice());
    Invoice invoice{.invoice_number = "RE/1", .invoice_date = 2026y / 1 / 31};
    invoice.customer.name = "Käufer";
    invoice.supplier.name = "Firma";
    invoice.items
        = {{.description = "Stunde", .quantity = 3, .unit_price = 19.99, .allowances = {{.amount = 5}}}};
    store.save_current_invoice(invoice);
    const auto loaded = store.load_current_invoice();
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->customer.name, "Käufer");
    // The test computes no totals itself: 3 * 19.99 - 5 = 54.97.
    EXPECT_EQ(loaded->subtotal, 54.97);
    EXPECT_EQ(loaded->items.at(0).allowances.at(0).amount, 5);

    const auto name
        = std::filesystem::path(store.snapshot_invoice(invoice, " Stand 1/2 ")).filename().string();
    // The first 15 characters are left out of the comparison. The slash of the number becomes an
    // underscore, the one in the label vanishes.
    EXPECT_EQ(name.substr(15), "_RE_1_Stand_12.json");
    EXPECT_EQ(store.list_snapshots(), std::vector{name});
}

TEST_F(JsonStoreTest, OneCustomerPerNumberInAnyCase)
{
    store.upsert_customer({.customer_number = "K-1", .name = "Alt"});
    store.upsert_customer({.customer_number = " k-1 ", .name = "Neu"});
    store.upsert_customer({.name = "Ohne"});
    store.upsert_customer({.name = "Ohne"});
    // "K-1" and " k-1 " are one entry, but each customer without a number is his own: 1 + 2 = 3.
    EXPECT_EQ(store.list_customers().size(), 3u);
    EXPECT_EQ(store.find_customer("K-1")->name, "Neu");
    // A blank number must not find one of those without a number.
    EXPECT_FALSE(store.find_customer(" "));
}

TEST_F(JsonStoreTest, ReadsBothProfileLayoutsAndNeverReplacesADamagedFile)
{
    const auto file = session.parent_path() / "supplier.json";
    test::write_text(file, R"({"name": "Einzeln"})");
    EXPECT_EQ(store.get_company()->name, "Einzeln");
    test::write_text(file, R"({"suppliers": []})");
    store.upsert_company({.name = "A", .profile_name = "Eins"});
    store.upsert_company({.name = "B", .profile_name = "Zwei"});
    store.delete_company(" EINS ");
    ASSERT_EQ(store.list_companies().size(), 1u);
    EXPECT_EQ(store.get_company()->name, "B");
    // Unreadable content makes the change throw before anything is written, so the file keeps its
    // bytes.
    test::write_text(file, "{");
    EXPECT_THROW(store.upsert_company({.name = "C"}), std::runtime_error);
    EXPECT_EQ(test::read_text(file), "{");
}

}
}
