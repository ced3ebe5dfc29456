/*
 * Checks how the store keeps customers and company profiles: replacing, soft deletion and
 * restoring, lookup by name, hints at similar entries, and the audit and journal rows written
 * along the way. The tests work through the public methods of store_ and use direct SQL where the
 * effect lies in tables that the methods do not return. Customers are matched by number, or by
 * name if they have none, while profiles are matched by their exact name.
 */
#include "store_fixture.h"

namespace orvedo::database {
namespace {

// Keeps the order of the list, so the comparisons below also check the sorting.
std::vector<std::string> names(const std::vector<Customer>& customers)
{
    std::vector<std::string> result;
    for (const auto& customer : customers)
        result.push_back(customer.name);
    return result;
}

using testing::ElementsAre;

TEST_F(StoreTest, ReplacesTheCustomerOfTheSameNumber)
{
    // Only zip and country carry the values here; they must come back as postcode and country
    // code.
    store_.upsert_customer({.customer_number = "K1",
        .name = "Müller",
        .zip = "89073",
        .city = "Ulm",
        .country = "AT",
        .country_code = ""});
    auto customer = store_.find_customer("K1").value();
    EXPECT_EQ(customer.postcode, "89073");
    EXPECT_EQ(customer.country_code, "AT");

    customer.name = "Maier";
    customer.city.clear();
    // The record replaces the stored one as a whole. The cleared city must not survive from the
    // first call, which the comparison of the complete customer shows.
    store_.upsert_customer(customer);
    EXPECT_EQ(store_.find_customer("K1"), customer);
    EXPECT_THAT(names(store_.list_customers()), ElementsAre("Maier"));
    // Creating and replacing leave one journal entry each, both under the same number.
    EXPECT_EQ(texts(select("SELECT * FROM change_journal WHERE domain = 'customers'"), "entity_id"),
        (std::vector<std::string>{"K1", "K1"}));
}

TEST_F(StoreTest, KeepsCustomersWithoutNumberApart)
{
    // A number of blanks counts as none. If it were taken as a key, customers without number would
    // overwrite each other.
    store_.upsert_customer({.name = "Müller"});
    store_.upsert_customer({.customer_number = " ", .name = "Maier"});
    EXPECT_THAT(names(store_.list_customers()), ElementsAre("Maier", "Müller"));
    EXPECT_TRUE(select("SELECT * FROM audit_events").empty());

    // Matches the Müller without number by name and replaces him, whereas K1 becomes a customer of
    // its own despite the same name. That makes three, not four.
    store_.upsert_customer({.name = "Müller", .city = "Ulm"});
    store_.upsert_customer({.customer_number = "K1", .name = "Müller"});
    EXPECT_THAT(names(store_.list_customers()), ElementsAre("Maier", "Müller", "Müller"));
    // Without a number the whole record is passed to say who is meant. Ulm in the deleted entry
    // shows that it was the customer without number and not K1.
    store_.delete_customer(Customer{.name = "Müller"});
    ASSERT_EQ(store_.list_deleted_customers().size(), 1u);
    EXPECT_EQ(store_.list_deleted_customers().front().city, "Ulm");
    store_.restore_customer(store_.list_deleted_customers().front());
    EXPECT_TRUE(store_.list_deleted_customers().empty());
}

TEST_F(StoreTest, AuditsWhichFieldsOfACustomerChanged)
{
    Customer customer{.customer_number = "K1", .name = "Müller", .city = "Ulm"};
    store_.upsert_customer(customer);
    auto audit = newest_audit();
    EXPECT_EQ(text_at(audit, "action"), "masterdata_customer_created");
    EXPECT_EQ(text_at(audit, "entity_id"), "K1");
    // The two country fields are listed although the test did not set them, as a new Customer
    // already has values there.
    EXPECT_EQ(to_compact_json(audit["details"]["field_names"]),
        R"(["city","country","country_code","customer_number","name"])");
    EXPECT_EQ(audit["details"]["field_count"], 4);

    customer.city = "Neu-Ulm";
    store_.upsert_customer(customer);
    audit = newest_audit();
    EXPECT_EQ(text_at(audit, "action"), "masterdata_customer_updated");
    EXPECT_EQ(to_compact_json(audit["details"]["field_names"]), R"(["city"])");

    // Saving without a change still writes an audit entry. Otherwise the newest one would be that
    // of the city, which does have field names.
    store_.upsert_customer(customer);
    EXPECT_TRUE(is_missing(newest_audit()["details"], "field_names"));
}

TEST_F(StoreTest, DeletesCustomersSoftly)
{
    store_.upsert_customer({.customer_number = "K1", .name = "Müller"});
    store_.upsert_customer({.customer_number = "K2", .name = "Maier"});
    store_.delete_customer("");
    store_.delete_customer("K1");
    EXPECT_THAT(names(store_.list_customers()), ElementsAre("Maier"));
    EXPECT_THAT(names(store_.list_deleted_customers()), ElementsAre("Müller"));
    // The list of names must leave out deleted customers as well.
    EXPECT_EQ(store_.list_customer_names().size(), 1u);

    store_.restore_customer("K1");
    EXPECT_THAT(names(store_.list_customers()), ElementsAre("Maier", "Müller"));
    EXPECT_TRUE(store_.list_deleted_customers().empty());
}

TEST_F(StoreTest, FindsACustomerByNameInAnyCase)
{
    store_.upsert_customer({.customer_number = "K1", .name = "Öztürk & Söhne"});
    // Blanks around the name and the case of the letters are ignored. SQLite's own lower() and
    // NOCASE fold ASCII letters only, which would not be enough for Ö and Ü.
    EXPECT_EQ(store_.find_customer_by_name(" ÖZTÜRK & SÖHNE ").value_or(Customer()).customer_number, "K1");
    // The whole name has to match; its beginning does not suffice.
    EXPECT_FALSE(store_.find_customer_by_name("Öztürk"));
    EXPECT_FALSE(store_.find_customer_by_name(""));
}

TEST_F(StoreTest, HintsAtSimilarCustomers)
{
    store_.upsert_customer({.customer_number = "K1",
        .name = "Muster GmbH",
        .postcode = "89073",
        .vat_id = "DE1",
        .email = "a@b.de"});
    // Has nothing but its e-mail address in common with a query below, so a hit there could only
    // come from the deleted customer.
    store_.upsert_customer({.customer_number = "K2", .name = "Gone", .email = "gone@b.de"});
    store_.delete_customer("K2");
    // Name and postcode count only together, so the name alone gives no hint. Excluding K1 keeps a
    // customer who is being edited from being reported as similar to himself.
    struct {
        SimilarQuery query;
        bool name_zip, email, vat_id;
    } cases[] = {
        {{.name = " muster gmbh", .zip_code = "89073"}, true, false, false},
        {{.name = "Muster GmbH"}, false, false, false},
        {{.email = "A@B.de", .vat_id = "de1"}, false, true, true},
        {{.name = "Muster GmbH", .zip_code = "89073", .email = "a@b.de", .exclude_number = "K1"}, false,
            false, false},
        {{.email = "gone@b.de"}, false, false, false},
    };
    for (const auto& [query, name_zip, email, vat_id] : cases) {
        const auto similar = store_.exists_similar_customer(query);
        EXPECT_EQ(similar.name_zip, name_zip) << query.name;
        EXPECT_EQ(similar.email, email) << query.email;
        EXPECT_EQ(similar.vat_id, vat_id) << query.vat_id;
        EXPECT_EQ(similar.any(), name_zip || email || vat_id);
    }
}

TEST_F(StoreTest, KeepsCompanyProfilesByName)
{
    EXPECT_FALSE(store_.get_supplier());
    store_.upsert_supplier({.name = "Muster", .commercial_register = "HRB 1", .small_business = true});
    // Another case makes another profile here, while the third call meets the first profile again.
    // Two remain of three.
    store_.upsert_supplier({.name = "MUSTER", .city = "Ulm"});
    store_.upsert_supplier({.name = "Muster", .commercial_register = "HRB 2"});
    ASSERT_EQ(store_.list_suppliers().size(), 2u);
    const auto first = store_.list_suppliers().back();
    EXPECT_EQ(first.commercial_register, "HRB 2");
    // The third call did not give small_business, so the former true must not be carried over.
    EXPECT_FALSE(first.small_business);
    // The lookup ignores case, unlike saving. Both profiles would fit, and MUSTER with the city
    // Ulm is the one expected.
    EXPECT_EQ(store_.get_supplier_profile("muster")->city, "Ulm");
    EXPECT_EQ(store_.get_supplier_profile("")->company_profile_id, store_.get_supplier()->company_profile_id);
}

TEST_F(StoreTest, BringsDeletedProfilesBack)
{
    EXPECT_TRUE(store_.list_deleted_suppliers().empty());
    // A name that is not there is an error for profiles, both when deleting and when restoring.
    EXPECT_THROW(store_.delete_supplier("Muster"), StoreError);
    EXPECT_THROW(store_.restore_supplier("Muster"), StoreError);

    store_.upsert_supplier({.name = "Muster", .iban = "DE1"});
    const auto id = store_.get_supplier()->company_profile_id;
    store_.delete_supplier("Muster");
    EXPECT_FALSE(store_.get_supplier());
    EXPECT_EQ(texts(store_.list_deleted_suppliers(), "iban"), std::vector<std::string>{"DE1"});

    // A later version adds columns to the profiles only.
    run("ALTER TABLE suppliers ADD COLUMN \"new \"\"column\" TEXT NOT NULL DEFAULT 'x'");
    // The first Muster is deleted at this point, so this makes a second profile and does not
    // revive the old one.
    store_.upsert_supplier({.name = "Muster", .iban = "DE2"});
    store_.delete_supplier("Muster");
    // One call brings back both profiles of that name, the earlier one with its former id.
    store_.restore_supplier("Muster");
    ASSERT_EQ(store_.list_suppliers().size(), 2u);
    EXPECT_EQ(store_.list_suppliers().front().company_profile_id, id);
    // The first profile was deleted before the column existed and must receive its default on
    // return.
    EXPECT_EQ(texts(select("SELECT * FROM suppliers"), "new \"column"), (std::vector<std::string>{"x", "x"}));
    EXPECT_TRUE(store_.list_deleted_suppliers().empty());
}

}
}
