/*
 * Checks how the row of a customer is found from what a document recorded about him. The tests
 * store people, take a document's key before a change, save the change and then ask again with the
 * old key. The right answer is the same person's row or nobody, and a wrong person is worse than
 * none. The tests work on the store of the fixture, so the order of saving and key-taking decides
 * what each one proves. The last one repeats this with many random changes.
 */
#include "parties/customers.h"
#include "support/store_fixture.h"

#include <map>
#include <random>

namespace orvedo::parties {
namespace {

// Documents say what their customer was called then; the answer is his row, "" for nobody.
class MeantCustomer : public database::StoreTest {
protected:
    Customers customers_{store_};

    // The id is emptied so that the lookup has to work from number, name, address and the like.
    // With the id left in, a test could pass by that alone.
    static PartyKey document_for(const Customer& customer)
    {
        auto key = key_of(customer);
        key.id.clear();
        return key;
    }
    // Nobody becomes "", which lets the tests compare plain ids and expect "" where no row may be
    // chosen.
    std::string meant(const PartyKey& document) const
    {
        const auto found = customers_.find_meant_customer(document);
        return found ? found->id : "";
    }
    // The returned copy carries the id that the save gave out, so a later save of that copy
    // changes the same row instead of relying on number or name.
    Customer add(Customer customer)
    {
        customer.id = customers_.upsert_customer(customer);
        return customer;
    }
};

TEST_F(MeantCustomer, IsFoundByAllThatHeHadOnce)
{
    // She shares name and city with Anna and differs by the street, so a lookup that went by name
    // alone would mix them up.
    const auto namesake = add({.name = "Anna Lang", .street = "Hafen 3", .city = "Ulm"});
    auto anna = add({.name = "Anna Lang", .street = "Weg 1", .city = "Ulm"});
    // The last change brings back the first name, so the name Anna Meier ends up as a former one.
    const std::pair<std::string Customer::*, const char*> changes[]
        = {{&Customer::name, "Anna Meier"}, {&Customer::customer_number, "K-1"}, {&Customer::street, "Kai 7"},
            {&Customer::customer_number, "K-2"}, {&Customer::name, "Anna Lang"}};
    std::vector<PartyKey> documents;
    for (const auto& [member, value] : changes) {
        // The key is taken before the change and kept. Each round asks again for the earlier ones
        // too, which makes 1 + 2 + 3 + 4 + 5 = 15 questions over the five changes.
        documents.push_back(document_for(anna));
        anna.*member = value;
        customers_.upsert_customer(anna);
        for (const auto& document : documents)
            EXPECT_EQ(meant(document), anna.id) << document.number << document.name << " now " << value;
        EXPECT_EQ(meant(document_for(namesake)), namesake.id);
    }
    // Anna is called Lang again by now, so this name leads to her only through what her row
    // remembers.
    EXPECT_EQ(meant({.name = "Anna Meier"}), anna.id);
    // A present name outranks a former one: the same key changes its answer as soon as somebody
    // bears the name today.
    const auto today = add({.name = "Anna Meier", .street = "Ring 8", .city = "Ulm"});
    EXPECT_EQ(meant({.name = "Anna Meier"}), today.id) << "she has that name today";
}

TEST_F(MeantCustomer, KeepsHisDocumentsWhenHisNumberGoesToAnother)
{
    auto otto
        = add({.customer_number = "K-1", .name = "Otto Berg", .city = "Ulm", .email = "otto@x.example"});
    auto eva = add({.customer_number = "K-2", .name = "Eva Löb", .city = "Bonn", .email = "eva@x.example"});
    const auto former_otto = document_for(otto), former_eva = document_for(eva);
    // The order lets a number become free before it is taken. Otto leaves K-1 for K-3, Eva takes
    // K-1 and leaves K-2, and Otto takes K-2, so the two have exchanged numbers in the end.
    for (const auto& [customer, number] : {std::pair(&otto, "K-3"), {&eva, "K-1"}, {&otto, "K-2"}}) {
        customer->customer_number = number;
        customers_.upsert_customer(*customer);
        EXPECT_EQ(meant(former_otto), otto.id);
        EXPECT_EQ(meant(former_eva), eva.id);
    }
    // Otto had K-1 earlier, but a key with nothing except a number means whoever holds it now.
    EXPECT_EQ(meant({.number = "K-1"}), eva.id) << "it is hers today";

    // A list that counts from 1 puts somebody else in Otto's place.
    customers_.upsert_customer(
        {.customer_number = "K-2", .name = "Uwe Kern", .city = "Kiel", .email = "uwe@x.example"});
    // The old key bears K-1, which is Eva's now, while its name and mail fit neither her nor Uwe.
    // Nobody is the answer, although Otto's former row still exists.
    EXPECT_EQ(meant(former_otto), "");
}

TEST_F(MeantCustomer, HandsNothingOnToWhoIsTypedOverHim)
{
    // The same overwriting is tried with the number left empty and with a number added in the same
    // save.
    for (const char* number : {"", "K-1"}) {
        auto typed = add({.name = "Otto Berg", .city = "Ulm", .email = "otto@berg.example"});
        const auto document = document_for(typed);
        // Number aside, name, city and mail are all replaced while the id stays. The id of the row
        // must therefore not count as proof that it is still the same person.
        typed.customer_number = number;
        typed.name = "Uwe Kern";
        typed.city = "Kiel";
        typed.email = "uwe@kern.example";
        customers_.upsert_customer(typed);
        EXPECT_EQ(meant(document), "") << number;
    }
}

TEST_F(MeantCustomer, MayMarryMoveAndChangeHerMailAtOnce)
{
    auto eva = add({.customer_number = "K-1",
        .name = "Eva Lang",
        .street = "Weg 1",
        .email = "eva@lang.example",
        .phone = "0731 55"});
    const auto document = document_for(eva);
    // Three details change in one save, but number and telephone remain. That sets her apart from
    // the man typed over above, of whom no detail was left.
    eva.name = "Eva Voß";
    eva.street = "Kai 7";
    eva.email = "eva@voss.example";
    customers_.upsert_customer(eva);
    EXPECT_EQ(meant(document), eva.id) << "her telephone is the same";
}

TEST_F(MeantCustomer, LeavesNothingWhenHeIsToBeForgotten)
{
    // The later steps carry no id and reach her row by the number K-1.
    const Customer eva{.customer_number = "K-1",
        .name = "Eva Lang",
        .street = "Weg 1",
        .city = "Ulm",
        .email = "eva@lang.example"};
    // Address and mail are gone but the name stays, which alone is no wish to be forgotten.
    const Customer named{.customer_number = "K-1", .name = "Eva Lang"};
    const Customer emptied{.customer_number = "K-1", .name = "Kunde 17"};
    auto crossed_out = eva;
    crossed_out.name = "Gelöscht (DSGVO)";
    auto renamed = eva;
    renamed.name = "X";
    // Each case is a series of saves, and the flag says whether the former details must be gone
    // after the last one.
    const struct {
        const char* how;
        std::vector<Customer> steps;
        bool is_forgotten = true;
    } cases[] = {
        {"emptied", {emptied}},
        {"first the address", {named, emptied}},
        {"first the name", {renamed, emptied}},
        {"by name only", {crossed_out}},
        {"by name, then emptied", {crossed_out, {.customer_number = "K-1", .name = "anonymisiert"}}},
        {"her post came back", {named}, false},
        {"she has married", {renamed}, false},
    };
    for (const auto& [how, steps, is_forgotten] : cases) {
        // The cases all use K-1, so each has to begin with an empty table.
        run("DELETE FROM customers");
        auto moved = add(eva);
        // The move gives the row a former address. Without one there would be nothing to forget,
        // and the check below would hold for no reason.
        moved.street = "Kai 7";
        customers_.upsert_customer(moved);
        for (const auto& step : steps)
            customers_.upsert_customer(step);
        EXPECT_EQ(customers_.find_customer("K-1")->former == FormerCustomer(), is_forgotten) << how;
        // Forgetting clears the former details but not the number, so the old key with K-1 still
        // leads to the row.
        EXPECT_EQ(meant(document_for(eva)), moved.id) << "her invoices are kept, and bear her number";
    }

    // She has no address, mail or number that could vanish, so a new name on such a row is not
    // taken for erasure and the old name is still remembered.
    auto only_named = add({.name = "Müller"});
    only_named.name = "Müller GmbH";
    customers_.upsert_customer(only_named);
    EXPECT_EQ(meant({.name = "Müller"}), only_named.id) << "nobody has ever known more";
}

TEST_F(MeantCustomer, IsNotTakenForHisFatherNorForAnotherOffice)
{
    struct Pair {
        const char* what;
        Customer moving, staying;
        bool can_be_told = true;
    } pairs[] = {
        {"father and son", {.name = "Hans Voß", .phone = "0731 55"},
            {.name = "Hans Voß", .phone = "0731 66"}},
        {"who say nothing of themselves", {.name = "Uwe Voß"}, {.name = "Uwe Voß"}, false},
        {"offices", {.name = "Stadt Ulm", .department = "Bauamt"},
            {.name = "Stadt Ulm", .department = "Schulamt"}},
    };
    for (auto& [what, moving, staying, can_be_told] : pairs) {
        // Both start at one address, so only telephone or department can tell them apart, and in
        // the second pair nothing can.
        moving.street = staying.street = "Markt 1";
        moving = add(moving);
        staying = add(staying);
        const auto before = document_for(moving);
        moving.street = "Kai 7";
        // The rows of earlier pairs stay in the table, so the number is made from the case, as in
        // "K offices", to be different for each pair.
        moving.customer_number = std::string("K ") + what;
        customers_.upsert_customer(moving);
        // Where nothing tells the two apart, neither old key gets an answer, not even that of the
        // one who stayed.
        EXPECT_EQ(meant(before), can_be_told ? moving.id : "") << what;
        EXPECT_EQ(meant(document_for(staying)), can_be_told ? staying.id : "") << what;
        run("UPDATE customers SET former_addresses = NULL"); // as older versions have stored the move
        // Without the former address the lookup may find nobody. What it must not do is take the
        // one who stayed for the one who moved.
        if (can_be_told) {
            EXPECT_NE(meant(before), staying.id) << what;
        }
    }
}

TEST_F(MeantCustomer, MayStandTwiceAndBeDeletedOnce)
{
    // The same person is entered twice, once without a number and once with 10001. A key without a
    // number fits both rows.
    const Customer anna{.name = "Anna Voß", .street = "Weg 1", .phone = "0731 55"};
    const auto first = add(anna);
    auto second = anna;
    second.customer_number = "10001";
    second = add(second);
    EXPECT_EQ(meant(document_for(first)), first.id);
    customers_.delete_customer(first);
    // With the first row gone, the twin that has the same details takes over its documents.
    EXPECT_EQ(meant(document_for(first)), second.id);
    // Name and street differ from the document now, so the twin is found by what she was called
    // before.
    second.name = "Anna Lang";
    second.street = "Kai 7";
    customers_.upsert_customer(second);
    EXPECT_EQ(meant(document_for(first)), second.id) << "whatever has become of her since";
    customers_.delete_customer(second);
    // The first row comes back under its old id and answers for its documents again.
    customers_.restore_customer(first);
    EXPECT_EQ(meant(document_for(first)), first.id);
}

TEST_F(MeantCustomer, IsNoOtherOfficeWhenHisOwnIsNotStored)
{
    Customer office{.customer_number = "K-1",
        .name = "Stadt Ulm",
        .street = "Markt 1",
        .email = "bau@ulm.example",
        .department = "Bauamt"};
    office = add(office);
    // This row has the same name but no department or mail, so it would be the tempting wrong
    // answer.
    add({.customer_number = "K-2", .name = "Stadt Ulm", .street = "Kai 7"});
    auto document = document_for(office);
    // Without the number the remaining details have to decide.
    document.number = "";
    document.department = "Hochbauamt";
    EXPECT_EQ(meant(document), office.id) << "it has another name today";
    document.email = "";
    EXPECT_EQ(meant(document), office.id) << "the department alone makes no other customer of it";
    document.email = "schule@ulm.example";
    document.department = "Schulamt";
    // Mail and department both contradict the stored office now, and the shared name and address
    // no longer suffice.
    EXPECT_EQ(meant(document), "");
}

// Whoever may only read has the columns of those who write.
TEST_F(MeantCustomer, IsFoundInADatabaseOfAnOlderVersion)
{
    const auto anna = add({.customer_number = "K-1", .name = "Anna Voß"});
    // SQLite refuses to drop a column that an index uses, so the index has to go first.
    run("DROP INDEX idx_customers_former_numbers");
    for (const char* column : {"former_numbers", "former_names", "former_addresses", "fax"})
        run(std::string("ALTER TABLE customers DROP COLUMN ") + column);
    // Opened for reading only, the store cannot add the dropped columns, so the lookup has to
    // manage without them.
    const database::SQLiteStore older(store_.db_path(), {.read_only = true});
    // The whole record is compared, so the lacking columns must read like empty fields.
    for (const auto& key : {PartyKey{.number = "K-1"}, {.name = "Anna Voß"}})
        EXPECT_EQ(Customers(older).find_meant_customer(key), anna);
}

// Families, namesakes and offices marry, move, get numbers, exchange them and go.
TEST_F(MeantCustomer, IsNobodyElseWhateverBecomesOfPeople)
{
    // The fixed seed repeats the same course of events in each run, so a failure can be
    // reproduced.
    std::mt19937 random(7);
    const auto pick = [&](int count) { return int(random() % unsigned(count)); };
    // Two first names and three surnames give six names, and there are eight streets, for 120
    // people in the end. Clashes are thus frequent.
    const auto name = [&](const char* first) {
        return first + std::string(" ") + std::array{"Voß", "Lang", "Öz"}[size_t(pick(3))];
    };
    const auto street = [&] { return "Weg " + std::to_string(pick(8)); };
    int numbers = 0;
    const auto number = [&] { return "K-" + std::to_string(++numbers); };
    std::vector<Customer> people;
    // An index is kept instead of a pointer because people grows and may move its elements.
    std::vector<std::pair<PartyKey, size_t>> documents;
    auto db = store_.conn();
    for (int round = 0; round < 8; ++round) {
        database::in_transaction(db, [&](SQLite::Database&) {
            for (int i = 0; i < 15; ++i) {
                // The running index makes telephone and office unique, as "0731 17" and "Amt 17".
                // These marks are not changed later and keep namesakes apart.
                const auto mark = std::to_string(people.size());
                Customer one{.customer_number = pick(2) ? number() : "",
                    .name = pick(4) ? name(pick(2) ? "Eva" : "Hans") : "Stadt Ulm",
                    .street = street(),
                    .city = "Ulm",
                    .phone = "0731 " + mark};
                one.department = one.name == "Stadt Ulm" ? "Amt " + mark : "";
                write_customer(db, one, nullptr);
                // The row was inserted just before on this connection and no row is deleted here,
                // so the highest id is the new one.
                one.id = as_text(database::query_value(db, "SELECT max(id) FROM customers"));
                people.push_back(one);
            }
            // The documents are written before this round's changes, so even those of the last
            // round have changes after them.
            for (int i = 0; i < 30; ++i) {
                const auto who = size_t(pick(int(people.size())));
                documents.emplace_back(document_for(people[who]), who);
            }
            const auto change = [&](Customer& one, auto member, const std::string& value) {
                // The stored row is read afresh because it may hold former details that the copy
                // in people lacks.
                const auto before = *read_customer(db, one.id);
                one.*member = value;
                write_customer(db, one, &before);
            };
            for (int i = 0; i < 30; ++i) {
                auto& one = people[size_t(pick(int(people.size())))];
                auto& other = people[size_t(pick(int(people.size())))];
                switch (pick(4)) {
                case 0:
                    // Offices keep their name. A person keeps the first name, as "Eva" from "Eva
                    // Voß", and draws a surname, which may be the old one.
                    if (one.department.empty())
                        change(one, &Customer::name, name(one.name.substr(0, one.name.find(' ')).c_str()));
                    break;
                case 1:
                    change(one, &Customer::street, street());
                    break;
                case 2:
                    change(one, &Customer::customer_number, number());
                    break;
                default:
                    // Both numbers are copied before anything changes. If one and other are the
                    // same person the numbers are equal and the exchange is skipped.
                    if (const auto first = one.customer_number, second = other.customer_number;
                        first != second && !first.empty() && !second.empty()) {
                        // The placeholder keeps two rows from holding one number at the same time:
                        // with K-3 and K-9, one lets go of K-3, other takes it, and K-9 is free
                        // for one.
                        change(one, &Customer::customer_number, "kept free");
                        change(other, &Customer::customer_number, first);
                        change(one, &Customer::customer_number, second);
                    }
                }
            }
        });
    }
    size_t found = 0;
    for (const auto& [document, who] : documents) {
        const auto id = meant(document);
        EXPECT_TRUE(id.empty() || id == people[who].id)
            << document.number << document.name << document.address;
        found += !id.empty();
    }
    // A lookup that always answered nobody would pass the loop above. Of 240 documents more than
    // 216 must be found.
    EXPECT_GT(found, documents.size() * 9 / 10);
}

}
}
