/*
 * Runs the customer store through its whole life cycle: writing, replacing, soft deletion,
 * restoring, and the several ways of finding a customer again. Customers are written through
 * upsert_customer and read back through lists, keys or document data, while journal and audit rows
 * are read directly from the same store. A customer's number identifies him first; without one,
 * his id, name, city, address and department have to tell him apart. Lookups that remain ambiguous
 * are expected to find nobody.
 */
#include "parties/customers.h"
#include "parties/meant_customer.h"
#include "support/store_fixture.h"

namespace orvedo::parties {
namespace {

// Keeps the order of the list, so the ElementsAre checks below also prove the sorting: Maier comes
// before Müller even where Müller was written first.
std::vector<std::string> names(const std::vector<Customer>& customers)
{
    std::vector<std::string> result;
    for (const auto& customer : customers)
        result.push_back(customer.name);
    return result;
}

using database::texts;
using testing::ElementsAre;

class CustomersTest : public database::StoreTest {
protected:
    Customers customers_{store_};
};

TEST_F(CustomersTest, ReplacesTheCustomerOfTheSameNumber)
{
    // The postcode arrives as zip and the country code as country; reading back shows both moved
    // into postcode and country_code, the latter because it was given empty.
    customers_.upsert_customer({.customer_number = "K1",
        .name = "Müller",
        .city = "Ulm",
        .country_code = "",
        .zip = "89073",
        .country = "AT"});
    auto customer = customers_.find_customer("K1").value();
    EXPECT_EQ(customer.postcode, "89073");
    EXPECT_EQ(customer.country_code, "AT");

    customer.name = "Maier";
    customer.city.clear();
    customers_.upsert_customer(customer);
    // The replacing upsert keeps what it displaced: the old name, and the old address joined from
    // postcode and city as "89073 Ulm", because the city was cleared.
    customer.former = {.names = "Müller", .addresses = "89073 Ulm"};
    EXPECT_EQ(customers_.find_customer("K1"), customer);
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier"));
    // Both upserts are journalled under the number, so replacing K1 adds a second row instead of
    // changing the first.
    EXPECT_EQ(texts(select("SELECT * FROM change_journal WHERE domain = 'customers'"), "entity_id"),
        (std::vector<std::string>{"K1", "K1"}));
}

TEST_F(CustomersTest, KeepsCustomersWithoutNumberApart)
{
    customers_.upsert_customer({.name = "Müller"});
    // A number of blanks counts as no number. Neither customer may replace the other, and neither
    // write leaves an audit event.
    customers_.upsert_customer({.customer_number = " ", .name = "Maier"});
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier", "Müller"));
    EXPECT_TRUE(select("SELECT * FROM audit_events").empty());

    // The same name with another city makes a third customer, not an update of the first Müller.
    const auto ulm = customers_.upsert_customer({.name = "Müller", .city = "Ulm"});
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier", "Müller", "Müller"));
    auto stored = customers_.find_active_customer({.id = ulm}).value();
    stored.customer_number = "K1"; // he receives his first
    // The id read back with the customer ties this write to the existing row; the new number alone
    // would match nobody. The returned id must therefore stay the same.
    EXPECT_EQ(customers_.upsert_customer(stored), ulm);
    EXPECT_EQ(customers_.find_customer("K1")->city, "Ulm");

    customers_.delete_customer(stored);
    stored.is_deleted = true;
    // Having had no number before K1 is itself remembered, as the marker NO_NUMBER among the
    // former numbers.
    stored.former.numbers = NO_NUMBER;
    EXPECT_THAT(customers_.list_deleted_customers(), ElementsAre(stored));
    customers_.restore_customer(stored);
    EXPECT_TRUE(customers_.list_deleted_customers().empty());
}

// A database of an older version may hold one customer with an empty number.
TEST_F(CustomersTest, ANewCustomerWithoutNumberReplacesNobody)
{
    // Written by plain SQL, because upsert_customer is not the way to get an empty string into
    // this column for the test. A new customer without number must not be matched to this row.
    run("INSERT INTO customers (customer_number, name) VALUES ('', 'Müller')");
    customers_.upsert_customer({.name = "Maier"});
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier", "Müller"));
}

TEST_F(CustomersTest, AuditsWhichFieldsOfACustomerChanged)
{
    Customer customer{.customer_number = "K1", .name = "Müller", .city = "Ulm"};
    customers_.upsert_customer(customer);
    auto audit = newest_audit();
    EXPECT_EQ(text_at(audit, "action"), "masterdata_customer_created");
    EXPECT_EQ(text_at(audit, "entity_id"), "K1");
    // Creation names the filled fields, including both country fields, which the customer above
    // leaves unset. An update names only what differs from the stored row.
    EXPECT_EQ(to_compact_json(audit["details"]["field_names"]),
        R"(["city","country","country_code","customer_number","name"])");
    EXPECT_EQ(audit["details"]["field_count"], 4);

    customer.city = "Neu-Ulm";
    customers_.upsert_customer(customer);
    audit = newest_audit();
    EXPECT_EQ(text_at(audit, "action"), "masterdata_customer_updated");
    EXPECT_EQ(to_compact_json(audit["details"]["field_names"]), R"(["city"])");

    customers_.upsert_customer(customer);
    // An upsert without changes still writes an audit event, but one without field_names;
    // otherwise the newest would still list "city".
    EXPECT_TRUE(is_missing(newest_audit()["details"], "field_names"));
}

TEST_F(CustomersTest, DeletesCustomersSoftly)
{
    customers_.upsert_customer({.customer_number = "K1", .name = "Müller"});
    customers_.upsert_customer({.customer_number = "K2", .name = "Maier"});
    // An empty number deletes nobody, so only K1 is missing from the active list afterwards.
    customers_.delete_customer("");
    customers_.delete_customer("K1");
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier"));
    EXPECT_THAT(names(customers_.list_deleted_customers()), ElementsAre("Müller"));
    EXPECT_EQ(customers_.list_customer_names().size(), 1u);

    customers_.restore_customer("K1");
    EXPECT_THAT(names(customers_.list_customers()), ElementsAre("Maier", "Müller"));
    EXPECT_TRUE(customers_.list_deleted_customers().empty());
}

TEST_F(CustomersTest, ANameFindsACustomerOnlyWhenItIsHisAlone)
{
    customers_.upsert_customer({.customer_number = "K1", .name = "Öztürk & Söhne"});
    const auto kiel = customers_.upsert_customer({.name = "Müller GmbH", .city = "Kiel"});
    const auto ulm = customers_.upsert_customer({.name = "Müller GmbH", .city = "Ulm"});
    customers_.upsert_customer({.customer_number = "K2", .name = "Müller GmbH", .city = "Kiel"});
    // A number or id outranks the name: K2 finds the Müller in Kiel despite the name of K1. An
    // unknown number such as K9 is not rescued by a name that would be unique. "Müller GmbH" alone
    // fits three customers and "Müller" is only part of a name, so both find nobody. The customer
    // K1 has no city, so finding him by mistake would give "" and not "?".
    const struct {
        PartyKey key;
        std::string city; // of the one who is found
    } cases[]
        = {{{.number = "K2", .name = "Öztürk & Söhne"}, "Kiel"}, {{.id = ulm, .name = "Müller GmbH"}, "Ulm"},
            {{.name = "müller gmbh", .city = "Ulm"}, "Ulm"}, {{.name = "Müller GmbH"}, "?"},
            {{.name = "Müller"}, "?"}, {{.number = "K9", .name = "Öztürk & Söhne"}, "?"}, {{}, "?"}};
    for (const auto& [key, city] : cases) {
        const auto found = customers_.find_active_customer(key);
        EXPECT_EQ(found ? found->city : "?", city) << key.number << key.id << key.name;
    }
    EXPECT_EQ(customers_.find_active_customer({.name = " ÖZTÜRK & SÖHNE "})->customer_number, "K1");

    std::vector<std::string> labels;
    for (const auto& entry : labelled(customers_.list_customer_names()))
        labels.push_back(entry.label);
    // The city is added to a shared name. Two of the three are in Kiel, and the one with a number
    // shows it too.
    EXPECT_THAT(labels,
        ElementsAre("Müller GmbH · Kiel", "Müller GmbH · Ulm", "Müller GmbH · Kiel · K2", "Öztürk & Söhne"));
}

TEST_F(CustomersTest, OfficesOfACityAreToldApartByTheirDepartment)
{
    // Name and address are equal throughout, and two of the three have no number, so the
    // department alone must keep these rows from replacing each other.
    for (const auto& [number, department] : {std::pair("", "Bauamt"), {"", "Schulamt"}, {"K1", "Kämmerei"}})
        customers_.upsert_customer({.customer_number = number,
            .name = "Stadt Ulm",
            .street = "Markt 1",
            .city = "Ulm",
            .department = department});
    const auto entries = labelled(customers_.list_customer_names());
    for (size_t i = 0; i < entries.size(); ++i) {
        auto as_in_document = entries[i].key;
        EXPECT_EQ(entries[i].label, "Stadt Ulm · Ulm · " + as_in_document.department);
        // Documents carry no id, so the key must lead back to its own place i without one.
        as_in_document.id.clear();
        EXPECT_EQ(
            find_party(int(entries.size()), as_in_document, [&](int place) { return entries[place].key; }),
            i);
        as_in_document.address = "Markt 1 Ulm";
        EXPECT_EQ(customers_.find_meant_customer(as_in_document)->department, as_in_document.department);
    }
    const CustomerLabels labels(store_);
    // The label is extended only if the number's stored name agrees with the given one; a
    // differing name, or a missing number, leaves the given name as it is.
    EXPECT_EQ(labels.label("K1", "Stadt Ulm"), "Stadt Ulm · Ulm · Kämmerei");
    EXPECT_EQ(labels.label("K1", "Gemeinde Ulm"), "Gemeinde Ulm") << "as his document names him";
    EXPECT_EQ(labels.label("", "Stadt Ulm"), "Stadt Ulm");
}

// The marks stand for the stored customers; "?" for nobody.
TEST_F(CustomersTest, ADocumentMeansItsNumberElseNameAndAddress)
{
    const struct Stored {
        const char *mark, *number, *name, *street, *city;
        bool is_deleted = false;
    } stored[] = {{"munich", "K-17", "Hans Müller", "Isarweg 1", "München"},
        {"renumbered", "K-200", "Bäckerei Öz", "Hauptstraße 5", "Kiel"},
        {"moved", "", "Anna Voß", "Neue Str. 2", "Ulm"}, {"namesake", "K-3", "Anna Voß", "Am Tor 9", "Ulm"},
        {"lang 1", "", "Lang", "Weg 1", "Ulm"}, {"lang 2", "", "Lang", "Weg 2", "Ulm"},
        {"archived", "K-9", "Alt GmbH", "Kai 1", "Kiel", true},
        {"anew", "K-10", "Alt GmbH", "Kai 1", "Kiel"}};
    for (const auto& [mark, number, name, street, city, is_deleted] : stored) {
        // The mark travels in contact_name, so a found customer can be recognised without
        // comparing his other fields.
        Customer customer{
            .customer_number = number, .name = name, .street = street, .city = city, .contact_name = mark};
        customer.id = customers_.upsert_customer(customer);
        // The archived customer is deleted before "anew" is written with the same name and
        // address, leaving one deleted and one active namesake.
        if (is_deleted)
            customers_.delete_customer(customer);
    }
    // A known number decides alone, even with a foreign address, and even for a deleted customer
    // (K-9). An unknown one falls back to name and address together: K-100 is found at "Hauptstr.
    // 5 Kiel", stored as "Hauptstraße 5", but not without an address. Another street in the same
    // city still means Anna Voß without number, whereas "Weg 3 Ulm" could be either Lang and means
    // nobody. The deleted Alt GmbH does not compete with the active one for the bare name.
    const struct {
        const char *number, *name, *address, *meant;
    } documents[] = {
        {"K-17", "Müller", "Spree 4 Berlin", "munich"},
        {"", "Hans Müller", "Spree 4 Berlin", "?"},
        {"", "hans müller", "ISARWEG 1, München", "munich"},
        {"K-100", "Bäckerei Öz", "Hauptstr. 5 Kiel", "renumbered"},
        {"K-100", "Bäckerei Öz", "", "?"},
        {"", "Anna Voß", "Alter Weg 7 Ulm", "moved"},
        {"", "Anna Voß", "Am Tor 9 Ulm", "namesake"},
        {"", "Lang", "Weg 2 Ulm", "lang 2"},
        {"", "Lang", "Weg 3 Ulm", "?"},
        {"", "Lang", "", "?"},
        {"K-9", "Alt GmbH", "Kai 1 Kiel", "archived"},
        {"K-8", "Alt GmbH", "Kai 1 Kiel", "anew"},
        {"", "Alt GmbH", "", "anew"},
        {"", "", "", "?"},
    };
    for (const auto& [number, name, address, meant] : documents) {
        const auto found
            = customers_.find_meant_customer({.number = number, .name = name, .address = address});
        EXPECT_EQ(found ? found->contact_name : "?", meant) << number << " " << name << " " << address;
    }
    // The same number that finds the archived customer for a document finds nobody among the
    // active ones.
    EXPECT_FALSE(customers_.find_active_customer({.number = "K-9"}));
}

TEST_F(CustomersTest, HintsAtSimilarCustomers)
{
    customers_.upsert_customer({.customer_number = "K1",
        .name = "Muster GmbH",
        .postcode = "89073",
        .vat_id = "DE1",
        .email = "a@b.de"});
    customers_.upsert_customer({.customer_number = "K2", .name = "Gone", .email = "gone@b.de"});
    customers_.delete_customer("K2");
    const auto without_number = customers_.upsert_customer({.name = "Neu", .email = "neu@b.de"});
    // Name and postcode count only as a pair, and case is ignored. Deleted customers give no hint.
    // Excluding K1 silences his own data; a customer without number is not covered by
    // exclude_number and needs exclude_id.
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
        {{.email = "neu@b.de", .exclude_number = "K3"}, false, true, false},
        {{.email = "neu@b.de", .exclude_number = "K3", .exclude_id = without_number}, false, false, false},
    };
    for (const auto& [query, name_zip, email, vat_id] : cases) {
        const auto similar = customers_.exists_similar_customer(query);
        EXPECT_EQ(similar.name_zip, name_zip) << query.name;
        EXPECT_EQ(similar.email, email) << query.email;
        EXPECT_EQ(similar.vat_id, vat_id) << query.vat_id;
        EXPECT_EQ(similar.any(), name_zip || email || vat_id);
    }
}

}
}
