/*
 * Builds export packages from a small stock of documents, mainly of April 2026, then unpacks them
 * and compares files, reports and returned messages. The fixture saves invoices and a receipt;
 * tests add to them and change timestamps by SQL to play out what came before or after an earlier
 * package. A finished export leaves a row in export_runs, and later ones look at those rows to
 * name what was forgotten. The order of calls within a test therefore matters.
 */
#include "exports/datev/packages.h"
#include "exports/packages/adviser_package.h"
#include "exports/packages/audit_package.h"
#include "exports/packages/document_package.h"
#include "exports/packages/selection_package.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/hash.h"
#include "foundation/json_file.h"
#include "parties/customers.h"
#include "support/checksums.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace fs = std::filesystem;

// Starts with RE-1 with a PDF, RE-2 with an XML only, the draft RE-3 without a file and the
// receipt "beleg" with an XML. Each invoice has 100 net at 19 %, so 119.00 gross in file names and
// reports.
class PackagesTest : public ExportTest {
protected:
    PackagesTest()
    {
        keep(save(invoice("RE-1", {{19, 100}})), sales::KIND_PDF, "re1.pdf", "%PDF-1.7");
        keep(save(invoice("RE-2", {{19, 100}})), sales::KIND_XR_XML, "re2.xml", "<Invoice/>");
        save(with(invoice("RE-3", {{19, 100}}), {{"meta.status", "DRAFT"}}));
        receive("beleg", "2026-04-03");
        keep("beleg", sales::KIND_XR_XML, "beleg.xml", "<Invoice/>");
    }
    // The id also makes the number, so "beleg" becomes P-beleg in the messages. No file is stored:
    // a test that wants one calls keep with the same id.
    void receive(const std::string& id, const std::string& date)
    {
        einvoice::IncomingDocuments(store_).upsert_incoming_document({{"id", id}, {"source_type", "EINV_XML"},
            {"doc_kind", "INVOICE"}, {"vendor_name_raw", "Papier & Söhne"}, {"invoice_number", "P-" + id},
            {"invoice_date", date}, {"amount_gross", 119}});
    }
    // Returns the id of the new booking, read back as the highest in the table. The fingerprint is
    // made from the amount alone, so a test has to use different amounts for bookings that should
    // stay apart.
    long long book(double amount)
    {
        finance::BankTransactions(store_).upsert_bank_transaction({{"bank_profile_id", profile_},
            {"tx_fingerprint", std::to_string(amount)}, {"booking_date", "2026-04-20"}, {"amount", amount}});
        return select("SELECT max(id) AS id FROM bank_transactions").at(0)["id"];
    }
    // Only the target changes; period and settings stay those of job(), so April.zip and Mai.zip
    // cover the same month. With a folder such as "pakete" as target, the package picks its own
    // file name.
    ExportJob into(const char* name)
    {
        auto work = job();
        work.target = data_.scratch() / name;
        return work;
    }
    // What a package of this time says that it lacks.
    std::vector<std::string> missing_in(const char* first, const char* last, const char* company = "")
    {
        fs::create_directories(data_.scratch() / "pakete");
        auto work = into("pakete");
        work.period = read_period(first, last);
        work.company_id = company;
        // This makes a real package, not a trial run, and so adds to export_runs. Some tests call
        // it just for that and ignore the result.
        return export_gobd_belegpaket_full(work).missing;
    }
    std::vector<std::string> missing_in_may() { return missing_in("2026-05-01", "2026-05-31"); }
    // The folder at the top of the package.
    fs::path unpacked(const fs::path& zip)
    {
        // Takes the first entry, in no fixed order, so "out" may hold one package only. A test
        // that unpacks a second one removes the old folder first.
        return fs::directory_iterator(test::unpack_and_verify(zip, data_.scratch() / "out"))->path();
    }
    bool packing_ = false;
    long long profile_ = finance::BankImports(store_).upsert_bank_profile({{"profile_name", "Giro"}});
    static std::vector<std::string> names(const fs::path& folder)
    {
        std::vector<std::string> result;
        for (const auto& entry : fs::directory_iterator(folder))
            result.push_back(entry.path().filename().string());
        std::ranges::sort(result);
        return result;
    }
};

TEST_F(PackagesTest, GiveTheAdviserEveryDocumentAndTheBookings)
{
    // Type code 381 makes the amount negative, hence -119.00 in the file name.
    keep(save(with(invoice("RE-2K", {{19, 100}}), {{"invoice.type_code", "381"}})), sales::KIND_PDF,
        "re2k.pdf", "%PDF-1.7");
    const auto outcome = export_steuerberater_komplettpaket(into("April.zip"));
    EXPECT_THAT(outcome.missing, IsEmpty());
    EXPECT_EQ(outcome.lines.at(0), "DATEV-Unterordner: enthalten");
    const auto root = unpacked(outcome.path);
    EXPECT_EQ(root.filename(), "April");
    // Names sort by bytes, and K comes before the underscore, so RE-2K stands ahead of RE-2. The
    // draft RE-3 is left out.
    EXPECT_THAT(names(root / "outgoing/invoices"),
        ElementsAre("RE-1__RE-1__2026-04-15__119.00__EUR.pdf", "RE-2K__RE-2K__2026-04-15__-119.00__EUR.pdf",
            "RE-2__RE-2__2026-04-15__119.00__EUR.xml"));
    EXPECT_THAT(names(root / "incoming/docs"),
        ElementsAre("beleg__Papier---Söhne__2026-04-03__119.00__EUR__EINV_XML.xml"));
    EXPECT_THAT(test::read_text(root / "reports/report_summary.md"), Not(HasSubstr("abgelehnt")));
    EXPECT_EQ(names(root / "datev").size(), 6U);
    EXPECT_THAT(test::read_text(root / "paketuebersicht.csv"),
        HasSubstr("\r\nreports/report_open_items.csv;Reports;Offene Posten "
                  "Übersicht;ExportService;2026-04-01..2026-04-30"));
    EXPECT_THAT(test::read_text(root / "reports/report_summary.md"),
        HasSubstr("\n- Eingangsbeleg P-beleg (Papier & Söhne): nicht freigegeben\n"));
    // RE-1, RE-2 and RE-2K are booked; the receipt is not, as nobody has released it.
    EXPECT_EQ(select("SELECT 1 FROM datev_export_items").size(), 3U);

    for (const char* id : {"scan", "kopie"})
        receive(id, "2026-04-03");
    run("UPDATE incoming_documents SET source_type = 'PDF', invoice_number = 'P-7' WHERE id <> 'beleg'");
    einvoice::reject_for_finance(store_, "beleg", "erechnung_inbox");
    fs::remove_all(root.parent_path());
    EXPECT_THAT(test::read_text(unpacked(export_steuerberater_komplettpaket(into("April.zip")).path)
                    / "reports/report_summary.md"),
        testing::AllOf(HasSubstr("\n- Eingangsbeleg P-beleg (Papier & Söhne): abgelehnt, nicht zu buchen\n"),
            HasSubstr("\n- Eingangsbeleg P-7 (Papier & Söhne): liegt wohl zweimal bei")));
}

TEST_F(PackagesTest, NameWhatIsMissingAndWhyThereAreNoBookings)
{
    save(invoice("RE-4", {{19, 100}}));
    receive("weg", "Anfang April");
    // The date "Anfang April" cannot be read, so the time of arrival is what puts this receipt
    // into the April package.
    run("UPDATE incoming_documents SET created_at = '2026-04-04 10:00:00' WHERE id = 'weg'");
    auto work = into("April.zip");
    work.source.settings["datev"]["extf700"]["client_number"] = "";
    const auto outcome = export_steuerberater_komplettpaket(work);
    EXPECT_THAT(outcome.missing,
        ElementsAre("Rechnung RE-4: Dazu wurde nie ein PDF gespeichert",
            "Eingangsbeleg P-weg (Papier & Söhne): Dazu wurde nie ein PDF gespeichert"));
    EXPECT_THAT(outcome.lines,
        testing::IsSupersetOf({"- [DATEV_CLIENT_NUMBER_MISSING] Mandantennummer fehlt.",
            "Die Angaben gehören in die Einstellungen unter „DATEV Export“. Sie gelten, sobald sie "
            "gespeichert sind."}));
    EXPECT_THAT(outcome.warnings, ElementsAre("Die DATEV-Buchungen fehlen im Paket: Mandantennummer fehlt."));
    const auto root = unpacked(outcome.path);
    EXPECT_FALSE(fs::exists(root / "datev"));
    EXPECT_THAT(test::read_text(root / "README.md"), HasSubstr("DATEV_CLIENT_NUMBER_MISSING"));

    // The stated total of 500 contradicts the line of 119 gross, which makes the DATEV part fail
    // but not the whole call.
    save(with(invoice("RE-4", {{19, 100}}), {{"amounts.total_gross", 500}}));
    const auto refused = export_steuerberater_komplettpaket(into("Mai.zip"));
    EXPECT_EQ(refused.lines.at(2), "- [DATEV_EXPORT_FAILED] DATEV-Export nicht erfolgreich.");
    EXPECT_THAT(refused.warnings, ElementsAre(HasSubstr("stimmt nicht mit Rechnungsbetrag überein (RE-4)")));
}

// These numbers could collide as file names: RE 1/26 and RE-1-26 if blank and slash become
// hyphens, and re-1-26 where a file system ignores case. Each invoice must still arrive with its
// own content.
TEST_F(PackagesTest, HoldInvoicesWhoseNumbersDifferByTheirSignsAlone)
{
    // The hash keeps the stored files apart, and the content carries the number, so an invoice can
    // be recognised whatever its file in the package is called.
    for (const char* number : {"RE 1/26", "RE-1-26", "re-1-26"})
        keep(save(invoice(number, {{19, 100}})), sales::KIND_PDF, short_hash(number) + ".pdf",
            std::string("%PDF-") + number);
    for (const char* number : {"RE 2/26", "RE-2-26"}) // without a file
        save(invoice(number, {{19, 100}}));
    auto work = job();
    work.target = data_.scratch();
    const auto outcome = export_gobd_belegpaket_full(work);
    EXPECT_THAT(outcome.missing,
        testing::UnorderedElementsAre(HasSubstr("Rechnung RE 2/26"), HasSubstr("Rechnung RE-2-26")));
    const auto files = unpacked(outcome.path) / "outgoing/invoices";
    std::set<std::string> invoices;
    for (const auto& name : names(files))
        invoices.insert(test::read_text(files / name));
    EXPECT_THAT(invoices, testing::IsSupersetOf({"%PDF-RE 1/26", "%PDF-RE-1-26", "%PDF-re-1-26"}));
}

// Plays a receipt dated in April that reaches the program after the April package was made. The
// May package has to name it until a later package covers it, and again when it is released only
// after that.
TEST_F(PackagesTest, NameReceiptsThatTheirPackageDoesNotHold)
{
    const auto late = testing::StartsWith("Eingangsbeleg P-spät (Papier & Söhne) vom 28.04.2026: kam oder");
    missing_in("2026-04-01", "2026-04-30");
    for (const char* id : {"spät", "abgelehnt"}) {
        receive(id, "2026-04-28");
        keep(id, sales::KIND_XR_XML, std::string(id) + ".xml", "<Invoice/>");
    }
    einvoice::reject_for_finance(store_, "abgelehnt", "erechnung_inbox");
    run("UPDATE incoming_documents SET created_at = '2026-04-28 09:00:00'"); // as from a checkout
    EXPECT_THAT(missing_in_may(), ElementsAre(late));
    missing_in("2026-04-01", "2026-06-30");
    EXPECT_THAT(missing_in_may(), IsEmpty());

    einvoice::IncomingDocuments documents(store_);
    documents.append_incoming_document_event("spät", "validated", {{"validation_status", "GREEN"}});
    einvoice::accept_for_finance(store_, "spät", "erechnung_inbox");
    // Dates the release later than the runs above, so those packages held the receipt only
    // unreleased.
    run("UPDATE incoming_document_events SET ts = datetime('now', '+1 hour')");
    EXPECT_THAT(missing_in_may(), ElementsAre(late)) << "nobody has booked it before";

    run("UPDATE incoming_document_events SET ts = '2026-04-29 09:00:00'");
    // Without details in the runs the times decide: arrival on 28 April and release on 29 April
    // both precede the run of 3 May at noon, so nothing is late. Arrival moved to 4 May comes
    // after it, and the receipt is named again.
    run("UPDATE export_runs SET filters_json = '{}', created_at = '2026-05-03T12:00:00'"); // older versions
    EXPECT_THAT(missing_in_may(), IsEmpty());
    run("UPDATE incoming_documents SET created_at = '2026-05-04 12:00:00' WHERE id = 'spät'");
    EXPECT_THAT(missing_in_may(), ElementsAre(late));
}

TEST_F(PackagesTest, NameOnceWhatCameTooLateForAnyPackage)
{
    const auto named = ElementsAre(HasSubstr("stehen vom 03.04.2026: 1 Eingangsbeleg."));
    // The argument is pasted in as an SQL expression, so a fixed time brings its own quotes and
    // datetime() works as well.
    const auto received
        = [&](const char* time) { run("UPDATE incoming_documents SET created_at = " + std::string(time)); };
    // 30 April lies before the May period, 2 May within it; only the second arrival is reported.
    received("'2026-04-30 09:00:00'");
    EXPECT_THAT(missing_in_may(), IsEmpty()) << "whoever has made none before begins today";
    received("'2026-05-02 09:00:00'");
    EXPECT_THAT(missing_in_may(), named);
    EXPECT_THAT(missing_in("2026-06-01", "2026-06-30"), IsEmpty()) << "said before";
    // An arrival later than the runs so far makes the notice due again, until an April package
    // holds the receipt.
    received("datetime('now', '+1 hour')");
    EXPECT_THAT(missing_in("2026-07-01", "2026-07-31"), named);
    missing_in("2026-04-01", "2026-04-30");
    EXPECT_THAT(missing_in("2026-07-01", "2026-07-31"), Not(Contains(HasSubstr("In keinem Paket"))));
}

TEST_F(PackagesTest, NameWhatNoPackageHolds)
{
    run("UPDATE incoming_documents SET created_at = '2026-04-03 09:00:00'");
    EXPECT_THAT(missing_in_may(), IsEmpty()) << "the first package";
    run("DELETE FROM export_runs");
    // Holds RE-1, RE-2 and the first receipt, but nothing that is dated after the 24th or finished
    // after this run.
    missing_in("2026-04-01", "2026-04-24"); // the month wasn't over
    EXPECT_THAT(missing_in_may(), IsEmpty());

    save(invoice("RE-3", {{19, 100}})); // a draft until now
    save(with(invoice("RE-28", {{19, 100}}), {{"doc.document_date", "2026-04-28"}}));
    save(
        with(invoice("RE-29", {{19, 100}}), {{"doc.document_date", "2026-04-29"}, {"meta.status", "DRAFT"}}));
    for (const char* id : {"zwischen", "abgelehnt"})
        receive(id, "2026-04-27");
    einvoice::reject_for_finance(store_, "abgelehnt", "erechnung_inbox");
    book(119);
    // RE-3 of the 15th was still a draft and RE-28 lies after the 24th, so the span runs from 15
    // to 28 April. The draft RE-29 and the rejected receipt count for nothing, and the booking of
    // the 20th came in after the package was made.
    EXPECT_THAT(missing_in_may(),
        ElementsAre("In keinem Paket stehen vom 15.04.2026 bis 28.04.2026: 2 Rechnungen (RE-28, RE-3), 1 "
                    "Eingangsbeleg, 1 Bankbuchung. Bitte für diese Zeit noch ein Paket erzeugen."));
    EXPECT_THAT(missing_in("2027-06-01", "2027-06-30"), Not(Contains(HasSubstr("RE-28")))) << "long ago";
    // Compared as text, '2026-05-01' is greater than '2026-05', so the runs for May go as well as
    // the one for June 2027. The April run stays.
    run("DELETE FROM export_runs WHERE period_from > '2026-05'");

    // The DATEV package carries the invoices, so only the receipt and the bank booking are still
    // in no package.
    export_datev_steuerberater_paket(into("DATEV.zip"));
    EXPECT_THAT(missing_in_may(), ElementsAre(HasSubstr(": 1 Eingangsbeleg, 1 Bankbuchung.")));
    run("UPDATE export_runs SET filters_json = '{}', created_at = '2026-04-24T12:00:00'"); // older versions
    EXPECT_THAT(missing_in_may(), Contains(HasSubstr(": 1 Eingangsbeleg, 1 Bankbuchung.")));
    missing_in("2026-04-01", "2026-04-30");
    EXPECT_THAT(missing_in_may(), IsEmpty());
    // Gives the partial April run an end in January 2027. Even so, June 2027 names nothing,
    // because the full April package has those documents.
    run("UPDATE export_runs SET period_to = '2027-01-31' WHERE period_to = '2026-04-24'");
    EXPECT_THAT(missing_in("2027-06-01", "2027-06-30"), IsEmpty()) << "another package held the rest";
}

TEST_F(PackagesTest, ExpectNothingOfACompanyThatHadNone)
{
    // The run for company A counts for A alone: the booking that came in afterwards is reported to
    // A, while B, without an earlier run, has nothing to catch up on.
    missing_in("2026-04-01", "2026-04-30", "A");
    book(119);
    EXPECT_THAT(missing_in("2026-05-01", "2026-05-31", "B"), IsEmpty());
    EXPECT_THAT(missing_in("2026-05-01", "2026-05-31", "A"),
        ElementsAre(HasSubstr("stehen vom 20.04.2026: 1 Bankbuchung.")));
}

TEST_F(PackagesTest, NameDamagedFiles)
{
    // Two kinds of damage, each enough by itself: the invoices state 4000 bytes, far from the 8 of
    // %PDF-1.7, and the receipt has no size but a checksum that cannot match. The receipt comes
    // second because the first statement changes every row.
    run("UPDATE artifacts SET size_bytes = 4000, sha256 = ''");
    run("UPDATE artifacts SET size_bytes = NULL, sha256 = 'abc' WHERE snapshot_id = 'beleg'");
    const auto outcome = export_steuerberater_komplettpaket(into("April.zip"));
    EXPECT_THAT(outcome.missing,
        ElementsAre("Rechnung RE-2: XRechnung beschädigt", "Rechnung RE-1: PDF beschädigt",
            "Eingangsbeleg P-beleg (Papier & Söhne): XRechnung beschädigt"));
    // RE-2 gives two entries, one for the PDF it never had and one for the damaged XML.
    const auto selection = export_belegpaket_zip(into("Auswahl.zip"), "INVOICE", {"RE-1", "RE-2"});
    EXPECT_THAT(
        selection.missing, ElementsAre("RE-1: PDF beschädigt", "PDF zu RE-2", "RE-2: XRechnung beschädigt"));
}

TEST_F(PackagesTest, TellAViewerThatNothingWasNoted)
{
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-1", .name = "Kunde", .datev_debtor_number = "100000001"});
    auto work = into("April.zip");
    // The bookings are still exported but cannot be noted in datev_export_items, so a warning says
    // that these invoices will be booked once more.
    work.source.may_write = false;
    const auto outcome = export_steuerberater_komplettpaket(work);
    EXPECT_EQ(outcome.lines.at(0), "DATEV-Unterordner: enthalten");
    EXPECT_THAT(outcome.warnings, Contains(HasSubstr("bucht diese Rechnungen noch einmal")));
}

TEST_F(PackagesTest, LeaveTheMonthToBeBookedWhenCancelled)
{
    auto work = into("April.zip");
    test::write_text(work.target, "älter");
    // An older file is already at the target, so this turns true as soon as the progress callback
    // reports packing. Cancelled at that point, the export must leave both the older file and
    // datev_export_items as they were.
    work.cancelled = [&] { return fs::exists(work.target) && packing_; };
    work.progress = [&](const std::string& what, double) { packing_ = what == "Dateien werden gepackt"; };
    EXPECT_THROW(export_steuerberater_komplettpaket(work), ExportCancelled);
    EXPECT_EQ(test::read_text(work.target), "älter");
    EXPECT_THAT(select("SELECT 1 FROM datev_export_items"), IsEmpty());
}

TEST_F(PackagesTest, SetPaymentsBesideTheirDocuments)
{
    finance::BankLinks links(store_);
    links.create_bank_tx_link(book(119), "RE-1", 119);
    links.create_bank_tx_link(book(-200), "beleg", 119, finance::TARGET_TYPE_INCOMING_DOC);
    book(-5);
    run("UPDATE bank_transactions SET status = 'IGNORED' WHERE id = ?", {book(-7)});
    // 119 mapped onto a payment of 10 is too much and must appear as a conflict, while 2.01 of
    // 2.02 fits.
    for (const auto& [payment, linked] :
        {std::pair(10.0, 119.0), {2.02, 2.01}}) // older versions did not look
        run("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
            " VALUES (?, 'OUTGOING_INVOICE', 'RE-2', ?)",
            {book(payment), linked});
    fs::create_directories(data_.scratch() / "pakete");
    const auto outcome = export_gobd_belegpaket_full(into("pakete"));
    EXPECT_THAT(outcome.path.filename().string(), testing::EndsWith("_20260401_20260430_FULL.zip"));
    const auto root = unpacked(outcome.path);
    // Six bookings were made, 119, -200, -5, -7, 10 and 2.02, which is the leading 6.
    EXPECT_THAT(test::read_text(root / "reports/report_reconciliation_stats.csv"),
        HasSubstr("\r\n6;3;0;2;1;0;0;0;1;1\r\n"));
    EXPECT_THAT(test::read_text(root / "reports/report_conflicts.csv"),
        HasSubstr("allocated_abs=119.00 > tx_abs=10.00"));
    const auto manifest = read_json_file(root / "manifest/manifest.json").value;
    EXPECT_EQ(get_path(manifest, "counts.missing_receipts"), 1);
    EXPECT_EQ(get_path(manifest, "counts.outgoing"), 2) << "a draft without a file is not inside";
    EXPECT_EQ(manifest["links"].size(), 4U);
    EXPECT_THAT(select("SELECT 1 FROM datev_export_items"), IsEmpty());

    const auto preview = preview_document_package(job());
    EXPECT_EQ(preview.counts.links, 4U);
    EXPECT_EQ(preview.coverage_pct, 66.7);
}

TEST_F(PackagesTest, HoldExactlyWhatWasPicked)
{
    save(with(invoice("RE-5", {{19, 100}}),
        {{"payment.card_pan", "4111111111111111"}, {"invoice.note", "Zahlt spät"}}));
    // RE-1 is picked twice and counts once, which leaves three; "fehlt" does not exist, which
    // leaves two packed.
    const auto outcome
        = export_belegpaket_zip(into("auswahl.zip"), "INVOICE", {"RE-1", "RE-5", "RE-1", "fehlt"});
    EXPECT_THAT(outcome.lines, ElementsAre("Dokumente: 2 von 3"));
    EXPECT_THAT(outcome.missing, ElementsAre("Dokument fehlt", "PDF zu RE-5"));
    EXPECT_TRUE(safe_extract_zip(outcome.path, data_.scratch() / "out"));
    const auto root = fs::directory_iterator(data_.scratch() / "out")->path();
    EXPECT_EQ(test::read_text(root / "pdf/RE-1.pdf"), "%PDF-1.7");
    // The card number and the note were in the saved invoice but must not reach the snapshot file.
    EXPECT_THAT(test::read_text(root / "snapshots/RE-5.snapshot.json"),
        Not(testing::AnyOf(HasSubstr("41111111"), HasSubstr("Zahlt spät"))));
    EXPECT_EQ(read_json_file(root / "export_manifest.json").value["items"].size(), 2U);
    EXPECT_THROW(export_belegpaket_zip(into("x.zip"), "BRIEF", {"1"}), ExportError);
}

TEST_F(PackagesTest, TellRemindersFromTheirInvoice)
{
    run("INSERT INTO dunning_events (id, invoice_id, stage, action) VALUES (1, 'RE-1', 1, 'GENERATED'),"
        " (2, 'RE-1', 2, 'GENERATED')");
    // For this kind the picks are ids of dunning_events. Both reminders belong to RE-1, so the
    // stage has to be in the file name to keep them apart.
    const auto outcome = export_belegpaket_zip(into("mahnungen.zip"), "DUNNING", {"1", "2"});
    EXPECT_TRUE(safe_extract_zip(outcome.path, data_.scratch() / "out"));
    const auto root = fs::directory_iterator(data_.scratch() / "out")->path();
    EXPECT_THAT(names(root / "snapshots"),
        ElementsAre("Mahnung Stufe 1 (zu RE-1).snapshot.json", "Mahnung Stufe 2 (zu RE-1).snapshot.json"));
}

TEST_F(PackagesTest, PackTheRestWhenOneDocumentFails)
{
    // Two versions with one id want the same place for their files.
    const auto version
        = select("SELECT snapshot_id FROM snapshots WHERE doc_id = 'RE-1'").at(0)["snapshot_id"];
    keep(version, sales::KIND_ZUGFERD_XML, "re1.xml", "<Invoice/>");
    // Only the id inside the payload changes, to that of RE-1. As RE-1 now has an XML too, both
    // would write to one path, and RE-2, the later pick, is the one that fails.
    run("UPDATE snapshots SET payload_json = json_set(payload_json, '$.meta.snapshot_id', ?)"
        " WHERE doc_id = 'RE-2'",
        {version});
    const auto outcome = export_belegpaket_zip(into("auswahl.zip"), "INVOICE", {"RE-1", "RE-2", "RE-3"});
    EXPECT_THAT(outcome.lines, ElementsAre("Dokumente: 2 von 3"));
    EXPECT_THAT(outcome.missing, ElementsAre(HasSubstr("RE-2: Eintrag"), "PDF zu RE-3"));
    EXPECT_TRUE(safe_extract_zip(outcome.path, data_.scratch() / "out"));
    const auto root = fs::directory_iterator(data_.scratch() / "out")->path();
    const auto items = read_json_file(root / "export_manifest.json").value["items"];
    ASSERT_EQ(items.size(), 3U);
    // Entries keep the order of the picks, so index 1 is RE-2.
    EXPECT_EQ(items[1]["exported"], false);
}

TEST_F(PackagesTest, HoldWhatWentToTheCustomer)
{
    // RE-1 now has two PDFs; the package must hold the hybrid, told apart by its text.
    keep(select("SELECT snapshot_id FROM snapshots WHERE doc_id = 'RE-1'").at(0)["snapshot_id"],
        sales::KIND_ZUGFERD_HYBRID_PDF, "hybrid.pdf", "%PDF-1.7 mit XML");
    const auto outcome = export_steuerberater_komplettpaket(into("April.zip"), "Hollerbusch & Wiek OHG");
    EXPECT_EQ(outcome.lines.at(0), "Firma: Hollerbusch & Wiek OHG");
    const auto root = unpacked(outcome.path);
    EXPECT_EQ(test::read_text(root / "outgoing/invoices/RE-1__RE-1__2026-04-15__119.00__EUR.pdf"),
        "%PDF-1.7 mit XML");
    EXPECT_THAT(test::read_text(root / "README.md"), HasSubstr("\nFirma: Hollerbusch & Wiek OHG\n"));
}

TEST_F(PackagesTest, GiveAuditorsEachPart)
{
    // Slashes instead of hyphens make the date unreadable, and the invoice has to be reported
    // rather than dropped in silence.
    save(with(invoice("RE-4", {{19, 100}}), {{"doc.document_date", "2026/04/01"}}));
    auto work = into("Pruefung.zip");
    work.period.last = today();
    const auto outcome = export_pruefungs_komplettpaket(work);
    EXPECT_THAT(outcome.lines,
        ElementsAre("GoBD-Export Paket: enthalten", "IDEA-/Z3-Prüfungsdatenexport: enthalten",
            "Audit-Export ZIP: enthalten"));
    EXPECT_THAT(outcome.missing, ElementsAre("Rechnung RE-4: Ihr Datum „2026/04/01“ ist nicht lesbar."));
    const auto root = unpacked(outcome.path);
    EXPECT_EQ(names(root / "gobd_export").size() + names(root / "idea_export").size()
            + names(root / "audit_zip").size(),
        3U);
    EXPECT_THAT(test::read_text(root / "reports/report_scope.md"),
        HasSubstr("- Audit-Export ZIP: enthalten (audit_zip/"));
    EXPECT_THAT(
        test::read_text(root / "manifest/manifest.csv"), HasSubstr("rel_path;kind;sha256;size_bytes\r"));
    EXPECT_THAT(test::read_text(root / "paketuebersicht.csv"),
        HasSubstr("\r\npaketuebersicht.csv;Paketuebersicht;Paketbestandteil;ExportService;2026-04-01.."
            + to_iso(today()) + "\r\nREADME.md;"));
    const auto history = test::read_text(root / "reports/report_export_history.csv");
    // The runs of the package's own parts are among these, so the history inside the package has
    // to list them too.
    for (const auto& run : select("SELECT export_id FROM export_runs"))
        EXPECT_THAT(history, HasSubstr("\r\n" + text_at(run, "export_id") + ";"));
}

TEST_F(PackagesTest, CarryAProtocolThatVouchesForTheirChecksums)
{
    // Hashes a checksum file, finds the one run recorded with that digest and looks for the digest
    // in both protocols named after the run. The ASSERT leaves only the lambda, and it keeps
    // runs[0] from being read when there is no run.
    const auto expect_digest = [&](const fs::path& protocols, const fs::path& checksums) {
        const auto digest = sha256_file(checksums).value();
        const auto runs = select("SELECT export_id FROM export_runs WHERE checksum_sha256 = ?", {digest});
        ASSERT_EQ(runs.size(), 1U) << checksums;
        for (const char* extension : {".json", ".txt"})
            EXPECT_THAT(
                test::read_text(protocols / ("export_log_" + text_at(runs[0], "export_id") + extension)),
                HasSubstr(digest));
    };
    const auto package = unpacked(export_gobd_belegpaket_full(into("")).path);
    expect_digest(package / "manifest", package / "manifest/checksums.sha256");
    fs::remove_all(package.parent_path());

    const auto root = unpacked(export_pruefungs_komplettpaket(into("Pruefung.zip")).path);
    const auto gobd = fs::directory_iterator(root / "gobd_export")->path();
    expect_digest(gobd, gobd / "meta/checksums.sha256");
    const auto idea = fs::directory_iterator(root / "idea_export")->path();
    expect_digest(idea, idea / "checksums.sha256");
}

TEST_F(PackagesTest, RecordNoPartOfAnAuditPackageThatCouldNotBeWritten)
{
    // Creates a folder named Pruefung.zip with a file in it, which the finished package cannot
    // replace. No run may remain after that, not even one for a part.
    test::write_text(data_.scratch() / "Pruefung.zip" / "in the way", "x");
    EXPECT_ANY_THROW(export_pruefungs_komplettpaket(into("Pruefung.zip")));
    EXPECT_THAT(select("SELECT 1 FROM export_runs"), IsEmpty());
}

}
