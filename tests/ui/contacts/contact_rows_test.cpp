/*
 * Tests what stands behind the list of contacts, without a window: the markers for incomplete
 * data, the sums of open items and dunning, the filtering and sorting of rows, the saving of
 * contacts and views, and the completion of vendors. Most tests write to a store, read the figures
 * or contacts back from it and compare the result. Saving takes the record as it was opened and
 * the record as edited; a null for the first means a new contact. It returns an empty string on
 * success and otherwise a message for the user.
 */
#include "ui/contacts/contact_rows.h"

#include "einvoice/incoming/incoming_documents.h"
#include "parties/same_contact.h"
#include "support/finance_fixture.h"
#include "ui/contacts/contact_saving.h"
#include "ui/contacts/vendor_enrichment.h"

namespace orvedo::ui {
namespace {

using parties::Customer;
using parties::Vendor;
using testing::ElementsAre;
using testing::HasSubstr;

// Lacks nothing that the marker asks for, so each case below can blank single fields and see their
// effect alone.
const Customer COMPLETE{.customer_number = "K-7",
    .name = "Müller & Söhne",
    .street = "Hauptstr. 5",
    .city = "Dresden",
    .email = "post@mueller.de",
    .datev_debtor_number = "10007",
    .endpoint_id = "post@mueller.de",
    .endpoint_scheme = "EM",
    .zip = "01067"};

TEST(QualityMarker, NamesWhatACustomerLacks)
{
    struct {
        // Shorter lists leave the remaining pointers null, which the loop has to skip.
        std::string Customer::*emptied[3];
        const char* marker;
    } cases[] = {
        {{}, "OK"},
        {{&Customer::city}, "E-Rech. fehlt"},
        {{&Customer::endpoint_scheme}, "E-Rech. fehlt"},
        {{&Customer::datev_debtor_number}, "DATEV fehlt"},
        {{&Customer::customer_number}, "Pflicht fehlt"},
        {{&Customer::name, &Customer::datev_debtor_number, &Customer::street},
            "Pflicht + DATEV fehlt + E-Rech. fehlt"},
    };
    for (const auto& [emptied, marker] : cases) {
        auto customer = COMPLETE;
        // The fields are set to a blank and not to an empty string, so that white space counts as
        // missing too.
        for (const auto member : emptied)
            if (member)
                customer.*member = " ";
        EXPECT_EQ(quality_marker(customer), marker);
    }
    // A vendor is complete without address and endpoint, which a customer needs.
    EXPECT_EQ(
        quality_marker(Vendor{.vendor_number = "L1", .name = "Holz", .datev_creditor_number = "7"}), "OK");
}

class ContactFiguresTest : public finance::FinanceTest {
protected:
    // Fixed, so that what counts as overdue does not depend on the day the test runs.
    const Date today_ = *parse_date("2026-04-01");

    // Reads the store anew on each call; a test that changes the tables has to call it again to
    // see the effect.
    ContactFigures figures(std::vector<Vendor> vendors = {}) const
    {
        return read_contact_figures(store_, repository_, vendors, today_);
    }
};

TEST_F(ContactFiguresTest, AddsUpWhatACustomerOwes)
{
    save(invoice("1", 100.0, "2026-03-15"));
    // Due on the very day of today_, so it is open but not yet overdue.
    save(invoice("2", 50.5, "2026-04-01"));
    save(invoice("3", 70.0, "2026-02-01"));
    pay("3", 70.0);
    pay("2", 10.0);
    auto dollars = invoice("4", 30.0, "2026-03-20");
    // Dollars count among the open and overdue items but stay out of both totals, which would
    // otherwise mix currencies.
    dollars["doc"]["currency"] = "USD";
    save(dollars);
    auto draft = invoice("5", 999.0, "2026-02-01");
    draft["meta"]["status"] = "DRAFT";
    save(draft);
    run("INSERT INTO dunning_cases (invoice_id, stage, blocked, last_generated_at)"
        " VALUES ('3', 2, 1, '2026-03-01T08:00:00')");
    const auto all = figures();
    // The blanks around the number must not keep the customer from being found.
    const auto summary = all.customer({.customer_number = " K-7 "});
    EXPECT_EQ(summary.open_items_count, 3);
    EXPECT_EQ(summary.open_in_other_currencies, (SumsByCurrency{{"USD", 30}}));
    // 100 from invoice 1 plus 50.5 - 10 from invoice 2. Invoice 3 is paid, 4 is in dollars and 5
    // is a draft.
    EXPECT_EQ(summary.open_amount_total, *Decimal::parse("140.5"));
    // Invoices 1 and 4 are past due, but only the 100 of the first goes into the overdue total.
    EXPECT_EQ(summary.overdue_count, 2);
    EXPECT_EQ(summary.overdue_amount_total, Decimal(100));
    EXPECT_EQ(summary.oldest_due_date, "2026-03-15");
    EXPECT_EQ(summary.next_due_date, "2026-04-01");
    // A paid invoice still says how far the customer has been dunned.
    EXPECT_EQ(summary.max_dunning_level, 2);
    EXPECT_TRUE(summary.dunning_blocked);
    EXPECT_EQ(summary.last_dunning_date, "2026-03-01");
    EXPECT_EQ(finance_marker(summary), "OP:3 | ÜF:2 | M:2");
    EXPECT_EQ(finance_marker(all.customer({.customer_number = "K-8"})), "—");
}

TEST_F(ContactFiguresTest, FindWhoOwesByNameAndAddressAndByHisFormerNumber)
{
    parties::Customers customers(store_);
    const auto add = [&](Customer customer) {
        // The id has to be kept, since it tells namesakes apart and lets a later save renumber the
        // same record.
        customer.id = customers.upsert_customer(customer);
        return customer;
    };
    const auto ulm = add({.name = "Eva Lang", .street = "Weg 1", .city = "Ulm"});
    const auto bonn = add({.name = "Eva Lang", .street = "Weg 1", .city = "Bonn"});
    auto renumbered = add({.customer_number = "K-7", .name = "Müller & Söhne", .city = "Kiel"});
    renumbered.customer_number = "K-70";
    customers.upsert_customer(renumbered);
    auto former = invoice("1", 100.0); // to K-7
    // The invoice keeps K-7, which its customer gives up above by becoming K-70.
    former["buyer"].update({{"city", "Kiel"}, {"email", "post@mueller.example"}});
    save(former);
    for (const auto& [number, city] : {std::pair("2", "Bonn"), {"3", "Bonn"}, {"4", ""}}) {
        auto document = invoice(number, 50.0);
        // Replaces the whole buyer, so no customer number is left and only name and address can
        // lead to a customer. Invoice 4 has the name alone, which fits both namesakes, and is
        // therefore counted for neither: Bonn gets 2 and 3, Ulm nothing.
        document["buyer"] = {{"name", "Eva Lang"}, {"street", *city ? "Weg 1" : ""}, {"city", city}};
        save(document);
    }
    const auto all = figures();
    for (const auto& [customer, marker] :
        {std::pair(ulm, "—"), {bonn, "OP:2 | ÜF:2"}, {renumbered, "OP:1 | ÜF:1"}})
        EXPECT_EQ(finance_marker(all.customer(customer)), marker)
            << customer.city << customer.customer_number;
    // With the former number gone from the record, the name and city on the invoice still have to
    // lead to him.
    run("UPDATE customers SET former_numbers = NULL"); // as older versions have renumbered him
    EXPECT_EQ(finance_marker(figures().customer(renumbered)), "OP:1 | ÜF:1");

    add({.customer_number = "K-7", .name = "Uwe Kern", .email = "uwe@kern.example"});
    EXPECT_EQ(finance_marker(figures().customer(renumbered)), "OP:1 | ÜF:1")
        << "as DATEV books it, though another one has his number now";
}

TEST_F(ContactFiguresTest, CountsWhatAVendorStillLacks)
{
    einvoice::IncomingDocuments(store_).upsert_incoming_document(
        {{"id", "d1"}, {"source_type", "PDF"}, {"vendor_number", "L1"}, {"amount_gross", 119.0}});
    // Both bookings name the vendor's account, once with spaces, while the vendor has it in lower
    // case. They differ in sign, and only one of them counts as open.
    book(-20.0, {{"counterparty_iban", "DE02 1203 0000 0000 2020 51"}});
    book(20.0, {{"counterparty_iban", "DE02120300000000202051"}});
    const auto summary
        = figures({{.vendor_number = "L1", .name = "Holz", .iban = "de02120300000000202051"}}).vendor("L1");
    EXPECT_EQ(summary.incoming_docs_count_total, 1);
    EXPECT_EQ(finance_marker(summary), "Belege unverknüpft:1 | Bank-TX offen:1");
    EXPECT_EQ(summary.last_bank_tx_date, "2026-03-20");
}

TEST_F(ContactFiguresTest, FiltersAndSortsContacts)
{
    parties::Customers(store_).upsert_customer(COMPLETE);
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-8", .name = "Adler", .department = "Einkauf"});
    parties::Vendors(store_).upsert_vendor({.vendor_number = "L1", .name = "Holz", .city = "Ulm"});
    save(invoice("1", 100.0));
    const auto contacts = read_contacts(store_, "Aktiv").contacts;
    const auto known = figures();
    // Works in the two steps of building sorted rows and then filtering them. Each row carries the
    // index of its contact, because the order of the rows is no longer that of the contacts.
    const auto shown = [&](const ContactsSavedView& view, const ContactFigures* figures) {
        std::vector<std::string> names;
        for (const auto& row : build_contact_rows(contacts, view, figures))
            if (shows(view, contacts[row["index"].get<size_t>()], figures))
                names.push_back(text_at(row, "name"));
        return names;
    };
    // Customers come before vendors and each group is sorted by name; by name alone Holz would
    // stand second.
    EXPECT_THAT(shown({}, &known), ElementsAre("Adler · Einkauf", "Müller & Söhne", "Holz"));
    EXPECT_THAT(shown({.type = "Lieferanten"}, &known), ElementsAre("Holz"));
    // The words are looked up separately, here one in the name and one in the email, regardless of
    // case and of the leading blank.
    EXPECT_THAT(shown({.search = " SÖHNE post@"}, &known), ElementsAre("Müller & Söhne"));
    EXPECT_THAT(shown({.finance_has_open = true}, &known), ElementsAre("Müller & Söhne"));
    EXPECT_THAT(shown({.type = "Lieferanten", .finance_overdue = true}, &known), ElementsAre());
    // Only Müller owes something; the two with nothing open keep their usual order behind him.
    EXPECT_THAT(shown({.finance_sort = "open_amount_total desc"}, &known),
        ElementsAre("Müller & Söhne", "Adler · Einkauf", "Holz"));
    // Unknown is not zero: until there are figures, nobody is hidden by them.
    EXPECT_EQ(shown({.finance_has_open = true}, nullptr).size(), 3u);
    // Empty while figures are missing, unlike the dash that stands for a customer who owes
    // nothing.
    EXPECT_EQ(build_contact_rows(contacts, {}, nullptr).front()["finance"], "");
}

class ContactStoreTest : public finance::FinanceTest { };

TEST_F(ContactStoreTest, NeverGivesANumberTwice)
{
    parties::Customers customers(store_);
    customers.upsert_customer({.customer_number = "K1", .name = "Müller"});
    customers.upsert_customer({.name = "Ohne Nummer", .city = "Ulm"});
    customers.archive_customer("K1");

    // An archived customer still holds his number, and the refusal names him so that the user can
    // find him.
    EXPECT_THAT(save_contact(store_, nullptr, Customer{.customer_number = "K1", .name = "Neu"}),
        HasSubstr("„Müller“ (archiviert)"));
    EXPECT_EQ(customers.find_customer("K1")->name, "Müller");

    const auto before = customers.find_active_customer({.name = "Ohne Nummer"}).value();
    auto numbered = before;
    numbered.customer_number = "K2";
    // The record as opened has no number, so the save must recognise it by other means and
    // complete it, not add a second one. The list counts one because K1 is archived.
    EXPECT_EQ(save_contact(store_, &before, numbered), "");
    EXPECT_EQ(customers.list_customers().size(), 1u);
    EXPECT_EQ(customers.find_customer("K2")->city, "Ulm");

    auto renumbered = customers.find_customer("K2").value();
    const auto former = renumbered;
    renumbered.customer_number = "K3";
    EXPECT_TRUE(duplicate_reasons(store_, &former, renumbered).empty());
    EXPECT_EQ(save_contact(store_, &former, renumbered), "");
    EXPECT_EQ(customers.find_active_customer({.number = "K2"})->id, renumbered.id)
        << "he doesn't stand twice";
    // Carries the id of an existing customer, as a copied record would. With no opened record
    // given, the id must not make the save overwrite its source.
    const Customer template_for_another{.customer_number = "K4", .name = "Neu", .id = renumbered.id};
    EXPECT_EQ(is_same_contact(&renumbered, template_for_another), false);
    EXPECT_EQ(save_contact(store_, nullptr, template_for_another), "");
    EXPECT_EQ(customers.list_customers().size(), 2u);

    parties::Vendors vendors(store_);
    EXPECT_EQ(save_contact(store_, nullptr, Vendor{.vendor_number = "L1", .name = "Holz"}), "");
    const auto vendor = vendors.get_vendor_by_number("L1").value();
    EXPECT_EQ(
        save_contact(store_, &vendor, {.vendor_number = "L1", .name = "Holz & Co", .vat_id = "DE1"}), "");
    // The message names the vendor as stored now, Holz & Co, and not as in the outdated copy
    // passed in.
    EXPECT_THAT(save_contact(store_, nullptr, vendor), HasSubstr("„Holz & Co“"));

    einvoice::IncomingDocuments receipts(store_);
    receipts.upsert_incoming_document({{"id", "d1"}, {"source_type", "PDF"}, {"vendor_number", "L1"}});
    const auto listed = vendors.get_vendor_by_number("L1").value();
    auto moved = listed;
    moved.vendor_number = "70001";
    EXPECT_TRUE(duplicate_reasons(store_, &listed, moved).empty());
    // Renumbering a vendor has to take his received documents along; otherwise they would point to
    // L1, which the next vendor may get.
    EXPECT_EQ(save_contact(store_, &listed, moved), "");
    EXPECT_EQ(vendors.list_vendors().size(), 1u);
    EXPECT_EQ(text_at(*receipts.get_incoming_document("d1"), "vendor_number"), "70001");
    EXPECT_EQ(save_contact(store_, nullptr, Vendor{.vendor_number = "L1", .name = "Stahl"}), "");
    EXPECT_EQ(vendors.list_vendors().size(), 2u) << "his data were a template";

    // Written by SQL to get a vendor without any number. The test then relies on the list putting
    // him last.
    run("INSERT INTO vendors (name, contact_email) VALUES ('Ziegel', 'post@ziegel.example')");
    const auto unnumbered = vendors.list_vendors().back();
    auto completed = unnumbered;
    completed.vendor_number = "L3";
    completed.city = "Ulm";
    EXPECT_TRUE(duplicate_reasons(store_, &unnumbered, completed).empty());
    EXPECT_EQ(save_contact(store_, &unnumbered, completed), "");
    EXPECT_EQ(vendors.list_vendors().size(), 3u) << "with his first number he stays himself";
}

TEST_F(ContactStoreTest, KeepsWhatColleaguesHaveChangedOfAContact)
{
    parties::Customers customers(store_);
    Customer before{.customer_number = "K1", .name = "Müller", .email = "a@x"};
    before.id = customers.upsert_customer(before);
    // A colleague's change made after the contact was opened: another email and a new phone.
    customers.upsert_customer({.customer_number = "K1", .name = "Müller", .email = "b@x", .phone = "0351"});
    auto typed = before;
    typed.name = "Müller GmbH";
    // Only what differs between the opened and the typed record may be written. That is the name
    // here, so the colleague's phone and email survive although the typed record still has a@x.
    EXPECT_EQ(save_contact(store_, &before, typed), "");
    const auto stored = customers.find_customer("K1").value();
    EXPECT_EQ(stored.name, "Müller GmbH");
    EXPECT_EQ(stored.phone, "0351");
    EXPECT_EQ(stored.email, "b@x");

    auto renumbered = stored;
    renumbered.customer_number = "K2";
    EXPECT_EQ(save_contact(store_, &stored, renumbered), "");
    // The record as it was before renumbering still has K1, and must not be reported as clashing
    // with its own newer state.
    EXPECT_TRUE(duplicate_reasons(store_, &stored, stored).empty()) << "he is his own duplicate";
}

TEST_F(ContactStoreTest, WritesOnNobodyElseWhomColleaguesHaveGivenTheNumber)
{
    // The same course for customers and vendors: number is the member that holds the number, and
    // find looks a record up by it.
    const auto check = [&](auto record, auto number, const auto& find) {
        record.name = "Müller";
        record.*number = "1";
        EXPECT_EQ(save_contact(store_, nullptr, record), "");
        const auto opened = find("1").value();
        auto theirs = opened;
        theirs.*number = "2";
        EXPECT_EQ(save_contact(store_, &opened, theirs), "");
        auto mine = opened;
        mine.city = "Ulm";
        // The opened copy still says 1, but the record is now 2. The city has to follow the
        // record, and the old number must not come back.
        EXPECT_EQ(save_contact(store_, &opened, mine), "");
        EXPECT_EQ(find("2")->city, "Ulm");
        EXPECT_FALSE(find("1")) << "he stands once";
        record.name = "Neu";
        EXPECT_EQ(save_contact(store_, nullptr, record), "");
        // Now 1 belongs to somebody else, so the same save is refused and his city stays empty.
        EXPECT_THAT(save_contact(store_, &opened, mine), HasSubstr("„Neu“"));
        EXPECT_EQ(find("1")->city, "");
    };
    check(Customer(), &Customer::customer_number,
        [&](const char* number) { return parties::Customers(store_).find_customer(number); });
    check(Vendor(), &Vendor::vendor_number,
        [&](const char* number) { return parties::Vendors(store_).get_vendor_by_number(number); });
}

TEST_F(ContactStoreTest, KeepsTheViewsOfColleagues)
{
    auto mine = ContactsSavedViews::read(&store_);
    // Both copies are read before either is changed. Each change therefore has to go into what is
    // stored at that moment; writing back the own copy would lose the other's view.
    auto theirs = ContactsSavedViews::read(&store_);
    EXPECT_THAT(mine.names(), ElementsAre("aktive Kunden", "aktive Lieferanten", "archiviert"));
    EXPECT_TRUE(theirs.change(&store_, [](auto& views) { views.put("ihre", {.search = "Ulm"}); }));
    EXPECT_TRUE(mine.change(&store_, [](auto& views) { views.put("meine", {.sort_desc = true}); }));
    const auto stored = ContactsSavedViews::read(&store_);
    EXPECT_EQ(*stored.find("ihre"), ContactsSavedView{.search = "Ulm"});
    EXPECT_TRUE(stored.find("meine")->sort_desc);

    // The older name of the view is read as its present one, and the entries with an empty name or
    // without an object must not spoil the reading.
    store_.set_setting("contacts.saved_views", R"({"Kunden aktiv": {"type": "Alle"}, "": {}, "x": 1})");
    EXPECT_EQ(ContactsSavedViews::read(&store_).find("aktive Kunden")->type, "Alle");
    store_.set_setting("contacts.saved_views", "{damaged");
    // Changing the views over unreadable text keeps that text under a second key, so that nothing
    // is lost for good.
    mine.change(&store_, [](auto& views) { views.remove("meine"); });
    EXPECT_EQ(store_.get_setting("contacts.saved_views.damaged"), "{damaged");
    // Without a store the change reports false but still holds for this copy.
    EXPECT_FALSE(mine.change(nullptr, [](auto& views) { views.put("kurz", {}); }));
    EXPECT_TRUE(mine.find("kurz"));
}

TEST(VendorEnrichment, FillsOnlyWhatIsMissing)
{
    const Vendor stored{.vendor_number = "L1", .name = "Holz", .iban = "DE02 1203", .bic = "AAA"};
    // Name and IBAN differ only in case and blanks, which is no conflict. The email is missing and
    // gets filled in; the BIC differs, so the stored one stays and the user is asked.
    const auto result = build_vendor_enrichment(
        stored, {.name = "HOLZ ", .contact_email = "a@b.de", .iban = "de021203", .bic = "BBB"});
    ASSERT_EQ(result.updates.size(), 1u);
    EXPECT_EQ(result.enriched.contact_email, "a@b.de");
    ASSERT_EQ(result.conflicts.size(), 1u);
    EXPECT_THAT(result.question(), HasSubstr("- BIC: vorhanden='AAA' | Vorschlag='BBB'"));
    EXPECT_EQ(result.enriched.bic, "AAA");
    EXPECT_TRUE(build_vendor_enrichment(stored, {}).empty());

    // BIC and bank name are missing in the stored vendor, but the proposal belongs to another
    // IBAN. Filling them in would join one account with the bank of another.
    const Vendor other_account{.iban = "DE99", .bic = "BBB", .bank_name = "Bank"};
    EXPECT_TRUE(build_vendor_enrichment({.iban = "DE02"}, other_account).updates.empty())
        << "of another bank";
}

}
}
