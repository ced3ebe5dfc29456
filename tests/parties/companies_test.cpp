/*
 * Checks how company profiles are stored, found, renamed, deleted and restored. Profiles go
 * through upsert_company and are read back by name, by number or by both, as a document refers to
 * them. Names are the delicate part: they may differ in capitals alone, change over time, be given
 * to a second company or occur twice. Some tests write to the suppliers table directly to reach
 * states that the interface would not produce. Changes that matter for payments and identity are
 * also looked up in the audit trail.
 */
#include "parties/companies.h"

#include "support/store_fixture.h"

namespace orvedo::parties {
namespace {

using database::texts;

class CompaniesTest : public database::StoreTest {
protected:
    Companies companies_{store_};
};

TEST(Company, TravelsAsJsonWithForeignMembers)
{
    // The JSON says "register" where the struct says commercial_register, and 1 counts as true.
    // The colour belongs to no known field, yet it has to survive the way there and back. A
    // missing country becomes DE, and a missing name is refused.
    const Json record
        = {{"name", "Muster GmbH"}, {"register", "HRB 1"}, {"small_business", 1}, {"colour", "red"}};
    const auto company = company_from_json(record);
    EXPECT_EQ(company.commercial_register, "HRB 1");
    EXPECT_TRUE(company.small_business);
    EXPECT_EQ(company.country, "DE");

    const auto json = to_json(company);
    EXPECT_EQ(text_at(json, "register"), "HRB 1");
    EXPECT_EQ(text_at(json, "colour"), "red");
    EXPECT_TRUE(json["iban"].is_null());
    EXPECT_EQ(company_from_json(json), company);
    EXPECT_THROW(company_from_json({{"city", "Ulm"}}), ValidationError);
}

TEST_F(CompaniesTest, KeepsCompanyProfilesByName)
{
    EXPECT_FALSE(companies_.get_company());
    companies_.upsert_company({.name = "Muster", .commercial_register = "HRB 1", .small_business = true});
    // A name in other capitals is a profile of its own when saving, so the third call meets the
    // first profile and two remain.
    companies_.upsert_company({.name = "MUSTER", .city = "Ulm"});
    companies_.upsert_company({.name = "Muster", .commercial_register = "HRB 2"});
    ASSERT_EQ(companies_.list_companies().size(), 2u);
    const auto first = companies_.list_companies().back();
    EXPECT_EQ(first.commercial_register, "HRB 2");
    // Saving replaces the whole record: the third call does not mention small_business, so the
    // value from the first is gone.
    EXPECT_FALSE(first.small_business);
    // Reading ignores capitals if no name matches exactly, and an empty name leads to the same
    // company as get_company().
    EXPECT_EQ(companies_.get_company_profile("muster")->city, "Ulm");
    EXPECT_EQ(
        companies_.get_company_profile("")->company_profile_id, companies_.get_company()->company_profile_id);
}

TEST_F(CompaniesTest, BringsDeletedProfilesBack)
{
    EXPECT_TRUE(companies_.list_deleted_companies().empty());
    const PartyKey muster{.name = "Muster"};
    // Looks the number up anew at each call, because it belongs to the deleted record and not to
    // the company.
    const auto deleted_row = [&] { return as_int(companies_.list_deleted_companies().at(0)["deleted_row"]); };
    EXPECT_THROW(companies_.delete_company(muster), database::StoreError);
    EXPECT_THROW(companies_.restore_company(1), database::StoreError);

    companies_.upsert_company({.name = "Muster", .iban = "DE1"});
    const auto id = companies_.get_company()->company_profile_id;
    companies_.delete_company(muster);
    EXPECT_FALSE(companies_.get_company());
    EXPECT_EQ(texts(companies_.list_deleted_companies(), "iban"), std::vector<std::string>{"DE1"});

    // A later version adds columns to the profiles only.
    run("ALTER TABLE suppliers ADD COLUMN \"new \"\"column\" TEXT NOT NULL DEFAULT 'x'");
    run("INSERT INTO suppliers (id, name, iban) VALUES (" + id
        + ", 'Muster', 'DE2')"); // its number, given anew
    // Another supplier has the same name by now. Once that one is written in capitals, the names
    // count as different and restoring succeeds.
    EXPECT_THROW(companies_.restore_company(deleted_row()), database::StoreError) << "the name is in use";
    run("UPDATE suppliers SET name = 'MUSTER'");
    companies_.restore_company(deleted_row());
    EXPECT_EQ(companies_.find_company({.name = "MUSTER"})->iban, "DE2");
    // The number has passed to the other supplier, so the name must decide between the two when
    // both are given.
    EXPECT_EQ(companies_.find_company({.id = id, .name = "Muster"})->iban, "DE1");
    EXPECT_EQ(texts(select("SELECT * FROM suppliers"), "new \"column"), (std::vector<std::string>{"x", "x"}));
    EXPECT_TRUE(companies_.list_deleted_companies().empty());
}

TEST_F(CompaniesTest, DocumentsFindACompanyUnderItsFormerNames)
{
    companies_.upsert_company({.name = "Nord GmbH", .iban = "DE1"});
    auto company = *companies_.get_company();
    // What a document keeps: the number and the name at the time of writing, which the renaming
    // below does not touch.
    const PartyKey of_document{.id = company.company_profile_id, .name = "Nord GmbH"};
    for (const char* name : {"Nord KG", "Nord AG"}) {
        // Sets the new name and yields the old one, which upsert_company needs to find the
        // profile. Without it, "Nord KG" would be stored as a second company. The second turn
        // renames "Nord KG" to "Nord AG", so the first name is then two steps back.
        const auto former = std::exchange(company.name, name);
        companies_.upsert_company(company, former);
        ASSERT_EQ(companies_.list_companies().size(), 1u);
        EXPECT_EQ(companies_.find_company({.name = "NORD GMBH"})->name, name);
        EXPECT_EQ(companies_.find_company(of_document)->name, name);
    }
    EXPECT_THROW(companies_.delete_company(of_document), database::StoreError)
        << "the user reads another name";

    companies_.upsert_company({.name = "Nord GmbH", .iban = "DE2"}); // somebody founds a second one
    ASSERT_EQ(companies_.list_companies().size(), 2u);
    // A bare name belongs to whoever bears it now. With the number from the document it still
    // leads to the first company, although that is called Nord AG.
    EXPECT_EQ(companies_.find_company({.name = "Nord GmbH"})->iban, "DE2");
    EXPECT_EQ(companies_.find_company(of_document)->iban, "DE1");
}

TEST_F(CompaniesTest, ANewNameAccountOrTaxNumberLeavesATrace)
{
    const auto trail = [&] { return texts(select("SELECT details_json FROM audit_events"), "details_json"); };
    companies_.upsert_company({.name = "Muster", .iban = "DE1"});
    ASSERT_EQ(trail().size(), 1u);
    auto company = *companies_.get_company();
    // The city is not among the watched fields, so saving it adds no event to the one from the
    // creation.
    company.city = "Ulm";
    companies_.upsert_company(company);
    EXPECT_EQ(trail().size(), 1u);

    company.name = "Muster GmbH";
    company.iban = "DE2";
    company.tax_no = "93/815";
    companies_.upsert_company(company, "Muster");
    const auto event = newest_audit();
    EXPECT_EQ(text_at(event, "action"), "masterdata_company_updated");
    EXPECT_EQ(text_at(event, "entity_id"), "Muster GmbH");
    // The event lists the names of the changed fields in alphabetical order and calls tax_no
    // "tax_number".
    EXPECT_EQ(event["details"]["field_names"], Json({"iban", "name", "tax_number"}));
}

TEST_F(CompaniesTest, OfTwoNamesakesSavesTheOneThatWasRead)
{
    run("INSERT INTO suppliers (name, iban) VALUES ('Muster', 'DE1'), ('Muster', 'DE2')");
    // Each profile that was read carries its own number, so the change goes to its own row. Going
    // by the name, both changes could hit the same one.
    for (auto company : companies_.list_companies()) {
        company.iban += "0";
        companies_.upsert_company(company);
    }
    EXPECT_EQ(texts(select("SELECT iban FROM suppliers ORDER BY id"), "iban"),
        (std::vector<std::string>{"DE10", "DE20"}));
    companies_.upsert_company({.name = "Muster", .iban = "DE3"}); // who knows the name only
    EXPECT_EQ(companies_.get_company_profile("Muster")->iban, "DE3");
}

}
}
