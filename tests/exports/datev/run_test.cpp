/*
 * Runs the accounting export against a small store and checks what it books, warns of, asks and
 * remembers. Most tests save invoices, call run_datev() for April 2026 and read the written batch
 * back; some build a DatevExport alone, which shows the warnings for a period without handing it
 * over. What one run leaves behind, such as registered invoices, customer accounts and run
 * history, shapes the next, so the order of saving and running matters. EditedInvoices goes
 * through the editor's form instead of ready-made snapshots.
 */
#include "exports/datev/run.h"

#include "exports/datev/booking_batch_reader.h"
#include "exports/datev/older_invoices.h"
#include "exports/runs/history.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_export.h"
#include "sales/form/snapshot_builder.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::Pair;

// Gives the tests one way to export April and keeps the questions that the export put to the user,
// over all runs of a test.
class DatevRunTest : public ExportTest {
protected:
    // Makes a new job for each call, so changes a test has made to settings_ in between take
    // effect. By default the user refuses, and what cannot be booked then blocks the run.
    ExportResult run_datev(DatevRunOptions options = {}, bool user_agrees = false)
    {
        auto work = job();
        work.target = data_.scratch() / "April.csv";
        // The answer is captured by value and the fixture by pointer: the job may be copied, and
        // the questions still land in the one list.
        work.agrees = [=, this](const std::string& question) {
            questions_.push_back(question);
            return user_agrees;
        };
        return export_datev_extf700(work, options);
    }
    std::vector<std::string> questions_;
    // The table name is pasted into the statement, so only fixed names belong here.
    size_t count(const std::string& table) { return select("SELECT 1 FROM " + table).size(); }
};

// As the editor saves them.
class EditedInvoices : public DatevRunTest {
protected:
    struct Position {
        double net;
        double rate;
    };
    // Builds a final April invoice from form rows and saves the resulting snapshot. Net and rate
    // are all a row needs; anything unusual is set through the last parameter.
    void type(const std::string& number, const std::string& customer, std::vector<Position> positions,
        const std::string& variant = "STANDARD", const std::function<void(sales::EditorForm&)>& more = {})
    {
        sales::EditorForm form;
        form.doc_number = number;
        form.doc_date = "2026-04-15";
        form.status = "FINAL";
        form.invoice_variant = variant;
        for (const auto& each : positions) {
            // Rows are appended behind the one a new form already has, so a caller who changes
            // them has to count from the end.
            auto& row = form.positions.emplace_back();
            row.description = "Leistung";
            row.quantity = 1;
            row.unit_price = each.net;
            row.tax_rate = each.rate;
        }
        // Comes after the defaults, so a test can override the status or date set above.
        if (more)
            more(form);
        sales::PartyForms parties;
        parties.company.name = "Tischlerei Lang";
        parties.buyer.name = "Kunde " + customer;
        parties.buyer.customer_number = customer;
        const sales::FormSource source(form, parties, [] { return Json::object(); });
        auto build = sales::SnapshotService(source).build_snapshot_from_ui("INVOICE");
        // A failed assertion leaves only this helper; the test itself goes on without the invoice.
        ASSERT_EQ(build.error, "");
        sales::set_document_number(build.snapshot, number);
        save(build.snapshot);
    }
};

// The month by hand. K-1 owes 128.50 + 107.00; K-2 1190.00 for the whole job, of which 357.00 were asked for
// before; K-3 nothing after the cancellation.
TEST_F(EditedInvoices, AreBookedAsItWouldBeDoneByHand)
{
    // Gives revenue accounts of four digits, 8400 and 8300, where the other tests see 84000000.
    settings_["datev"]["extf700"]["account_length"] = 4;
    type("RE-1", "K-1", {{100, 19}, {20, 7}, {0, 0}});
    type("GS-1", "K-1", {{10, 19}}, "CREDIT_NOTE");
    type("RE-2", "K-1", {{100, 7}});
    type("AZ-1", "K-2", {{300, 19}}, "DOWN_PAYMENT");
    // Deducts the 300 net that AZ-1 asked for. The customer's account must end at 357.00 + 833.00
    // = 1190.00, and revenue must hold the 1000 net once.
    type("SR-1", "K-2", {{1000, 19}}, "FINAL_INVOICE", [](sales::EditorForm& form) {
        form.prepay_rows = {{.invoice_reference = "AZ-1", .tax_rate = "19", .amount_net = "300"}};
    });
    type("RE-3", "K-3", {{50, 19}});
    type("ST-3", "K-3", {{50, 19}}, "CANCELLATION_INVOICE",
        [](sales::EditorForm& form) { form.invoice_storno_mode = "CORRECTION"; });
    // Neither this draft nor the May invoice below may be booked, and only the draft earns a
    // warning. Either one would show as an extra 1188.81 on 8400.
    type("RE-4", "K-1", {{999, 19}}, "STANDARD", [](sales::EditorForm& form) { form.status = "DRAFT"; });
    type("RE-5", "K-1", {{999, 19}}, "STANDARD",
        [](sales::EditorForm& form) { form.doc_date = "2026-05-01"; });

    const auto result = run_datev();
    EXPECT_THAT(codes(result.blockers), IsEmpty());
    EXPECT_THAT(codes(result.warnings), ElementsAre("DATEV_INVOICE_STATUS_SKIPPED"));
    ASSERT_EQ(result.csv_path.filename(), "EXTF_April_Buchungen.csv");
    const BookingBatchReader batch(result.csv_path);
    EXPECT_EQ(batch.bookings(), 9U);
    std::map<std::string, std::string> customers;
    for (const auto& customer : parties::Customers(store_).list_customers())
        customers[customer.customer_number] = batch.balances().at(customer.datev_debtor_number);
    EXPECT_THAT(customers, ElementsAre(Pair("K-1", "235.50"), Pair("K-2", "1190.00"), Pair("K-3", "0.00")));
    // Net at 19 %: 100 - 10 + 1000 + 50 - 50 = 1090, which is 1297.10 gross. At 7 % stand 20 + 100
    // = 120 net, 128.40 gross.
    EXPECT_THAT(batch.balances(), Contains(Pair("8400", "-1297.10")));
    EXPECT_THAT(batch.balances(), Contains(Pair("8300", "-128.40")));
    EXPECT_THAT(test::read_text(data_.scratch() / "April_Stammdaten.csv"), HasSubstr("\"Kunde K-2\""));
}

TEST_F(EditedInvoices, SayWhyThereIsNoVat)
{
    // Takes pairs of VAT category and net. Only S is taxed, at 19 %; the other categories get a
    // rate of zero and need a reason. The customer's name is long on purpose, so that the booking
    // text runs out of room.
    const auto sell = [&](const char* number, std::vector<std::pair<const char*, double>> positions) {
        std::vector<Position> rows;
        for (const auto& [category, net] : positions)
            rows.push_back({net, *category == 'S' ? 19.0 : 0.0});
        type(number, "Gesellschaft für Brauchtum und Geschichte", rows, "STANDARD",
            [&](sales::EditorForm& form) {
                // Points at the first of the rows just added, so that the categories meet the nets
                // they belong to.
                auto row = form.positions.end() - std::ssize(positions); // a new form has an empty one
                for (const auto& [category, net] : positions)
                    (row++)->vat_category = category;
            });
    };
    sell("RE 1", {{"K", 10}});
    EXPECT_THAT(warnings_for_user(run_datev().warnings),
        ElementsAre(HasSubstr("8120, das für Ausfuhren gilt: innergem. Lieferung (RE 1).")))
        << "the cleaned number is for the report";
    // Saving under the same number replaces the invoice, so each round sees one RE 1 with one
    // category.
    for (const auto& [category, reason] : {std::pair("E", "steuerfrei im Inland"), {"Z", "Nullsteuersatz"}}) {
        sell("RE 1", {{category, 10}});
        EXPECT_THAT(
            warnings_for_user(run_datev().warnings), Contains(HasSubstr(std::string(reason) + " (RE 1)")));
    }
    // The seller's status as a small business gives the reason here, with no category set by the
    // test.
    save(with(invoice("RE 1", {{0, 10}}), {{"seller.small_business", true}}));
    EXPECT_THAT(warnings_for_user(run_datev().warnings), Contains(HasSubstr("§ 19 (RE 1)")));
    sell("RE 1", {{"K", 10}});
    sell("RE-2", {{"S", 20}, {"AE", 30}, {"G", 40}});
    const auto result = run_datev();
    EXPECT_THAT(warnings_for_user(result.warnings),
        Contains(HasSubstr(": Ausfuhr (RE-2); innergem. Lieferung (RE 1); § 13b (RE-2).")));
    std::vector<std::string> texts;
    // Booking rows are those with 125 fields; the other rows become empty texts, which the check
    // for a superset passes over. Field 0 holds the amount and field 13 the text.
    for (const auto& row : read_csv(*decode_text(test::read_text(result.csv_path)), ';'))
        texts.push_back(row.fields.size() == 125 ? row.fields[0] + " " + row.fields[13] : "");
    // The text holds 60 characters at most, and the name gives way, not the reason or the rate.
    // With § 13b and the rate 16 characters are taken, so the name breaks off at "Brauc"; Ausfuhr
    // needs two more and leaves "Bra". RE 1 has a single rate and shows none.
    EXPECT_THAT(texts,
        testing::IsSupersetOf({"10,00 Rechnung RE 1 - Kunde Gesellschaft für, innergem. Lieferung",
            "23,80 Rechnung RE-2 - Kunde Gesellschaft für Brauchtum (19.0%/S0)",
            "30,00 Rechnung RE-2 - Kunde Gesellschaft für Brauc, § 13b (0.0%/Z)",
            "40,00 Rechnung RE-2 - Kunde Gesellschaft für Bra, Ausfuhr (0.0%/Z)"}));
}

// Each down payment asks for all the work done so far, less what was asked for before.
TEST_F(EditedInvoices, CountGrowingDownPaymentsOnce)
{
    // The lambda takes its own copy of the list, because it is called after this function has
    // returned.
    const auto deducting = [](std::vector<std::string> earlier) {
        return [=](sales::EditorForm& form) {
            for (const auto& number : earlier)
                form.prepay_rows.push_back(
                    {.invoice_reference = number, .tax_rate = "19", .amount_net = "300"});
        };
    };
    type("AZ-1", "K-1", {{300, 19}}, "DOWN_PAYMENT");
    type("AZ-2", "K-1", {{600, 19}}, "DOWN_PAYMENT", deducting({"AZ-1"}));
    // The final invoice asks for 1000 - 300 - 300 = 400 net. Revenue must end at 1000 net, 1190.00
    // gross; adding up the three papers without their deductions would give 1900 net.
    type("SR-1", "K-1", {{1000, 19}}, "FINAL_INVOICE", deducting({"AZ-1", "AZ-2"}));
    const auto result = run_datev();
    ASSERT_TRUE(result.success);
    EXPECT_THAT(BookingBatchReader(result.csv_path).balances(), Contains(Pair("84000000", "-1190.00")));
}

TEST_F(DatevRunTest, BooksEachInvoiceOnceWhenOnlyTheNewIsAskedFor)
{
    save(invoice("RE-1", {{19, 100}}));
    save(invoice("RE-2", {{19, 100}}));
    EXPECT_TRUE(run_datev().success);
    EXPECT_EQ(count("datev_export_items"), 2U);
    EXPECT_EQ(select("SELECT 1 FROM audit_events WHERE action = 'invoice_exported'").size(), 2U);
    // An empty run is a blocker and not a success with an empty file, and it still enters the
    // history.
    EXPECT_THAT(codes(run_datev({.only_new = true}).blockers), ElementsAre("DATEV_EXPORT_EMPTY"));

    save(invoice("RE-3", {{19, 100}}));
    const auto delta = run_datev({.only_new = true});
    EXPECT_TRUE(delta.success);
    EXPECT_EQ(delta.booking_row_count, 1);
    // Without only_new everything is booked again, with a warning. That makes four runs: the
    // first, the empty one, the one for RE-3 and this.
    EXPECT_THAT(codes(run_datev().warnings), ElementsAre("DATEV_EXPORTED_AGAIN"));
    EXPECT_EQ(ExportHistoryService(store_.db_path()).list_export_runs().size(), 4U);
}

TEST_F(DatevRunTest, NamesInvoicesThatWereIssuedAfterTheirMonthHadGone)
{
    save(invoice("RE-1", {{19, 100}}));
    save(with(invoice("RE-0", {{19, 100}}), {{"doc.document_date", "2026-03-31"}})); // before the first run
    save(with(invoice("RE-3", {{19, 100}}), {{"doc.document_date", "2026-05-02"}}));
    EXPECT_THAT(codes(run_datev().warnings), IsEmpty());

    // Saved after April went out. Of the invoices not yet exported only this one may be named for
    // May: March was never handed over, and RE-3 belongs to May itself.
    save(invoice("RE-2", {{19, 100}}));
    const auto work = job("2026-05-01", "2026-05-31");
    const DatevExport may(work);
    ASSERT_THAT(codes(may.result().warnings), ElementsAre("DATEV_INVOICES_FORGOTTEN"));
    EXPECT_THAT(may.result().warnings[0].message, HasSubstr("übergeben hat: 1 (RE-2)."));
}

TEST_F(DatevRunTest, NamesWorkOfTheYearBefore)
{
    // The period's end decides where there is one, and an empty end leaves the service date to
    // count alone. Down payments are not named, whatever the date.
    const auto sell
        = [&](const char* number, const char* begin, const char* end, const char* variant = "STANDARD") {
              save(with(invoice(number, {{19, 100}}),
                  {{"invoice.service_date", begin}, {"invoice.service_period_end", end},
                      {"invoice.invoice_variant", variant}}));
          };
    sell("RE-1", "2025-12-22", "");
    sell("RE-2", "2025-12-22", "2026-01-05"); // done this year
    sell("RE-3", "2026-03-30", ""); // only the month before
    sell("AZ-1", "2025-12-22", "", "DOWN_PAYMENT");
    EXPECT_THAT(warnings_for_user(run_datev().warnings), ElementsAre(HasSubstr("Vorjahres: 1 (RE-1).")));
}

TEST_F(DatevRunTest, RefusesAccountsThatAreNoNumbers)
{
    save(invoice("RE-1", {{19, 100}}));
    // Accounts are judged only when a booking needs them, so a bad entry for 7 % does not stop a
    // month with 19 % alone.
    settings_["datev"]["extf700"]["revenue_accounts_by_vat"]["7.0"] = "-"; // never used
    EXPECT_TRUE(run_datev().success);
    settings_["datev"]["extf700"]["revenue_accounts_by_vat"]["19.0"] = "8.400";
    EXPECT_THAT(codes(run_datev().blockers), ElementsAre("DATEV_REVENUE_ACCOUNT_INVALID"));
}

TEST_F(DatevRunTest, KnowsWhatItsPackageHoldsHoweverLateItIsCancelled)
{
    save(invoice("RE-1", {{19, 100}}));
    auto work = job();
    work.target = data_.scratch() / "April.csv";
    const auto zip = data_.scratch() / "Paket.zip";
    // Starts to say yes at the moment the package exists. From then on the run must ignore it and
    // register its invoices, or they would be handed over a second time.
    work.cancelled = [&] { return std::filesystem::exists(zip); };
    EXPECT_TRUE(export_datev_extf700(work, {}, [&](const DatevExport&) {
        test::write_text(zip, "PK");
        return zip;
    }).success);
    EXPECT_EQ(count("datev_export_items"), 1U);
}

TEST_F(DatevRunTest, AsksForNothingThatHasNoBookings)
{
    save(invoice("RE-1", {{19, 100}}));
    // An invoice over zero has nothing to book, so no run can ever take it; June must not name it
    // as forgotten.
    save(with(invoice("RE-0", {{19, 0}}), {{"doc.document_date", "2026-05-02"}}));
    run_datev();
    const auto june = job("2026-06-01", "2026-06-30");
    EXPECT_THAT(codes(DatevExport(june).result().warnings), IsEmpty());
}

TEST_F(DatevRunTest, NamesInvoicesWhoseDateNobodyCanRead)
{
    save(invoice("RE-1", {{19, 100}}));
    // With slashes the date cannot be read, so the invoice fits no period. It must be named
    // instead of being dropped in silence.
    save(with(invoice("RE-2", {{19, 100}}), {{"doc.document_date", "2026/03/01"}}));
    EXPECT_THAT(
        warnings_for_user(run_datev().warnings), ElementsAre(HasSubstr("nicht lesbar ist: 1 (RE-2)")));
}

TEST_F(DatevRunTest, LeavesOutWhatCannotBeBookedWhenTheUserAgrees)
{
    save(invoice("RE-1", {{19, 100}}));
    save(with(invoice("RE-2", {{19, 100}}), {{"doc.currency", "USD"}}));
    save(with(invoice("RE-3", {{16, 100}}), {{"doc.document_date", "2026-04-16"}}));
    // The user was asked once and refused, so both reasons come back as blockers. The next run
    // puts the second question, which names both invoices together.
    EXPECT_THAT(codes(run_datev().blockers),
        testing::UnorderedElementsAre("DATEV_CURRENCY_UNSUPPORTED", "DATEV_REVENUE_ACCOUNT_MISSING"));
    const auto result = run_datev({}, true);
    ASSERT_TRUE(result.success);
    EXPECT_EQ(result.invoice_count, 1);
    EXPECT_EQ(questions_.size(), 2U);
    EXPECT_THAT(questions_.back(), testing::AllOf(HasSubstr("RE-2: Nur EUR"), HasSubstr("RE-3: Erlöskonto")));
    EXPECT_THAT(warnings_for_user(result.warnings), Contains(HasSubstr("RE-2: Nur EUR")));
    // The newest run comes first. What was left out is kept with it, so the history can tell later
    // why RE-3 is missing.
    EXPECT_THAT(select("SELECT error_details AS text FROM export_runs ORDER BY run_id DESC").at(0)["text"],
        HasSubstr("RE-3"));

    // Invoices left out by agreement are not registered and so are named in later months, but
    // without the advice to export only what is new, which would not help them.
    const auto later = job("2026-05-01", "2026-05-31");
    const DatevExport may(later);
    ASSERT_THAT(codes(may.result().warnings), ElementsAre("DATEV_INVOICES_FORGOTTEN"));
    EXPECT_THAT(may.result().warnings[0].message,
        testing::AllOf(HasSubstr("nicht buchen lassen: 2"), Not(HasSubstr("Nur Delta"))));
    // Nothing but these is left in April: there is nothing to ask.
    EXPECT_THAT(run_datev({.only_new = true}, true).blockers.front().message, HasSubstr("als Beleg"));
    EXPECT_EQ(questions_.size(), 2U);

    // Now the account for 19 % is gone too, which RE-1 needs. Agreement does not get past this,
    // and the user is not asked.
    settings_["datev"]["extf700"]["revenue_accounts_by_vat"]["19.0"] = "";
    EXPECT_THAT(codes(run_datev({}, true).blockers), Contains("DATEV_REVENUE_ACCOUNT_MISSING"));
    EXPECT_EQ(questions_.size(), 2U) << "settings are to be mended";
}

// Three stored customers share a name and differ by address. The invoices carry no customer
// number, so name and address have to decide.
TEST_F(DatevRunTest, BooksBuyersWithoutNumberOnAccountsOfTheirOwn)
{
    parties::Customers customers(store_);
    customers.upsert_customer({.customer_number = "K-7",
        .name = "Adler",
        .street = "Hauptstraße",
        .house_no = "5",
        .city = "Kiel"});
    for (const char* street : {"Am Markt 1", "Deich 9"})
        customers.upsert_customer({.name = "Adler", .street = street, .city = "Kiel"});
    const auto sell = [&](const char* number, const char* name, const char* street) {
        save(with(invoice(number, {{19, 100}}, ""),
            {{"buyer.name", name}, {"buyer.street", street}, {"buyer.city", "Kiel"}}));
    };
    // Must find K-7 despite capitals, the shortened street and a house number that stands in the
    // same field.
    sell("RE-1", "ADLER", "Hauptstr. 5");
    sell("RE-2", "Adler", "Am Markt 1");
    // Nobody is stored at this address. RE-3 and RE-4 must lead to one new customer between them,
    // whose account then holds 238.00.
    sell("RE-3", "Adler", "Hafen 3");
    sell("RE-4", "Adler", "Hafen 3");
    sell("RE-5", "Adler", "Deich 9");
    // The first run gives four accounts, three to stored customers and one to the new one. The
    // second must find them all again and give none.
    for (int run = 0; run < 2; ++run) {
        const auto result = run_datev();
        ASSERT_TRUE(result.success);
        EXPECT_EQ(result.debtor_assignments.size(), run == 0 ? 4U : 0U);
        std::map<std::string, std::string> accounts;
        const auto balances = BookingBatchReader(result.csv_path).balances();
        for (const auto& customer : customers.list_customers())
            accounts[customer.street] = balances.at(customer.datev_debtor_number);
        EXPECT_THAT(accounts,
            ElementsAre(Pair("Am Markt 1", "119.00"), Pair("Deich 9", "119.00"), Pair("Hafen 3", "238.00"),
                Pair("Hauptstraße", "119.00")));
    }
}

// Invoices keep name, address and number as they were when issued, while the customer's record
// moves on. A former state must lead to the same record, unless it fits two people.
TEST_F(DatevRunTest, StoresNobodyAgainWhoHasMarriedMovedOrMayBeOneOfTwo)
{
    parties::Customers customers(store_);
    const auto sell = [&](const char* number, const parties::Customer& customer) {
        save(with(invoice(number, {{19, 100}}, customer.customer_number),
            {{"buyer.name", customer.name}, {"buyer.street", customer.street}}));
    };
    parties::Customer anna{.name = "Anna Lang", .street = "Weg 1"};
    // With the id set, the later calls change this record; without it they could add another.
    anna.id = customers.upsert_customer(anna);
    sell("RE-1", anna);
    anna.name = "Anna Meier";
    anna.street = "Kai 7";
    anna.customer_number = "K-1";
    customers.upsert_customer(anna);
    sell("RE-2", anna);
    // No invoice ever carried this number, so RE-1 and RE-2 can be matched only through what the
    // customer was before.
    anna.customer_number = "K-2";
    customers.upsert_customer(anna);

    parties::Customer father{.name = "Hans Voß", .street = "Weg 2"};
    father.id = customers.upsert_customer(father);
    customers.upsert_customer({.name = "Hans Voß", .street = "Weg 2"}); // his son
    sell("RE-3", father);
    // After the move RE-3 fits the father by his past and the son by his present. Neither may
    // simply be given it, so a record of its own is made.
    father.street = "Kai 9";
    customers.upsert_customer(father);
    // The first run gives accounts to the married customer and to the new record; later runs must
    // find both.
    for (const size_t new_accounts : {2, 0, 0})
        EXPECT_EQ(run_datev().debtor_assignments.size(), new_accounts);
    EXPECT_EQ(customers.list_customers().size(), 4u) << "one stands for father or son";
}

TEST_F(DatevRunTest, BringsNobodyBackWhoIsForgotten)
{
    parties::Customers customers(store_);
    parties::Customer eva{.customer_number = "K-1", .name = "Eva Lang", .street = "Weg 1", .city = "Ulm"};
    eva.id = customers.upsert_customer(eva);
    save(with(invoice("RE-1", {{19, 100}}), {{"buyer.name", eva.name}, {"buyer.street", eva.street}}));
    eva.customer_number = "K-2";
    customers.upsert_customer(eva);
    EXPECT_EQ(run_datev().debtor_assignments.size(), 1U);

    // Read afresh, because the run has given the customer an account that the local copy does not
    // know.
    auto forgotten = *customers.find_customer("K-2");
    forgotten.name = "Gelöscht";
    forgotten.street.clear();
    forgotten.city.clear();
    customers.upsert_customer(forgotten);
    // Name, address and number of RE-1 no longer match anything in the record, yet the run must
    // not store the old data as a new customer.
    EXPECT_THAT(run_datev().debtor_assignments, IsEmpty());
    EXPECT_EQ(customers.list_customers().size(), 1U);
}

TEST_F(DatevRunTest, KeepsTheAccountOfWhoMovedOrGotAnotherNumber)
{
    parties::Customers customers(store_);
    // An empty number gives the first customer and K-100 the second. Both have accounts already,
    // so a new assignment would mean that somebody was not recognised.
    for (const char* number : {"", "K-100"})
        customers.upsert_customer({.customer_number = number,
            .name = std::string("Kunde ") + (*number ? "Voß" : "Öz"),
            .street = "Neue Str. 2",
            .city = "Ulm",
            .datev_debtor_number = *number ? "100000002" : "100000001"});
    // Only name and city still fit; the street is the one before the move.
    save(with(invoice("RE-1", {{19, 100}}, ""),
        {{"buyer.name", "Kunde Öz"}, {"buyer.street", "Alter Weg 7"}, {"buyer.city", "Ulm"}}));
    // K-9 is no longer on record; name and address must lead to the account, with Straße and Str.
    // taken as the same.
    save(with(invoice("RE-2", {{19, 200}}, "K-9"),
        {{"buyer.name", "Kunde Voß"}, {"buyer.street", "Neue Straße 2"}, {"buyer.city", "Ulm"}}));
    const auto result = run_datev();
    ASSERT_TRUE(result.success);
    EXPECT_THAT(result.debtor_assignments, IsEmpty());
    EXPECT_THAT(BookingBatchReader(result.csv_path).balances(),
        testing::AllOf(Contains(Pair("100000001", "119.00")), Contains(Pair("100000002", "238.00"))));
    EXPECT_EQ(customers.list_customers().size(), 2U);

    // The latest invoice by date, though not by number. Its spelling of the name is the one that
    // goes into the master data.
    save(with(invoice("RE-0", {{19, 100}}, "K-100"),
        {{"buyer.name", "Voß & Sohn"}, {"doc.document_date", "2026-04-30"}}));
    ASSERT_TRUE(run_datev().success);
    EXPECT_THAT(
        test::read_text(data_.scratch() / "April_Stammdaten.csv"), HasSubstr("100000002\";\"Voß & Sohn\""));
}

TEST_F(DatevRunTest, LeavesEverythingToBeBookedWhenItIsBlocked)
{
    save(invoice("RE-1", {{19, 100}}));
    // The rows add up to 119.00 and the total says 500, which no booking could satisfy.
    save(with(invoice("RE-2", {{19, 100}}), {{"amounts.total_gross", 500}}));
    // Stands for a file of an earlier export: a blocked run must leave its content alone.
    test::write_text(data_.scratch() / "EXTF_April_Buchungen.csv", "März");

    const auto blocked = run_datev();
    EXPECT_FALSE(blocked.success);
    EXPECT_THAT(codes(blocked.blockers), ElementsAre("DATEV_TOTAL_MISMATCH"));
    EXPECT_EQ(test::read_text(data_.scratch() / "EXTF_April_Buchungen.csv"), "März");
    EXPECT_EQ(count("datev_export_items"), 0U);
    // The failed run is recorded all the same, and a report is written; customers and invoices
    // stay untouched.
    EXPECT_EQ(count("datev_export_runs"), 1U);
    EXPECT_THAT(parties::Customers(store_).list_customers(), IsEmpty());
    EXPECT_TRUE(std::filesystem::exists(blocked.report_path));

    save(invoice("RE-2", {{19, 100}}));
    // A folder under the file's name makes writing fail. Neither file may then count as handed
    // over.
    std::filesystem::create_directories(data_.scratch() / "April_Stammdaten.csv"); // cannot be written
    EXPECT_THAT(codes(run_datev().blockers), ElementsAre("DATEV_CSV_WRITE_FAILED"));
    EXPECT_EQ(count("datev_export_items"), 0U);
    for (const auto* name : {"April_Stammdaten.csv", "EXTF_April_Buchungen.csv"})
        std::filesystem::remove(data_.scratch() / name);
    // The same the other way round: now the bookings fail, and the master data from before must be
    // back in place. The two files change together or not at all.
    test::write_text(data_.scratch() / "April_Stammdaten.csv", "März");
    std::filesystem::create_directories(data_.scratch() / "EXTF_April_Buchungen.csv");
    EXPECT_THAT(codes(run_datev().blockers), ElementsAre("DATEV_CSV_WRITE_FAILED"));
    EXPECT_EQ(test::read_text(data_.scratch() / "April_Stammdaten.csv"), "März");

    auto cancelled = job();
    // Cancelling throws, where blockers would come back in the result.
    cancelled.cancelled = [] { return true; };
    EXPECT_THROW(export_datev_extf700(cancelled), ExportCancelled);
}

TEST_F(DatevRunTest, GivesAccountsAboveAllThatWereEverUsed)
{
    // Customer accounts are one digit longer than this, so five digits are valid here and the
    // seven of 1400001 are not.
    settings_["datev"]["extf700"]["account_length"] = 4;
    parties::Customers customers(store_);
    // The number of a deleted customer stays taken: the next one given is 10008, not 10007.
    customers.upsert_customer({.customer_number = "K-0", .name = "Gelöscht", .datev_debtor_number = "10007"});
    customers.delete_customer("K-0");
    customers.upsert_customer({.customer_number = "K-9", .name = "Alt", .datev_debtor_number = "1400001"});
    // The seven-digit number in this snapshot is neither used for its customer nor counted as the
    // highest so far.
    save(with(invoice("RE-1", {{19, 100}}), {{"buyer.datev_debtor_number", "1400001"}}));
    save(invoice("RE-2", {{19, 100}}));
    const auto result = run_datev();
    ASSERT_EQ(result.debtor_assignments.size(), 1U);
    EXPECT_EQ(result.debtor_assignments[0].assigned_debtor_number, "10008");

    save(invoice("RE-3", {{19, 100}}, "K-9"));
    EXPECT_THAT(codes(run_datev().blockers), ElementsAre("DATEV_DEBTOR_NUMBER_INVALID"));
    save(invoice("RE-4", {{19, 100}}, "K-8"));
    customers.upsert_customer({.customer_number = "K-8", .name = "Alt", .datev_debtor_number = "1400002"});
    // The refused run before has asked already; only the question of the next run is to be
    // counted.
    questions_.clear();
    EXPECT_TRUE(run_datev({}, true).success);
    EXPECT_EQ(questions_.size(), 1U) << "once for all customers";
    // By agreeing the user lets the export replace the unusable number with one of the right
    // length.
    EXPECT_EQ(customers.find_customer("K-9")->datev_debtor_number.size(), 5U);
}

// Two colleagues have given the same one, each in a working copy.
TEST_F(DatevRunTest, NamesCustomersWhoShareAnAccount)
{
    parties::Customers customers(store_);
    for (const auto& [number, account] :
        {std::pair("K-1", "100000001"), {"K-2", "100000001"}, {"K-3", "100000002"}})
        customers.upsert_customer({.customer_number = number,
            .name = std::string("Kunde ") + number,
            .datev_debtor_number = account});
    save(invoice("RE-3", {{19, 100}}, "K-3"));
    // K-1 and K-2 share an account already, but neither has an invoice in this batch, so there is
    // nothing to say yet.
    EXPECT_THAT(run_datev().warnings, IsEmpty());
    save(invoice("RE-1", {{19, 100}}, "K-1"));
    // Asks only for the new, because RE-3 would otherwise add its own warning of being exported
    // again. K-2 is named although only K-1 has an invoice.
    const auto warnings = warnings_for_user(run_datev({.only_new = true}).warnings);
    EXPECT_THAT(warnings, ElementsAre(HasSubstr(": 100000001 (Kunde K-1, Kunde K-2).")));
}

TEST_F(DatevRunTest, NeedsNoRightToWriteOnceAllCustomersHaveAccounts)
{
    save(invoice("RE-1", {{19, 100}}));
    auto viewer = job();
    // Without the right to write, no account can be stored for K-1, and a batch must not use a
    // number that nobody remembers.
    viewer.source.may_write = false;
    viewer.target = data_.scratch() / "April.csv";
    const auto blocked = export_datev_extf700(viewer);
    ASSERT_THAT(codes(blocked.blockers), ElementsAre("DATEV_DEBTOR_PERSIST_FAILED"));
    EXPECT_THAT(blocked.blockers[0].message, HasSubstr("K-1"));

    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-1", .name = "Kunde", .datev_debtor_number = "100000001"});
    const auto written = export_datev_extf700(viewer);
    EXPECT_TRUE(written.success);
    // The batch is written, but its invoices cannot be registered, so the user has to be told that
    // they will still count as new.
    EXPECT_THAT(codes(written.warnings), ElementsAre("DATEV_EXPORT_REGISTRY_UNAVAILABLE"));
}

// Invoices name their company twice, by name and by id. Here the ids are all the same, so the
// names have to tell the companies apart.
TEST_F(DatevRunTest, KeepsCompaniesApart)
{
    const auto sell = [&](const char* number, const char* company, const char* id) {
        save(with(invoice(number, {{19, 100}}), {{"seller.name", company}, {"doc.mandant_id", id}}));
    };
    sell("A-1", "A GmbH", "1");
    sell("B-1", "B GmbH", "1"); // B was entered anew since, and its first row given to A
    // With no company chosen the bookings of both would go into one batch, which earns a warning.
    EXPECT_THAT(codes(DatevExport(job()).result().warnings), ElementsAre("DATEV_SEVERAL_COMPANIES"));
    parties::Companies companies(store_);
    for (const char* name : {"A GmbH", "B GmbH"})
        companies.upsert_company({.name = name});
    auto work = job();
    work.company_id = companies.get_company_profile("B GmbH")->company_profile_id;
    const auto warnings = DatevExport(work).result().warnings;
    EXPECT_THAT(codes(warnings), ElementsAre("DATEV_CLIENT_NUMBER_WRITTEN"));
    EXPECT_THAT(warnings[0].message, HasSubstr("Mandantennummer 54321"));
    for (const auto* company : {"A GmbH", "B GmbH"})
        save(with(invoice(std::string("Entwurf ") + company, {{19, 100}}),
            {{"seller.name", company}, {"meta.status", "DRAFT"}}));
    // Of the two drafts only that of the chosen company is reported, so there are two warnings and
    // not three.
    EXPECT_THAT(DatevExport(work).result().warnings.at(0).message, HasSubstr("Entwurf B GmbH: "));
    EXPECT_EQ(DatevExport(work).result().warnings.size(), 2U);
    // This company is not stored. Its invoice is left out of the batch for B and named, so that it
    // does not vanish unnoticed.
    sell("C-1", "C GmbH", "1");
    EXPECT_THAT(warnings_for_user(DatevExport(work).result().warnings), Contains(HasSubstr("1 (C-1)")));
    work.target = data_.scratch() / "B.csv";
    const auto result = export_datev_extf700(work);
    EXPECT_EQ(result.invoice_count, 1);
    EXPECT_EQ(result.skipped_by_mandant_count, 2);
    EXPECT_THAT(test::read_text(result.csv_path), testing::Not(HasSubstr("A-1")));
}

TEST_F(DatevRunTest, BooksTheFeeThatTheReminderAskedForOnce)
{
    // A reference into settings_, so the two lines below change the settings that run_datev()
    // uses.
    auto& block = settings_["datev"]["extf700"];
    block["export_dunning"] = true;
    block["dunning_fee_account"] = "8405";
    // Dated before April: only the reminder falls into the month. The invoice's number is made of
    // digits because invoice_id has to match it.
    save(with(invoice("12", {{19, 100}}), {{"doc.document_date", "2026-03-01"}}));
    // The second reminder asks for no fee and must not add a booking or count among the fees.
    for (const auto* note : {R"({"fee_amount": 7.5})", R"({"fee_amount": 0})"})
        run("INSERT INTO dunning_events (invoice_id, stage, action, note, created_at)"
            " VALUES (12, 1, 'GENERATED', ?, '2026-04-20 09:00:00')",
            {note});
    const auto result = run_datev();
    ASSERT_TRUE(result.success) << codes(result.blockers).at(0);
    EXPECT_THAT(BookingBatchReader(result.csv_path).balances(), Contains(Pair("84050000", "-7.50")));
    // Fees are registered like invoices, so a second run for the new finds nothing.
    EXPECT_THAT(codes(run_datev({.only_new = true}).blockers), ElementsAre("DATEV_EXPORT_EMPTY"));
    EXPECT_THAT(warnings_for_user(run_datev().warnings), ElementsAre(HasSubstr("1 von 1 Mahngebühren")));

    // Written when the month had gone.
    save(with(invoice("13", {{19, 100}}), {{"doc.document_date", "2026-03-01"}, {"doc.currency", "USD"}}));
    for (const int invoice : {12, 13, 14}) // in euros, in dollars, and none
        run("INSERT INTO dunning_events (invoice_id, stage, action, note, created_at)"
            " VALUES (?, 2, 'GENERATED', '{\"fee_amount\": 9}', '2026-04-27 09:00:00')",
            {invoice});
    // Only the fee of invoice 12 can still be booked, so it alone is named; the dollar invoice and
    // the unknown number 14 stay out. Once April has been exported again for the new, May has
    // nothing left to say.
    const auto may = job("2026-05-01", "2026-05-31");
    EXPECT_THAT(warnings_for_user(DatevExport(may).result().warnings),
        ElementsAre(HasSubstr("Mahngebühren, die noch kein Export übergeben hat: 1 (Stufe 2 zu 12).")));
    EXPECT_EQ(run_datev({.only_new = true}).booking_row_count, 1);
    EXPECT_THAT(codes(DatevExport(may).result().warnings), IsEmpty());
}

TEST_F(DatevRunTest, BooksFeesOnTheUsualAccountWhereNoneIsNamed)
{
    // Fees are switched on with no account given. They go to 8405, and a warning names the account
    // that was chosen.
    settings_["datev"]["extf700"].update(
        {{"export_dunning", true}, {"dunning_fee_account", ""}, {"account_length", 4}});
    save(with(invoice("12", {{19, 100}}), {{"doc.document_date", "2026-03-01"}}));
    run("INSERT INTO dunning_events (invoice_id, stage, action, note, created_at)"
        " VALUES (12, 1, 'GENERATED', '{\"fee_amount\": 7.5}', '2026-04-20 09:00:00')");
    const auto result = run_datev();
    EXPECT_THAT(BookingBatchReader(result.csv_path).balances(), Contains(Pair("8405", "-7.50")));
    EXPECT_THAT(warnings_for_user(result.warnings), ElementsAre(HasSubstr("Gebucht wird auf 8405.")));
}

TEST_F(DatevRunTest, FindsAPlaceForABatchThatWasGivenNone)
{
    // The job names no target, so the folder comes from the settings and the name from the kind of
    // export and digits.
    settings_["default_export_dir"] = data_.scratch().string();
    save(invoice("RE-1", {{19, 100}}));
    const auto result = export_datev_extf700(job());
    EXPECT_EQ(result.csv_path.parent_path(), data_.scratch());
    EXPECT_THAT(result.csv_path.filename().string(),
        testing::MatchesRegex("EXTF_DATEV_EXTF700_[0-9_]+_Buchungen.csv"));
}

TEST_F(DatevRunTest, BooksNoForeignFeeAsEuros)
{
    settings_["datev"]["extf700"].update({{"export_dunning", true}, {"dunning_fee_account", "8405"}});
    // The fee is a bare number in the reminder; only the invoice tells that it is in dollars.
    // Booking it would put 7.50 euros on the account.
    save(with(invoice("12", {{19, 100}}), {{"doc.document_date", "2026-03-01"}, {"doc.currency", "USD"}}));
    run("INSERT INTO dunning_events (invoice_id, stage, action, note, created_at)"
        " VALUES (12, 1, 'GENERATED', '{\"fee_amount\": 7.5}', '2026-04-20 09:00:00')");
    const auto result = DatevExport(job()).result();
    EXPECT_THAT(codes(result.warnings), ElementsAre("DATEV_DUNNING_CURRENCY"));
    EXPECT_EQ(result.booking_row_count, 0);
}

TEST_F(DatevRunTest, RefusesAPeriodOfTwoYears)
{
    // The message offers the two halves, split at the turn of the year, so that the user can
    // export each by itself.
    auto work = job("2025-12-01", "2026-01-31");
    const auto result = export_datev_extf700(work);
    ASSERT_THAT(codes(result.blockers), ElementsAre("DATEV_PERIOD_TWO_YEARS"));
    EXPECT_THAT(
        result.blockers[0].message, HasSubstr("01.12.2025 bis 31.12.2025 und 01.01.2026 bis 31.01.2026"));
}

TEST_F(DatevRunTest, ReadsInvoicesOfTheFirstProgramGeneration)
{
    // Puts the old tables in place of today's, with two invoices. R2 is dated 1 February, one day
    // past the period asked for below.
    for (const auto* statement : {"DROP TABLE invoice_lines", "DROP TABLE invoices",
             "CREATE TABLE invoices (id INTEGER PRIMARY KEY, invoice_number TEXT, invoice_date TEXT, "
             "due_date TEXT,"
             " service_date TEXT, customer_number TEXT, intro_text TEXT, payment_text TEXT, subtotal REAL,"
             " tax_amount REAL, total REAL, created_at TEXT, updated_at TEXT, payment_means_code TEXT)",
             "CREATE TABLE invoice_lines (id INTEGER PRIMARY KEY, invoice_id INTEGER, line_number INTEGER,"
             " description TEXT, quantity REAL, unit TEXT, unit_code TEXT, unit_price REAL, tax_rate REAL,"
             " vat_category_code TEXT, total REAL, period_start TEXT, period_end TEXT)",
             "INSERT INTO invoices (id, invoice_number, invoice_date, customer_number, total)"
             " VALUES (1, 'R1', '2020-01-31', 'K1', 119), (2, 'R2', '2020-02-01', 'K1', 119)",
             "INSERT INTO invoice_lines (invoice_id, line_number, quantity, unit_price, tax_rate)"
             " VALUES (1, 1, 2, 50, 19)"})
        run(statement);
    // Opened only after the tables were exchanged, so that it meets the old layout.
    const sales::legacy::LegacyInvoices invoices(store_);
    EXPECT_THAT(list_older_invoices(invoices, read_period("2020-01-01", "2020-01-31")), ElementsAre("R1"));
    const auto invoice = read_older_invoice(invoices, "R1");
    EXPECT_THAT(codes(invoice.booked.amounts.blockers), IsEmpty());
    // The gross comes from the line, 2 * 50 plus 19 %, and agrees with the stored total of 119.
    EXPECT_EQ(invoice.booked.sum().gross.to_fixed(2), "119.00");
}

TEST(DatevFileNames, SayWhatTheFilesAre)
{
    // The name chosen by the user is the stem of both files, whatever its extension. Prefix and
    // ending are not doubled if already there, in capitals or not, and the master data then take
    // only the part between them, X.
    struct {
        const char* target;
        const char* bookings;
        const char* master_data;
    } cases[] = {
        {"April.csv", "EXTF_April_Buchungen.csv", "April_Stammdaten.csv"},
        {"April.txt", "EXTF_April_Buchungen.csv", "April_Stammdaten.csv"},
        {"EXTF_X_BUCHUNGEN.csv", "EXTF_X_BUCHUNGEN.csv", "X_Stammdaten.csv"},
    };
    for (const auto& each : cases) {
        const auto names = datev_file_names(each.target);
        EXPECT_EQ(names.bookings, each.bookings);
        EXPECT_EQ(names.master_data, each.master_data);
    }
}

}
