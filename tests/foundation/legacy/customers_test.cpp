/*
 * Checks that saving, removing and restoring customers keeps records apart by name and number,
 * while removal and restoring go by name alone. The manager returns the changed configuration and
 * also hands it to the callback, which is how the state after restoring is seen.
 */
#include "foundation/legacy/customers.h"

#include "foundation/legacy/core_files.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {

TEST(LegacyCustomers, DeletedOnesComeBackWithAllOfTheirName)
{
    const test::TemporaryAppData app_data;
    Json saved;
    CustomerManager customers({{"firma", "bleibt"}}, [&](const Json& config) { saved = config; });
    customers.persist({{"name", "Müller"}, {"customer_number", "1"}});
    customers.persist({{"name", "Müller"}, {"customer_number", "2"}});
    // The name differs only in case and a blank and the number is the same, so this updates the
    // second record and the count stays at 2.
    const Json all = customers.persist({{"name", " MÜLLER"}, {"customer_number", "2"}, {"city", "Ulm"}});
    EXPECT_EQ(all["kunden"].size(), 2u);
    customers.persist({{"name", "Müller"}, {"customer_number", "2"}});

    EXPECT_TRUE(customers.remove("Müller")["kunden"].empty());
    EXPECT_EQ(CustomerManager::load_deleted()["kunden"].size(), 2u);
    customers.restore("Müller");
    EXPECT_EQ(saved["kunden"].size(), 2u);
    // Settings that have nothing to do with customers must survive each rewrite of the
    // configuration.
    EXPECT_EQ(saved["firma"], "bleibt");
    EXPECT_TRUE(CustomerManager::load_deleted()["kunden"].empty());
}

}
