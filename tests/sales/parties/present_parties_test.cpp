/*
 * Checks where the details of a document's company are taken from. The same company gets a
 * different IBAN in the database and in the preset, so the IBAN found tells the source. With a
 * store of one's own the named preset wins if it belongs to the document's company, and with a
 * shared store the database does.
 */
#include "sales/parties/present_parties.h"

#include "foundation/legacy/core_files.h"
#include "parties/companies.h"
#include "support/store_fixture.h"

namespace orvedo::sales {

using PresentParties = database::StoreTest;

TEST_F(PresentParties, APresetComesBeforeTheDatabase)
{
    parties::Companies companies(store_);
    companies.upsert_company({.name = "Nord GmbH", .iban = "nord:iban"});
    companies.upsert_company({.name = "Süd GmbH", .iban = "süd:iban"});
    write_suppliers({{{"profile_name", "Standard"}, {"name", "Nord GmbH"}, {"iban", "preset:iban"}}});
    PartyForms document;
    fill_company(document, {.name = "Nord GmbH"});
    document.seller_profile = "Standard";
    const auto found = present_company(&store_, document);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->form.iban, "preset:iban");
    // The details come from the preset, but the id is still that of the database record.
    EXPECT_EQ(found->id, companies.get_company_profile("Nord GmbH")->company_profile_id);
    document.company.name = "Süd GmbH"; // the profile was another company's then
    EXPECT_EQ(present_company(&store_, document)->form.iban, "süd:iban");

    const database::SQLiteStore team(store_.db_path(), {.shared_mode = true});
    document.company.name = "Nord GmbH";
    EXPECT_EQ(present_company(&team, document)->form.iban, "nord:iban") << "a colleague may have changed it";
    // The profile's name alone leads to Nord GmbH, and its details again come from the shared
    // database.
    EXPECT_EQ(present_company(&team, {.name = "Standard"})->form.iban, "nord:iban");
}

}
