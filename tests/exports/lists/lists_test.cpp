/*
 * Checks the list exports by saving invoices, payments, dunnings, customers and vendors in a test
 * store, running an exporter and reading its files back. The fixture supplies a job whose target
 * is an existing folder, and small helpers that book a payment, record a dunning or turn a CSV
 * file into comparable rows. Tests of the journal and the customer list point the target at a
 * single file instead. Unless a test sets other dates, the job covers April 2026 and an invoice is
 * dated 2026-04-15 and due on 2026-04-29. Two tests need no store and work on a ListTable
 * directly.
 */
#include "exports/lists/period_lists.h"
#include "exports/lists/record_lists.h"

#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xlsx_reader.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "parties/contact_import.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace fs = std::filesystem;

class ListsTest : public ExportTest {
protected:
    // The folder has to exist before an export runs, because exporters refuse a missing one.
    ListsTest() { fs::create_directories(target_); }

    ExportJob list_job()
    {
        auto work = job();
        work.target = target_;
        return work;
    }
    // The rows without the titles, joined by "|".
    static std::vector<std::string> rows(const fs::path& file)
    {
        // The file must hold at least its title line, since the first row is removed
        // unconditionally. Empty cells stay visible as "||", which lets the expectations check
        // column positions.
        std::vector<std::string> result;
        for (const auto& row : read_csv(*decode_text(test::read_text(file))))
            result.push_back(join(row.fields, "|"));
        result.erase(result.begin());
        return result;
    }
    long long book(double amount, const std::string& date)
    {
        // The fingerprint is made of date and amount, for instance "2026-05-0150.000000" for 50 on
        // 1 May. A test that needs two separate transactions must therefore vary one of them. The
        // semicolon and the umlaut in the name put the quoting and the encoding of the CSV files
        // to work.
        Json transaction = {{"bank_profile_id", profile_}, {"tx_fingerprint", date + std::to_string(amount)},
            {"booking_date", date}, {"amount", amount}, {"counterparty_name", "Müller; Söhne"}};
        finance::BankTransactions(store_).upsert_bank_transaction(transaction);
        // The highest id belongs to the transaction just inserted, as long as its fingerprint was
        // new.
        return select("SELECT max(id) AS id FROM bank_transactions").at(0)["id"];
    }
    // The invoice is given as an integer, so tests that dun use plain numbers such as "12" as
    // document numbers.
    void dun(int invoice, int stage, const std::string& day)
    {
        run("INSERT INTO dunning_events (invoice_id, stage, action, created_at) VALUES (?, ?, 'GENERATED', "
            "?)",
            {invoice, stage, day + " 09:00:00"});
    }

    fs::path target_ = data_.scratch() / "listen";
    // Bank transactions refer to a profile, so one is created before the test body runs. It needs
    // store_, which the base class has set up by then.
    long long profile_ = finance::BankImports(store_).upsert_bank_profile({{"profile_name", "Giro"}});
};

TEST_F(ListsTest, ShowBankTransactionsAndWhatTheyPay)
{
    save(invoice("RE-1", {{19, 100}}));
    // 1 May lies just outside the period, so this transaction must not appear in the list.
    book(50, "2026-05-01");
    // Only 119 of the 100000 gets linked, so the transaction stays OPEN; the -20 below is linked
    // in full and becomes MAPPED. The round amount also shows that large numbers are written as
    // 100000.0 and not with an exponent.
    const auto paid = book(100000, "2026-04-30");
    finance::BankLinks(store_).create_bank_tx_link(paid, "RE-1", 119);
    const auto spent = book(-20, "2026-04-29");
    finance::BankLinks(store_).create_bank_tx_link(spent, "RE-1", 20);

    const auto bank = export_bank_transactions(list_job(), true);
    EXPECT_THAT(rows(bank.path / "bank_transactions.csv"),
        ElementsAre(std::to_string(paid) + "|2026-04-30|100000.0|EUR|credit|Müller; Söhne||OPEN",
            std::to_string(spent) + "|2026-04-29|-20.0|EUR|debit|Müller; Söhne||MAPPED"));
    EXPECT_THAT(test::read_text(bank.path / "bank_transactions.jsonl"), HasSubstr("\"amount\": 100000.0"));
    const auto links = export_payment_reconciliation(list_job());
    EXPECT_THAT(rows(links.path / "bank_beleg_zuordnung.csv").at(0),
        HasSubstr("|OUTGOING_INVOICE|RE-1|RE-1|119.0|manual||"));
}

TEST(ListTable, HoldsNoFormulas)
{
    // Text that a spreadsheet could run as a formula gets a leading apostrophe. Phone numbers and
    // plain negative numbers start with the same signs but must stay as they are, and an equals
    // sign further in does no harm.
    const std::pair<const char*, const char*> cases[] = {
        {"=HYPERLINK(\"http://x\")", "'=HYPERLINK(\"http://x\")"},
        {"@SUM(A1)", "'@SUM(A1)"},
        {"-2+3+cmd|' /C calc'!A0", "'-2+3+cmd|' /C calc'!A0"},
        {"\tx", "'\tx"},
        {"+49 (0) 30/12-34", "+49 (0) 30/12-34"},
        {"-12,50", "-12,50"},
        {"A=B", "A=B"},
    };
    for (const auto& [text, cell] : cases) {
        const ListTable table{{"name"}, {{std::string(text)}}};
        EXPECT_THAT(read_csv(*decode_text(to_csv(table))).at(1).fields, ElementsAre(cell)) << text;
        // The exact form keeps the text unchanged, so that it can be read back in without loss.
        EXPECT_THAT(read_csv(*decode_text(to_exact_csv(table))).at(1).fields, ElementsAre(text));
    }
}

TEST_F(ListsTest, SumWhatTheBooksHold)
{
    // Net amounts are 100 - 50 + 300 + (1000 - 300) = 1050, and tax is 19 - 9.50 + 57 + (190 - 57)
    // = 199.50, together 1249.50. The final invoice counts only what its down payment of 357 has
    // not already covered.
    save(invoice("RE-1", {{19, 100}}));
    save(with(invoice("GS-1", {{19, 50}}), {{"invoice.invoice_type_code", "381"}}));
    save(with(invoice("AZ-1", {{19, 300}}), {{"invoice.invoice_variant", "DOWN_PAYMENT"}}));
    save(with(invoice("SR-1", {{19, 1000}}),
        {{"prepayments",
            {{{"invoice_reference", "1"}, {"reference", "AZ-1"}, {"amount_gross", 357},
                {"tax_rate", 19}}}}}));
    // The draft is among the five documents counted, but not among the four that make up the sums.
    save(with(invoice("RE-9", {{19, 7000}}), {{"meta.status", "DRAFT"}}));

    const auto overview = export_period_overview(list_job());
    EXPECT_THAT(rows(overview.path / "periodenuebersicht.csv").at(0),
        HasSubstr("2026-04-01|2026-04-30|5|4|1249.5|1050.0|199.5|"));
    const auto minimal = export_minimal_steuerberater(list_job());
    EXPECT_THAT(test::read_text(minimal.path / "rechnungen.csv"), HasSubstr("FINAL;-50.0;-9.5;-59.5;EUR"));
    // Nobody was dunned in this test, so the package comes without a dunning list.
    EXPECT_FALSE(fs::exists(minimal.path / "mahnuebersicht.csv"));
    EXPECT_EQ(minimal.lines.size(), 3U);
}

// A final invoice of 1190.00 with 476.00 of down payments.
TEST_F(ListsTest, MeanOneFigureByOneWord)
{
    // 400 net at 19 % is 476 gross, which leaves 1190 - 476 = 714 to pay on the final invoice. The
    // lists must show 1190 as the total and 714 as the open amount, under the same meaning in each
    // file.
    save(with(invoice("AZ-1", {{19, 400}}), {{"invoice.invoice_variant", "DOWN_PAYMENT"}}));
    save(with(invoice("12", {{19, 1000}}),
        {{"amounts.payable", 714},
            {"prepayments", {{{"invoice_reference", "AZ-1"}, {"amount_gross", 476}, {"tax_rate", 19}}}}}));
    // Its due date has long passed, so this invoice would show up as overdue if drafts were not
    // left out.
    save(with(invoice("E-1", {{19, 100}}), {{"meta.status", "DRAFT"}, {"invoice.due_date", "2026-01-01"}}));
    dun(12, 1, "2026-04-10");
    const auto overview = export_dunning_overview(list_job(), false);
    EXPECT_THAT(
        rows(overview.path / "mahnuebersicht.csv").at(0), HasSubstr("|1190.0|714.0|Erstellt|EUR|714.0"));
    const auto minimal = export_minimal_steuerberater(list_job());
    EXPECT_THAT(rows(minimal.path / "mahnuebersicht.csv").at(0), HasSubstr("|714.0|Erstellt||EUR"));
    EXPECT_THAT(rows(minimal.path / "rechnungen.csv"),
        testing::Contains(HasSubstr("|1000.0|190.0|1190.0|EUR|714.0|714.0")));
    EXPECT_THAT(rows(minimal.path / "offene_posten.csv"),
        ElementsAre(HasSubstr("|476.0|0.0|476.0|OVERDUE|EUR|476.0"),
            HasSubstr("|1190.0|0.0|714.0|OVERDUE|EUR|714.0"))); // a draft is owed by nobody
}

TEST_F(ListsTest, SayWhatWasOpenOnTheLastDayWhateverCameSince)
{
    // The extra values are set last, so they can override the due date given here. Issuing a
    // number a second time stores the document again with a new state.
    const auto issue = [&](const char* number, const char* day, const Json& more = Json::object()) {
        auto document = with(
            invoice(number, {{19, 100}}), {{"doc.document_date", day}, {"invoice.due_date", "2025-12-20"}});
        for (const auto& [path, value] : more.items())
            set_path(document, path, value);
        save(document);
    };
    const auto pay = [&](const char* number, double amount, const char* day) {
        finance::BankLinks(store_).create_bank_tx_link(book(amount, day), number, amount);
    };
    // Invoices 10 to 12 and 17 are dated before December, 13 to 16 within it. Payments on 30 and
    // 31 December still count for the closing day.
    issue("10", "2025-11-03");
    issue("11", "2025-11-04");
    issue("12", "2025-11-05");
    issue("13", "2025-12-06", {{"invoice.due_date", "2025-12-31"}});
    issue("14", "2025-12-07");
    issue("15", "2025-12-08");
    issue("16", "2025-12-09", {{"doc.currency", "USD"}});
    issue("17", "2025-11-10", {{"doc.currency", "USD"}});
    pay("12", 119, "2025-12-30");
    pay("14", 119, "2025-12-31");
    pay("15", 19, "2025-12-31");
    dun(10, 1, "2025-12-15");

    auto work = list_job();
    work.period = read_period("2025-12-01", "2025-12-31");
    const auto export_december = [&] {
        std::string texts;
        // The exporters are held in one initializer list, so they must share one signature. The
        // texts are joined into a single string, which lets one comparison cover the files of four
        // exports; files an exporter does not write are skipped.
        for (const auto run : {export_open_items, export_period_overview, export_minimal_steuerberater,
                 export_dunning_overview}) {
            const auto folder = run(work, false).path;
            for (const auto* name :
                {"offene_posten.csv", "periodenuebersicht.csv", "rechnungen.csv", "mahnuebersicht.csv"})
                if (fs::exists(folder / name))
                    texts += test::read_text(folder / name);
        }
        return texts;
    };
    const auto in_january = export_december();
    // These rows are kept from before the January events and compared again at the end.
    const auto items = rows(export_open_items(work).path / "offene_posten.csv");
    std::vector<std::string> amounts;
    for (const auto& item : items)
        amounts.push_back(item.substr(0, 3) + item.substr(item.find("|119.0|") + 7));
    // The document number and whatever follows the gross amount of 119.0 are left: paid, open,
    // status, currency and total. 12 is missing, since it is older than the period and was paid
    // within it, while 14 is dated in December and stays listed as PAID. 13 falls due on the
    // closing day itself and is not overdue yet. The order is newest document first.
    EXPECT_THAT(amounts,
        ElementsAre("16|0.0|119.0|OVERDUE|USD|119.0", "15|19.0|100.0|OVERDUE|EUR|119.0",
            "14|119.0|0.0|PAID|EUR|119.0", "13|0.0|119.0|OPEN|EUR|119.0", "17|0.0|119.0|OVERDUE|USD|119.0",
            "11|0.0|119.0|OVERDUE|EUR|119.0", "10|0.0|119.0|OVERDUE|EUR|119.0"));
    const auto overview = export_period_overview(work);
    // Open in EUR are 100 on 15 and 119 each on 13, 11 and 10, which makes 457. Without 13, which
    // is not overdue, 338 remain. The USD invoices 16 and 17 are not added to the euro sums but
    // named as missing.
    EXPECT_THAT(test::read_text(overview.path / "periodenuebersicht.csv"), HasSubstr(";457.0;338.0;1\r\n"));
    EXPECT_THAT(overview.missing, ElementsAre(HasSubstr("Rechnung 16: "), HasSubstr("Rechnung 17: ")));

    // What follows is dated after the closing day: payments, a cancellation of 13, a credit note
    // for 10 and the archiving of 10 and 14. None of it may change a byte of the December files.
    pay("11", 119, "2026-01-05");
    pay("15", 100, "2026-01-05");
    issue("20", "2026-01-07",
        {{"invoice.invoice_variant", "CANCELLATION_INVOICE"}, {"invoice.preceding_number", "13"}});
    issue(
        "21", "2026-01-08", {{"invoice.invoice_variant", "CREDIT_NOTE"}, {"invoice.preceding_number", "10"}});
    const Json archived = {{"meta.status", "ARCHIVED"}, {"meta.status_updated_at", "2026-02-01T09:00:00"}};
    issue("10", "2025-11-03", archived);
    issue("14", "2025-12-07", archived);
    EXPECT_EQ(export_december(), in_january);
    // Nobody was to pay it: it went from the drafts to the archive.
    issue("18", "2025-12-10",
        {{"meta.status", "ARCHIVED"}, {"meta.status_updated_at", "2026-02-01T09:00:00"},
            {"meta.issued_at", "2026-02-01T09:00:00"}});
    EXPECT_EQ(rows(export_open_items(work).path / "offene_posten.csv"), items);
}

TEST_F(ListsTest, NameInvoicesWhoseDateNobodyCanRead)
{
    save(with(invoice("RE-1", {{19, 100}}), {{"doc.document_date", "2026/04/15"}}));
    // An unreadable date on a draft is not reported; only the final invoice is named.
    save(with(invoice("E-1", {{19, 100}}), {{"doc.document_date", "bald"}, {"meta.status", "DRAFT"}}));
    EXPECT_THAT(export_period_overview(list_job()).missing,
        ElementsAre("Rechnung RE-1: Ihr Datum „2026/04/15“ ist nicht lesbar."));
}

TEST_F(ListsTest, ShowWhatIsOpenOnADunnedInvoiceWhateverItsDate)
{
    // The dunning's date decides whether a row is listed, not the invoice's: both invoices are
    // from January. The dunning of 1 March lies outside April and is left out.
    save(with(invoice("12", {{19, 100}}), {{"doc.document_date", "2026-01-10"}}));
    save(with(invoice("13", {{19, 100}}), {{"doc.document_date", "2026-01-10"}}));
    // 13 was paid in full the day after its April dunning, so its row stays but shows 0.0 as open.
    finance::BankLinks(store_).create_bank_tx_link(book(119, "2026-04-02"), "13", 119);
    dun(12, 1, "2026-04-10");
    dun(12, 2, "2026-04-20");
    dun(13, 1, "2026-04-01");
    dun(13, 1, "2026-03-01");
    const auto outcome = export_dunning_overview(list_job(), true);
    EXPECT_THAT(rows(outcome.path / "mahnuebersicht.csv"),
        ElementsAre("12|12|Kunde K-1|2026-01-10|2026-04-29|2|2026-04-20|119.0|119.0|Erstellt|EUR|119.0",
            "12|12|Kunde K-1|2026-01-10|2026-04-29|1|2026-04-10|119.0|119.0|Erstellt|EUR|119.0",
            "13|13|Kunde K-1|2026-01-10|2026-04-29|1|2026-04-01|119.0|0.0|Erstellt|EUR|119.0"));
    EXPECT_TRUE(fs::exists(outcome.path / "mahnuebersicht.xlsx"));
}

TEST_F(ListsTest, WriteJournalAndCustomersAsTheTargetSays)
{
    save(with(invoice("RE-1", {{19, 100}}), {{"buyer.name", "=SUMME(A1)"}, {"doc.currency", "USD"}}));
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-1", .name = "=SUMME(A1)", .postcode = "20459", .city = "Hamburg"});
    auto work = list_job();
    // The journal and the customer list are written to a file, so the target names one here and
    // not a folder.
    work.target = target_ / "journal.csv";
    export_journal(work, "INVOICE");
    // The whole text is compared, which fixes the titles, their order, the line ends and the two
    // decimals of the amount.
    EXPECT_EQ(test::read_text(work.target),
        "doc_id;number;date;customer;amount;status;due_date;currency\r\n"
        "RE-1;RE-1;2026-04-15;'=SUMME(A1);119.00;FINAL;2026-04-29;USD\r\n");
    EXPECT_THROW(export_journal(work, "BRIEF"), ExportError);

    work.target = target_ / "kunden.csv";
    export_customers(work, CustomerFields::reduced);
    EXPECT_THAT(test::read_text(work.target), HasSubstr("\r\nK-1;'=SUMME(A1);;20459;Hamburg;DE;;;;\r\n"));
    export_customers(work, CustomerFields::full);
    EXPECT_THAT(test::read_text(work.target), HasSubstr(";phone;address_addition;bank_account_holder;"));
    work.target = target_ / "kunden.xlsx";
    export_customers(work, CustomerFields::reduced);
    // A workbook keeps the text without an apostrophe, unlike the CSV file.
    EXPECT_THAT(read_xlsx(work.target).at(1).cells, testing::Contains("=SUMME(A1)"));
}

TEST_F(ListsTest, TheJournalHoldsWhatTheWindowFinds)
{
    // Both customers have the same name, and the invoices carry only that name and the customer
    // number. A search for the department can therefore tell them apart only through the customer
    // record, and it must ignore upper and lower case.
    for (const auto& [number, department] : {std::pair("K-1", "Bauamt"), {"K-2", "Schulamt"}}) {
        parties::Customers(store_).upsert_customer(
            {.customer_number = number, .name = "Stadt Ulm", .department = department});
        save(with(invoice(std::string("RE-") + number, {{19, 100}}, number), {{"buyer.name", "Stadt Ulm"}}));
    }
    save(with(invoice("ST-1", {{19, 100}}, "K-1"),
        {{"invoice.invoice_variant", "CANCELLATION_INVOICE"}, {"invoice.preceding_number", "RE-K-1"}}));
    auto work = list_job();
    work.target = target_ / "journal.csv";
    export_journal(work, "INVOICE", {.search = "schulamt"});
    EXPECT_THAT(rows(work.target), ElementsAre(HasSubstr("RE-K-2")));
    // RE-K-1 counts as canceled because ST-1 names it as the preceding invoice; its own stored
    // status was never changed. The cancellation itself is not found.
    export_journal(work, "INVOICE", {.status = {"CANCELED"}});
    EXPECT_THAT(rows(work.target), ElementsAre(HasSubstr("RE-K-1")));
}

TEST_F(ListsTest, BringACustomerBackWhole)
{
    parties::Customer customer;
    // Each field holds its own column name behind an equals sign, such as "=phone". Swapped or
    // dropped columns show up this way, and so does an apostrophe that was added on export and not
    // taken off again.
    for (const auto& field : parties::customer_columns())
        customer.*field.member = std::string("=") + field.name;
    // The country has to be a real code, and these pairs of members must agree for the final
    // comparison to hold.
    customer.country = customer.country_code = "AT";
    customer.zip = customer.postcode;
    parties::Customers customers(store_);
    customers.upsert_customer(customer);
    const parties::ContactsImportService imports({&store_, [](auto*) {}});
    auto work = list_job();
    for (const char* name : {"kunden.csv", "kunden.xlsx"}) {
        work.target = target_ / name;
        export_customers(work, CustomerFields::full);
        // The customer must be gone before the import, because duplicates are skipped and none
        // would be created. The second round exports the customer that the first one brought back,
        // so a loss in the CSV file would carry over.
        run("DELETE FROM customers");
        auto preview = imports.build_preview({.file_path = work.target.string()});
        EXPECT_EQ(imports.execute_import(preview, parties::DuplicateStrategy::skip).created, 1);
        EXPECT_EQ(to_json(customers.list_customers().at(0)), to_json(customer)) << name;
    }
}

TEST_F(ListsTest, KeepTheirOrderWhoeverHasWorkedOnADocument)
{
    // The order of saving is neither ascending nor descending, so a list sorted by insertion would
    // fail. Expected is the latest date first, then the higher number.
    for (const char* number : {"RE-2", "RE-3", "RE-1"})
        save(invoice(number, {{19, 100}}));
    save(with(invoice("RE-0", {{19, 100}}), {{"doc.document_date", "2026-04-20"}}));
    auto journal = list_job();
    journal.target = target_ / "journal.csv";
    for (const char* last_change : {"RE-3", "RE-1"}) {
        // The prefix makes the change time sort behind the others, as if this document had been
        // edited last. Neither RE-3 nor RE-1 may move because of it.
        run("UPDATE snapshots SET updated_at = '2099' || updated_at WHERE doc_id = ?", {last_change});
        export_journal(journal, "INVOICE");
        const auto minimal = export_minimal_steuerberater(list_job()).path;
        for (const auto& file : {journal.target, minimal / "rechnungen.csv", minimal / "offene_posten.csv"})
            EXPECT_THAT(rows(file),
                ElementsAre(HasSubstr("RE-0"), HasSubstr("RE-3"), HasSubstr("RE-2"), HasSubstr("RE-1")))
                << file;
    }
}

TEST_F(ListsTest, NameCustomersWithoutANumberAlikeInBothLists)
{
    parties::Customers customers(store_);
    customers.upsert_customer({.customer_number = "K-1", .name = "Anna"});
    for (const char* city : {"Kiel", "Bonn"}) {
        // The two customers named Meier have no number and differ only by city. Both lists must
        // call them "#" and their id, so that an invoice can be matched to the right one; K-1
        // keeps its number.
        const auto id = customers.upsert_customer({.name = "Meier", .city = city});
        save(with(invoice(city, {{19, 100}}), {{"buyer", {{"name", "Meier"}, {"city", city}}}}));
        const auto minimal = export_minimal_steuerberater(list_job()).path;
        EXPECT_THAT(rows(minimal / "rechnungen.csv"),
            testing::Contains(
                testing::StartsWith(city + ("|" + std::string(city)) + "|2026-04-15|#" + id + "|")));
        EXPECT_THAT(rows(minimal / "kunden.csv"),
            testing::IsSupersetOf({HasSubstr("#" + id + "||Meier|||" + city), HasSubstr("K-1|K-1|Anna")}));
    }
}

TEST_F(ListsTest, ListVendorsAndRefuseAFolderThatIsNone)
{
    // The stored IBAN does not appear in the expected row with the flags passed below.
    parties::Vendors(store_).upsert_vendor({.vendor_number = "L-1", .name = "Papier AG", .iban = "DE02"});
    const auto outcome = export_vendors_creditors(list_job(), true, false);
    EXPECT_THAT(rows(outcome.path / "lieferanten_kreditoren.csv"), ElementsAre("L-1|Papier AG||||DE|||"));
    auto work = list_job();
    // The exporter must throw for a missing folder and must not create it on the way.
    work.target /= "fehlt";
    EXPECT_THROW(export_open_items(work), ExportError);
    EXPECT_FALSE(fs::exists(work.target));
}

TEST(ListTable, IsNotWrittenBelowTheHeadingsOfAnother)
{
    // The second row has three cells under two headings, so its values would slip below the wrong
    // titles. Writing must fail rather than produce such a file.
    const ListTable table{{"invoice_id", "gross"}, {{"RE-1", 119.0}, {"RE-2", "2026-04-01", 119.0}}};
    EXPECT_THROW(to_csv(table), std::logic_error);
}

TEST_F(ListsTest, ShowOnlyTheChosenCompany)
{
    parties::Companies companies(store_);
    for (const auto& [name, number] : {std::pair("A", 71), {"B", 72}}) {
        companies.upsert_company({.name = name});
        save(with(invoice(std::to_string(number), {{19, 100}}), {{"seller.name", name}}));
        dun(number, 1, "2026-04-20");
    }
    auto company = *companies.find_company({.name = "B"});
    // The job selects by the company's id, so invoices saved under the old name must still be
    // found after the renaming.
    company.name = "C"; // its invoices say B still
    companies.upsert_company(company, "B");

    auto work = list_job();
    work.company_id = company.company_profile_id;
    const auto minimal = export_minimal_steuerberater(work).path;
    for (const auto& file : {export_open_items(work).path / "offene_posten.csv",
             export_dunning_overview(work).path / "mahnuebersicht.csv", minimal / "rechnungen.csv",
             minimal / "offene_posten.csv", minimal / "mahnuebersicht.csv"})
        EXPECT_THAT(rows(file), ElementsAre(HasSubstr("72"))) << file;
    // Only invoice 72 counts: 100 net, 19 tax, 119 gross. It is wholly open and, being due on 29
    // April, also overdue at the end of the month.
    EXPECT_THAT(rows(export_period_overview(work).path / "periodenuebersicht.csv"),
        ElementsAre("2026-04-01|2026-04-30|1|1|119.0|100.0|19.0|119.0|119.0|1"));
}

}
