/*
 * Exercises the three exports meant for audits: the ZIP of audit events, the package of invoices
 * with their files, and the tables for audit software. Each test fills the fixture's database and
 * folders, runs an export into the scratch folder and reads the written files back. The tests
 * share a pattern of putting one item just outside what is wanted, such as a date, a status or a
 * place on disk, and checking that it is left out or reported as missing. The order of saving
 * matters where one invoice refers to another.
 */
#include "exports/audit/audit_zip.h"
#include "exports/audit/gobd_package.h"
#include "exports/audit/idea_export.h"

#include "database/audit.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "parties/customers.h"
#include "support/checksums.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace fs = std::filesystem;

class AuditTest : public ExportTest {
protected:
    // Writes the row directly, which lets a test choose the timestamp. An omitted reason is stored
    // as NULL through nullif, not as an empty text.
    void event(const std::string& time, const std::string& action, const std::string& id,
        const std::string& reason = "")
    {
        run("INSERT INTO audit_events (ts_utc, action, entity, entity_id, host, os_user, reason)"
            " VALUES (?, ?, 'invoice', ?, 'PC', 'anna', nullif(?, ''))",
            {time, action, id, reason});
    }
    // Covers April 2026 unless told otherwise, and changes nothing but the target of the fixture's
    // job.
    ExportJob into(const fs::path& target, const char* first = "2026-04-01", const char* last = "2026-04-30")
    {
        auto work = job(first, last);
        work.target = target;
        return work;
    }
};

TEST_F(AuditTest, TellsWhoDidWhatInThePeriod)
{
    // Inserted out of order and on both edges of the period: the last second of 30 April counts,
    // midnight of 1 May does not. Three of the four events remain.
    event("2026-04-30T23:59:59Z", "gelöscht; endgültig", "RE-1", "Irrtum");
    event("2026-04-02T08:00:00Z", "angelegt", "RE-1");
    event("2026-04-03T08:00:00Z", "angelegt", "RE-2");
    event("2026-05-01T00:00:00Z", "zu spät", "RE-1");
    const auto log = get_exports_root() / "datev_history/d1/log.json";
    test::write_text(log, "{}");
    // Lies outside the exports folder, unlike the log above, so the export must not collect it
    // even though the database names it.
    test::write_text(data_.scratch() / "fremd.json", "geheim");
    for (const auto& path : {log, data_.scratch() / "fremd.json"})
        run("INSERT INTO datev_export_runs (export_id, batch_id, created_at, mode, status, "
            "export_log_json_path)"
            " VALUES (?1, ?1, '2026-04-10T10:00:00', 'FULL', 'SUCCESS', ?1)",
            {path.string()});

    const auto outcome = export_gobd_audit_zip(into(data_.scratch() / "audit.zip"));
    const auto root = test::unpack_and_verify(outcome.path, data_.scratch() / "out");
    EXPECT_EQ(read_json_file(root / "audit_log.json").value.size(), 3U);
    // The action contains the separator and therefore has to be quoted; the fields around it stand
    // without quotes.
    EXPECT_THAT(test::read_text(root / "audit_log.csv"), HasSubstr(";\"gelöscht; endgültig\";invoice;RE-1;"));
    const auto report = test::read_text(root / "audit_report_human.md");
    // The report is grouped by invoice and not by time: the deletion of RE-1 on 30 April stands
    // before the heading of RE-2, whose event is from 3 April.
    EXPECT_LT(report.find("- **Grund**: Irrtum"), report.find("## invoice/RE-2"));
    EXPECT_THAT(report, Not(HasSubstr("zu spät")));
    EXPECT_TRUE(fs::exists(root / "export_protocols/export_log_1.json"));
    // A protocol that was not taken keeps its number and leaves a note in its place, so the gap
    // can be seen in the package.
    EXPECT_TRUE(fs::exists(root / "export_protocols/export_log_2.json.missing.txt"));
    EXPECT_THAT(outcome.missing, ElementsAre("Protokoll des DATEV-Exports vom 2026-04-10"));
    EXPECT_EQ(
        get_path(read_json_file(root / "manifest.json").value, "metadata.counts.collected_protocols"), 1);

    // A filter that matches nothing still produces an export, with a count of zero, and does not
    // fail.
    const auto filtered = export_gobd_audit_zip(into(data_.scratch() / "leer.zip"), {.action = "niemals"});
    EXPECT_THAT(filtered.lines, ElementsAre("Ereignisse: 0"));
}

TEST_F(AuditTest, PacksTheInvoicesOfThePeriodWithAllTheirFiles)
{
    // Attached in the editor, and there since deleted.
    const Json attached = {{{"filename", "Skizze.txt"}, {"rel_path", "editor/1/Skizze.txt"}},
        {{"filename", "Weg.txt"}, {"rel_path", "editor/2/Weg.txt"}}};
    // Writes one of the two attachments listed above, so that Weg.txt is known to the invoice but
    // not to the disk.
    test::write_text(job().source.attachments_root / "editor/1/Skizze.txt", "Skizze");
    const auto issued = save(
        with(invoice("RE-1", {{19, 100}}), {{"meta.status", "ARCHIVED"}, {"attachments.items", attached}}));
    // One day before the period that is exported below, which begins on 2026-01-01.
    save(with(invoice("RE-2", {{19, 100}}), {{"doc.document_date", "2025-12-31"}}));
    save(with(invoice("RE-3", {{19, 100}}), {{"meta.status", "DRAFT"}}));
    keep(issued, sales::KIND_PDF, "re.pdf", "%PDF-1.7");
    keep(issued, sales::KIND_XR_XML, "re.xml", "<Invoice/>");
    test::write_text(data_.scratch() / "Plan.txt", "Plan");
    // Attaches the same file twice to provoke a clash of names. The second copy must become "Plan
    // (2).txt" and may not replace the first.
    for (int i = 0; i < 2; ++i)
        documents_->add_document_attachment("INVOICE", "RE-1", data_.scratch() / "Plan.txt");

    const auto work = into(data_.scratch(), "2026-01-01", "2026-12-31");
    // RE-1 has the status ARCHIVED and is still expected under the filter FINAL. RE-2 drops out by
    // its date and RE-3 as a draft, which leaves one invoice.
    const auto outcome = export_gobd_package(work, {.status = {"FINAL"}});
    EXPECT_THAT(outcome.lines, ElementsAre("Rechnungen: 1"));
    const auto folder = outcome.path / "documents/invoices/RE-1";
    // The kind under which a file was kept decides its name in the package: re.pdf becomes
    // invoice.pdf and re.xml becomes invoice.xml.
    EXPECT_EQ(test::read_text(folder / "invoice.pdf"), "%PDF-1.7");
    EXPECT_EQ(test::read_text(folder / "invoice.xml"), "<Invoice/>");
    EXPECT_EQ(test::read_text(folder / "attachments/Skizze.txt"), "Skizze");
    EXPECT_THAT(outcome.missing, ElementsAre("Anhang Weg.txt der Rechnung RE-1"));
    EXPECT_EQ(test::read_text(folder / "attachments/Plan.txt"), "Plan");
    EXPECT_EQ(test::read_text(folder / "attachments/Plan (2).txt"), "Plan");
    EXPECT_THAT(test::read_text(outcome.path / "audit_events.jsonl"), HasSubstr("RE-1"));
    const auto manifest = read_json_file(outcome.path / "manifest.json").value;
    EXPECT_EQ(get_path(manifest, "documents.invoice_count"), 1);
    // The logged count is one more than the manifest lists. The closing brace belongs to the
    // search so that a longer number beginning with the same digits does not match.
    EXPECT_THAT(test::read_text(get_logs_root() / "safe_events.jsonl"),
        HasSubstr("\"items_count\": " + std::to_string(manifest["files"].size() + 1) + "}"));
    // The manifest has a checksum of its own. The space and star before the name are the form that
    // sha256sum uses for binary files.
    EXPECT_THAT(test::read_text(outcome.path / "meta/checksums.sha256"),
        testing::AllOf(HasSubstr(" *manifest.json\n"), Not(HasSubstr("export_log_"))));
    // A second export must get a folder of its own and may not write into the first.
    EXPECT_NE(export_gobd_package(work).path, outcome.path); // the same minute
}

TEST_F(AuditTest, TakesNothingFromElsewhereOnTheDisk)
{
    // A database of the first program versions names its attachments by place.
    run("DROP TABLE IF EXISTS invoice_lines");
    run("DROP TABLE IF EXISTS invoices");
    run("DROP TABLE IF EXISTS attachments");
    // Here an attachment hangs on the id of the invoice and is either named by an address or
    // embedded as data; the rows below use both ways.
    run("CREATE TABLE invoices (id INTEGER PRIMARY KEY, invoice_number TEXT)");
    run("CREATE TABLE attachments (id INTEGER PRIMARY KEY, invoice_id INTEGER, filename TEXT, external_uri "
        "TEXT,"
        " embedded_data BLOB)");
    // The snapshot names a place outside the attachments folder by its full path, the second way
    // in which a foreign file could be asked for.
    save(with(invoice("RE-1", {{19, 100}}),
        {{"attachments.items", {{{"rel_path", (data_.scratch() / "passwort.txt").string()}}}}}));
    // Inside the attachments folder, so this one may be taken although the database gives it as a
    // file address.
    const auto own = job().source.attachments_root / "eigen.txt";
    test::write_text(own, "eigen");
    test::write_text(data_.scratch() / "passwort.txt", "geheim");
    run("INSERT INTO invoices VALUES (1, 'RE-1')");
    // Three cases: an address inside the attachments folder, one outside it, and embedded content
    // whose name tries to leave the target folder.
    run("INSERT INTO attachments VALUES (1, 1, 'a.txt', ?, NULL), (2, 1, 'b.txt', ?, NULL), (3, 1, "
        "'../c.txt', '', 'c')",
        {"file://" + own.string(), "file://" + (data_.scratch() / "passwort.txt").string()});

    const auto outcome = export_gobd_package(into(data_.scratch()));
    const auto folder = outcome.path / "documents/invoices/RE-1/attachments";
    EXPECT_EQ(test::read_text(folder / "a.txt"), "eigen");
    EXPECT_TRUE(fs::exists(folder / "b.txt.missing.txt"));
    EXPECT_TRUE(fs::exists(folder / "passwort.txt.missing.txt"));
    // The slash of "../c.txt" becomes an underscore, which turns the name into a plain file name
    // within the folder.
    EXPECT_EQ(test::read_text(folder / ".._c.txt"), "c");
    EXPECT_THAT(outcome.missing, testing::Contains("Anhang b.txt der Rechnung RE-1"));
}

TEST_F(AuditTest, GivesTablesForTheAuditorsSoftware)
{
    // Stores just K-1. The credit note below is made out to K-9, which stays without a customer
    // record and must lead to the warning.
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-1", .name = "Müller", .datev_debtor_number = "10001"});
    const Json line = {{"name", "Plakat"}, {"unit", "Stk."}, {"tax_rate", 19}};
    // 19 percent of 1234,50 is 234,555, rounded to 234,56, which gives the gross amount of 1469,06
    // expected in the table.
    save(with(invoice("RE-1", {{19, 1234.5}}),
        {{"lines", {line, line}}, {"meta.status", "ARCHIVED"}, {"seller.vat_id", "DE111111117"},
            {"seller.tax_no", "22/333"}}));
    save(with(invoice("GS-1", {{19, 10}}, "K-9"), {{"invoice.invoice_type_code", "381"}}));
    save(with(invoice("RE-9", {{19, 10}}), {{"meta.status", "DRAFT"}}));

    const auto outcome = export_idea_pruefdaten(into(data_.scratch()));
    const auto table = test::read_text(outcome.path / "bewegungsdaten.csv");
    // The line breaks at both ends hold the whole row in place, so an added, lost or moved column
    // is noticed. The debtor number 10001 comes from the customer record, not from the invoice.
    EXPECT_THAT(table,
        HasSubstr("\r\nRE-1;2026-04-15;K-1;Kunde K-1;ARCHIVED;1234,50;234,56;1469,06;EUR;10001;380;;;0,00;"
                  "1469,06;Hollerbusch & Wiek OHG;DE111111117;22/333\r\n"));
    // The credit note is entered with a positive 10, but the table turns its net, tax and gross
    // amounts negative.
    EXPECT_THAT(table, HasSubstr(";-10,00;-1,90;-11,90;EUR;"));
    EXPECT_THAT(table, Not(HasSubstr("RE-9")));
    EXPECT_THAT(
        test::read_text(outcome.path / "stammdaten_artikel.csv"), HasSubstr("\r\n;;Plakat;Stk.;19,00\r\n"));
    EXPECT_THAT(test::read_text(outcome.path / "README.md"), HasSubstr("Kundenreferenz vorlag:\n- GS-1\n"));
    EXPECT_THAT(outcome.warnings, ElementsAre(HasSubstr("GS-1")));
    // An apostrophe is not accepted as the decimal sign, and the export throws instead of writing
    // such a table.
    EXPECT_THROW(export_idea_pruefdaten(into(data_.scratch()), {.decimal = "'"}), ExportError);
}

// What is booked already counts in the books once.
TEST_F(AuditTest, ExplainsWhatTheBooksGainLessByAnInvoice)
{
    // The down payment of 100 net counts with its full 119,00.
    save(with(invoice("AZ-1", {{19, 100}}), {{"invoice.invoice_type_code", "326"}}));
    // Gross 1190,00, of which 119,00 are already booked through AZ-1; 1071,00 remain.
    save(with(invoice("RE-1", {{19, 1000}}),
        {{"prepayments", {{{"invoice_reference", "AZ-1"}, {"amount_gross", 119}, {"tax_rate", 19}}}}}));
    // Replaces RE-1. Its gross amount, 900 net plus 171 tax, is 1071,00 and thus equals what RE-1
    // brought, so the books gain 0,00.
    save(with(invoice("KR-1", {{19, 900}}),
        {{"invoice.invoice_type_code", "384"}, {"invoice.preceding_number", "RE-1"},
            {"meta.preceding_effect", "REPLACES"}, {"doc.document_date", "2026-04-16"}}));

    const auto table
        = test::read_text(export_idea_pruefdaten(into(data_.scratch())).path / "bewegungsdaten.csv");
    // Each text begins at the column of the type code, followed by the preceding number, the
    // effect, the amount deducted and the amount gained.
    for (const char* columns :
        {";326;;;0,00;119,00;", ";380;;;119,00;1071,00;", ";384;RE-1;REPLACES;0,00;0,00;"})
        EXPECT_THAT(table, HasSubstr(columns)) << table;
}

TEST_F(AuditTest, TellsCustomersApartWhoHaveNoNumberOrShareOne)
{
    parties::Customers customers(store_);
    const auto add = [&](const char* number, const char* name, const char* city) {
        return customers.upsert_customer({.customer_number = number, .name = name, .city = city});
    };
    // The returned ids are kept because the expected keys further down are built from them.
    const auto kiel = add("", "Meier", "Kiel");
    const auto bonn = add("", "Meier", "Bonn");
    const auto first = add("K-5", "Anna", "Köln");
    const auto second = add("K-5 ", "Berta", "Köln"); // typed in an older version
    // Replaces the whole buyer, so a sale without a customer number really has none and must be
    // matched by name and town.
    const auto sell = [&](const char* number, const Json& buyer) {
        save(with(invoice(number, {{19, 100}}), {{"buyer", buyer}}));
    };
    // Sold in the opposite order to that in which the customers were added, within both pairs.
    // Taking the first customer that fits by name or number would give the wrong one.
    sell("RE-1", {{"name", "Meier"}, {"city", "Bonn"}});
    sell("RE-2", {{"name", "Meier"}, {"city", "Kiel"}});
    sell("RE-3", {{"name", "Berta"}, {"city", "Köln"}, {"customer_number", "K-5"}});
    sell("RE-4", {{"name", "Anna"}, {"city", "Köln"}, {"customer_number", "K-5"}});

    const auto folder = export_idea_pruefdaten(into(data_.scratch())).path;
    const auto links = test::read_text(folder / "verknuepfungen.csv");
    const auto table = test::read_text(folder / "stammdaten_kunden.csv");
    // A number that is missing or shared cannot identify a customer, so the key is extended by "#"
    // and the id. The two called Meier get "#" plus id, the two with K-5 get "K-5#" plus id, while
    // the column for the number itself still shows K-5.
    const std::tuple<const char*, std::string, const char*> expected[]
        = {{"RE-1", "#" + bonn, ";;Meier;"}, {"RE-2", "#" + kiel, ";;Meier;"},
            {"RE-3", "K-5#" + second, ";K-5;Berta;"}, {"RE-4", "K-5#" + first, ";K-5;Anna;"}};
    for (const auto& [invoice, customer, columns] : expected) {
        EXPECT_THAT(links, HasSubstr(std::string(invoice) + ";customer;" + customer + ";")) << table;
        // The table row must start with the same key that the link uses; otherwise the two files
        // could not be joined.
        EXPECT_THAT(table, HasSubstr("\r\n" + customer + columns));
    }
}

}
