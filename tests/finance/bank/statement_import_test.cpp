/*
 * Runs whole statement files through the import service and checks which bookings are stored,
 * which are recognised as already there and what the user is told. A test writes a CSV, MT940 or
 * CAMT.053 text to the scratch folder, imports it and then reads the tables back with plain SQL.
 * Two kinds of repetition are kept apart: certain duplicates are skipped silently, while likely
 * ones, known by date, amount, text and payer, stop the import until the caller decides. Tests
 * that loop over cases empty both the bookings and the import runs after a case, because either
 * would influence the next one.
 */
#include "finance/bank/statement_import.h"

#include "finance/bank/payment_audit.h"
#include "foundation/hash.h"
#include "parties/companies.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

using testing::ElementsAre;

class BankImport : public FinanceTest {
protected:
    BankImportService service_{store_};

    // Overwrites a file of the same name. No choice about likely duplicates is passed, so the
    // import asks by returning likely_duplicates and stores nothing in that case.
    ImportResult import(const std::string& name, const std::string& text)
    {
        const auto path = data_.scratch() / name;
        test::write_text(path, text);
        return service_.import_file(path, profile_);
    }
    std::vector<Json> select(const std::string& sql) const
    {
        auto db = store_.conn();
        return database::query(db, sql);
    }
    // The argument is pasted into the statement as it is, which is why a caller can also pass a
    // subquery in parentheses.
    int count(const std::string& table) const
    {
        return select("SELECT count(*) AS n FROM " + table)[0]["n"].get<int>();
    }
};

// Ends with a line break, so rows can be appended directly.
constexpr const char* HEAD = "Buchungstag;Name;Verwendungszweck;Betrag\n";

TEST_F(BankImport, AnOverlappingStatementAddsWhatWasMissing)
{
    const std::string january
        = std::string(HEAD) + "30.01.2026;Kunde;RE-1;119,00\n31.01.2026;Laden;Kauf;-5,00\n";
    EXPECT_EQ(import("jan.csv", january).reason, ImportReason::success);

    // Same content under another name: a file is recognised by what it holds.
    const auto same = import("copy.csv", january);
    EXPECT_EQ(same.reason, ImportReason::duplicate_file);
    EXPECT_EQ(same.status, "WARNING");

    // Two purchases of one price on one day are two payments.
    const auto more
        = import("feb.csv", january + "31.01.2026;Laden;Kauf;-5,00\n01.02.2026;Kunde;RE-2;10,00\n");
    // Of the four rows, two are the known January ones. The second purchase at 5.00 is new because
    // the stored statement held only one of them.
    EXPECT_EQ(more.status, "SUCCESS");
    EXPECT_EQ(more.imported, 2);
    EXPECT_EQ(more.duplicates, 2);
    // The extra line break makes this a different file, so the decision falls to the rows, and
    // both are known.
    EXPECT_EQ(import("all.csv", january + "\n").reason, ImportReason::duplicate_only);
    EXPECT_EQ(count("bank_transactions"), 4);
}

TEST_F(BankImport, FingerprintsNeverChange)
{
    import("a.csv",
        std::string(HEAD)
            + "30.01.2026;Müller;RE  1;100\n30.01.2026;;Miete;-12,50\n30.01.2026;;Miete;-12,50\n");
    std::vector<std::string> stored;
    for (const auto& row : select("SELECT tx_fingerprint FROM bank_transactions ORDER BY id"))
        stored.push_back(text_at(row, "tx_fingerprint"));
    // The fingerprint hashes date, amount, name and purpose. The amount has at least one decimal
    // (100 becomes 100.0), runs of spaces shrink to one, and the second equal row of a file gets
    // |2 appended. Stored rows keep their hash, so with a changed format they would no longer be
    // matched by it.
    EXPECT_THAT(stored,
        ElementsAre(sha256_hex("2026-01-30|100.0|Müller|RE 1"), sha256_hex("2026-01-30|-12.5||Miete"),
            sha256_hex("2026-01-30|-12.5||Miete|2")));
}

TEST_F(BankImport, KeepsWhatTheStatementSays)
{
    import("a.xml",
        "<Document><Stmt><Ntry><NtryRef>N1</NtryRef><Amt "
        "Ccy='chf'>12.50</Amt><CdtDbtInd>DBIT</CdtDbtInd><BookgDt><Dt>2026-01-30"
        "</Dt></BookgDt><NtryDtls><TxDtls><Refs><EndToEndId>E2E</EndToEndId></Refs><RmtInf><Ustrd>Miete</"
        "Ustrd>"
        "</RmtInf></TxDtls></NtryDtls></Ntry></Stmt></Document>");
    // DBIT turns the unsigned 12.50 into -12.5, and the currency is stored in capitals although
    // the file has it in lower case.
    const auto row = select("SELECT * FROM bank_transactions").at(0);
    EXPECT_EQ(text_at(row, "tx_uid"), "N1");
    EXPECT_EQ(row["amount"], -12.5);
    EXPECT_EQ(text_at(row, "direction"), "DEBIT");
    EXPECT_EQ(text_at(row, "currency"), "CHF");
    EXPECT_EQ(text_at(row, "status"), "OPEN");
    const auto refs = parse_json(text_at(row, "refs_json")).value();
    // The two references are kept apart: the entry's own one becomes tx_uid, the end-to-end one
    // goes into refs_json.
    EXPECT_EQ(text_at(refs, "bank_reference"), "E2E");
    EXPECT_EQ(text_at(refs, "source_format"), "CAMT053");
    EXPECT_TRUE(refs["csv_profile_id"].is_null());

    import("plain.csv", std::string(HEAD) + "30.01.2026;Müller;RE  1;100\n");
    // The CAMT booking is still in the table, so the newest row has to be taken.
    const auto plain
        = text_at(select("SELECT refs_json FROM bank_transactions ORDER BY id DESC").at(0), "refs_json");
    // Compares the raw text because parsing would hide the order of the keys and whether a null is
    // written out.
    EXPECT_TRUE(plain.starts_with(
        R"({"csv_profile_id":null,"csv_profile_name":null,"csv_profile_label":"CSV","parser_refs":)"))
        << plain;
}

TEST_F(BankImport, SaysWhatWentWrong)
{
    // Calls the service directly, since the helper would create the file.
    EXPECT_EQ(service_.import_file(data_.scratch() / "none.csv", profile_).message,
        "Importdatei wurde nicht gefunden.");
    // An empty CSV, one without usable headings and one with a bad row are warnings; only an
    // unknown format is an error. In c.csv the heading is the second line, so the unreadable date
    // in the fourth line is reported as row 2, counted from below the heading.
    struct {
        const char *name, *text;
        const char* status;
        ImportReason reason;
        const char* message;
    } const cases[] = {
        {"a.txt", "nichts", "ERROR", ImportReason::error,
            "Dateiformat konnte nicht erkannt werden (erwartet: CAMT.053, MT940 oder CSV)."},
        {"a.csv", "", "WARNING", ImportReason::no_importable_rows,
            "CSV enthielt keine importierbaren Buchungszeilen (Profil: Default CSV Phase1)."},
        {"b.csv", "a;b\n1;2\n", "WARNING", ImportReason::profile_mismatch,
            "CSV enthielt keine importierbaren Buchungszeilen (Profil: Default CSV Phase1).\n"
            "Es fehlen die Spalten mit Buchungsdatum und Betrag, etwa „Buchungstag“ und „Betrag“."},
        {"c.csv", "Datum;Text\nBuchungstag;Text;Betrag\n1.2.2026;Gut;5\nx;Schlecht;5\n", "WARNING",
            ImportReason::parse_warning, "Zeile 2: Das Buchungsdatum ist nicht lesbar."},
    };
    for (const auto& [name, text, status, reason, message] : cases) {
        const auto result = import(name, text);
        EXPECT_EQ(result.status, status) << name;
        EXPECT_EQ(result.reason, reason) << name;
        EXPECT_EQ(result.message, message) << name;
    }
}

TEST_F(BankImport, ABrokenFileMayBeTriedAgain)
{
    // The second round has to fail like the first instead of being turned away as a duplicate
    // file. The failed run is recorded, but only once for both attempts.
    for (int attempt = 0; attempt < 2; ++attempt) {
        const auto result = import("a.xml", "<Stmt>");
        EXPECT_EQ(result.status, "ERROR");
        EXPECT_NE(result.message, "");
    }
    EXPECT_EQ(count("bank_import_runs"), 1);
}

// A trigger stands for the power cut: it ends the import at the second booking.
TEST_F(BankImport, StoresAFileWholeOrNotAtAll)
{
    // Fires on the second row, when the first has already been inserted in the same import.
    run("CREATE TRIGGER cut BEFORE INSERT ON bank_transactions WHEN NEW.purpose = 'zwei'"
        " BEGIN SELECT RAISE(ABORT, 'cut'); END");
    const auto text = std::string(HEAD) + "30.01.2026;A;eins;1\n30.01.2026;A;zwei;2\n";
    EXPECT_THROW(import("a.csv", text), SQLite::Exception);
    // Neither the first booking nor the run may remain. A leftover run would make the retry below
    // look like a file that was already imported.
    EXPECT_EQ(count("bank_transactions") + count("bank_import_runs"), 0);
    run("DROP TRIGGER cut");
    EXPECT_EQ(import("a.csv", text).imported, 2);
}

TEST_F(BankImport, AsksWhenAnotherFormatHasBroughtTheSamePayments)
{
    import("a.sta",
        ":20:A\n:25:1\n:28C:1\n:60F:C260130EUR0,\n:61:260131C119,NTRF\n:86:166?20EREF+77?21SVWZ+Rechnung "
        "RE?22-7\n:61:260131C119,NTRF\n:86:166?20EREF+78?21SVWZ+Rechnung RE-7\n");
    // The purpose of the first booking is split over two subfields in the middle of the invoice
    // number, so it has to be joined to RE-7 before it can match the CSV text.
    ASSERT_EQ(count("bank_transactions"), 2);
    // Three rows for RE-7 face two stored ones, so two are likely duplicates and one is new. The
    // row for RE-8 has the same day and amount but names another invoice.
    const auto text = std::string(HEAD)
        + "31.01.2026;Kunde;Rechnung RE-7;119\n31.01.2026;Kunde;Rechnung RE-7;119\n"
          "31.01.2026;Kunde;Rechnung RE-7;119\n31.01.2026;Kunde;Rechnung RE-8;119\n";
    const auto asked = import("b.csv", text);
    EXPECT_EQ(asked.reason, ImportReason::likely_duplicates);
    EXPECT_EQ(asked.likely_duplicates, 2) << "the third one is another payment";
    // Asking changes nothing: still the two bookings and the one run of the MT940 file.
    EXPECT_EQ(count("bank_transactions"), 2);
    EXPECT_EQ(count("bank_import_runs"), 1);
    // The same file can be imported right away with the answer given; the two likely duplicates
    // are left out and the other two rows are stored.
    const auto result
        = service_.import_file(data_.scratch() / "b.csv", profile_, {}, LikelyDuplicates::leave_out);
    EXPECT_EQ(result.imported, 2);
    EXPECT_EQ(result.duplicates, 2);
}

TEST_F(BankImport, KnowsAPaymentInWhateverOrderTheBankTellsIt)
{
    // The first texts name the same payer in different spelling, order and position, or one side
    // names nobody, and still count as known. The last two name different payers, where a shared
    // surname or very short names must not be enough for a match.
    struct {
        const char *text, *name;
        bool is_known = true;
    } const cases[] = {
        {"166?20EREF+ZV-77?21SVWZ+RE-7, RE-8?32ANDRE VOSS", "André Voß"},
        {"166?20SVWZ+RE-7, RE-8?21EREF+ZV-77?32Voß, André", "André Voß"},
        {"Gutschrift RE-7, RE-8 Voss Andre", "André Voß"},
        {"RE-7, RE-8", "André Voß"},
        {"Gutschrift RE-7, RE-8 Voss Andre", ""},
        {"Gutschrift RE-7, RE-8 Voss Andre", "Anna Voß", false},
        {"Gutschrift RE-7, RE-8 C&A", "H&M", false},
    };
    for (const auto& [text, name, is_known] : cases) {
        import("a.sta",
            ":20:A\n:25:1\n:28C:1\n:60F:C260130EUR0,\n:61:260131C119,NTRF\n:86:" + std::string(text) + "\n");
        // The CSV carries the reference and the account inside the purpose, whereas the MT940 text
        // has the reference in a subfield of its own or not at all.
        const auto row = "31.01.2026;" + std::string(name)
            + ";RE-7, RE-8 EREF: ZV-77 IBAN: DE89370400440532013000;119\n";
        // Each file holds one booking, so the count is 1 or 0 and can be compared with the flag.
        EXPECT_EQ(import("b.csv", HEAD + row).likely_duplicates, is_known) << text << ", " << name;
        run("DELETE FROM bank_transactions");
        // Several cases share the same MT940 text, which would otherwise be turned away as a
        // duplicate file.
        run("DELETE FROM bank_import_runs");
    }
}

// The plain Beitrag comes first and fits both stored fees of 50. It has to go to the one without a
// name, so that Beitrag Meier still finds its own. Müller GmbH is found by name alone, because
// GUTSCHRIFT says nothing that the empty purpose contradicts. That makes three matches; the fourth
// row names another payer.
TEST_F(BankImport, KnowsAPaymentByItsClosestTextOrByWhoPaid)
{
    import("a.csv",
        std::string(HEAD)
            + "31.01.2026;;EREF 7 Beitrag Meier;50\n31.01.2026;;EREF 8 / 2026-01 Beitrag;50\n"
              "31.01.2026;Müller GmbH;;70\n31.01.2026;Schulz;;80\n");
    const auto other = std::string(HEAD)
        + "31.01.2026;;Beitrag;50\n31.01.2026;;Beitrag Meier;50\n"
          "31.01.2026;MUELLER GMBH;GUTSCHRIFT;70\n31.01.2026;Schmidt;SVWZ+;80\n";
    EXPECT_EQ(import("b.csv", other).likely_duplicates, 3) << "Schmidt is not Schulz";
}

// "SVWZ+" stands for another format. Both files hold a part of the day.
TEST_F(BankImport, WhoHasPaidTellsEqualFeesOfOneDayApart)
{
    const std::string one = "DE02120300000000202051", other = "DE89370400440532013000";
    // Both files of a case go into the same table, and payments is the number of different
    // payments in the two together. In the first case Koch and Meier are known and Schmidt is new,
    // which gives 3. Schmidt stands first there, so he must not use up a stored row that belongs
    // to someone else.
    const struct {
        const char* what;
        std::vector<std::string> first, second; // name, account and purpose
        int payments;
    } cases[] = {
        {"another format", {"Meier;;SVWZ+Beitrag", "Koch;;SVWZ+Beitrag"},
            {"Schmidt;;Beitrag", "Koch;;Beitrag", "Meier;;Beitrag"}, 3},
        {"the rest of the day", {"Meier;;Beitrag"}, {"Schmidt;;Beitrag"}, 2},
        {"the rest of the day, named in the text", {"Meier;;Beitrag"}, {";;Schmidt Beitrag"}, 2},
        {"only a first name in common", {"Hans Meier;;SVWZ+Beitrag"},
            {"Hans Schmidt;;Beitrag", "HANS MEIER;;Beitrag"}, 2},
        {"namesakes", {"Meier;" + one + ";SVWZ+Beitrag"}, {"Meier;" + other + ";Beitrag"}, 2},
        {"namesakes, the newest first", {"Meier;" + one + ";Beitrag"},
            {"Meier;" + other + ";Beitrag", "Meier;" + one + ";Beitrag"}, 2},
    };
    for (const auto& [what, first, second, payments] : cases) {
        // With leave_out, likely duplicates are skipped and the new rows stored, so the table ends
        // up with the union of both files.
        for (const auto& rows : {first, second}) {
            std::string text = "Buchungstag;Betrag;Name;IBAN;Verwendungszweck\n";
            for (const auto& row : rows)
                text += "31.01.2026;60;" + row + "\n";
            test::write_text(data_.scratch() / "a.csv", text);
            service_.import_file(data_.scratch() / "a.csv", profile_, {}, LikelyDuplicates::leave_out);
        }
        EXPECT_EQ(count("bank_transactions"), payments) << what;
        // The number of rows alone would also be right if the wrong payer had been skipped. Then
        // one payer would be stored twice, and fewer different pairs of name and account would
        // remain. Capitals are evened out for HANS MEIER.
        EXPECT_EQ(
            count("(SELECT DISTINCT upper(counterparty_name), counterparty_iban FROM bank_transactions)"),
            payments)
            << what;
        run("DELETE FROM bank_transactions");
        run("DELETE FROM bank_import_runs");
    }
}

// "IBAN" and "Kontonummer" are the payer's account with some banks, with others the user's own.
TEST_F(BankImport, NobodyPaysFromTheUsersAccount)
{
    const std::string own = "DE02120300000000202051", second = "DE75512108001245126199",
                      payer = "DE89370400440532013000";
    // Stored with spaces, while the files hold the same account without them.
    parties::Companies(store_).upsert_company({.name = "Ich", .iban = "DE02 1203 0000 0000 2020 51"});
    // An account is dropped when a company has it, also when only its last ten digits are given,
    // or when rows with different names share it. It stays when the rows share the name too, as
    // with one customer paying twice. In a file with differing accounts the own one stays as well,
    // since it marks a transfer. With two columns, the one for the other party wins.
    const struct {
        const char *what, *columns;
        std::vector<std::string> rows, accounts;
    } cases[] = {
        {"an account that no company names", "IBAN", {"Kunde;RE-1;" + second, "Laden;Kauf;" + second},
            {"", ""}},
        {"one payment", "Kontonummer", {"Kunde;RE-1;" + own}, {""}},
        {"one payment, the number alone", "Kontonummer", {"Kunde;RE-1;0000202051"}, {""}},
        {"one customer", "Kontonummer", {"Kunde;RE-1;" + payer, "Kunde;RE-2;" + payer}, {payer, payer}},
        {"a transfer among payments", "IBAN", {"Ich;Umbuchung;" + own, "Kunde;RE-1;" + payer}, {own, payer}},
        {"both accounts", "IBAN;IBAN Zahlungsbeteiligter", {"Kunde;RE-1;" + own + ";" + payer}, {payer}},
        {"both accounts, named otherwise", "IBAN;Gegenkonto", {"Kunde;RE-1;" + second + ";" + payer},
            {payer}},
    };
    for (const auto& [what, columns, rows, accounts] : cases) {
        auto text = "Buchungstag;Betrag;Name;Verwendungszweck;" + std::string(columns) + "\n";
        for (const auto& row : rows)
            text += "31.01.2026;60;" + row + "\n";
        EXPECT_EQ(import("a.csv", text).status, "SUCCESS") << what;
        std::vector<std::string> stored;
        for (const auto& row : select("SELECT counterparty_iban FROM bank_transactions ORDER BY id"))
            stored.push_back(text_at(row, "counterparty_iban"));
        EXPECT_EQ(stored, accounts) << what;
        run("DELETE FROM bank_transactions");
        run("DELETE FROM bank_import_runs");
    }
}

TEST_F(BankImport, KnowsPaymentsThatAreStoredWithTheUsersAccount)
{
    const std::string own = "DE02120300000000202051", payer = "DE89370400440532013000";
    import("a.csv", std::string(HEAD) + "31.01.2026;Kunde;RE-1;60\n");
    // Puts the user's account where the payer's belongs, a state that the import itself would not
    // reliably produce from a file.
    run("UPDATE bank_transactions SET counterparty_iban = ?", {own});
    // The first file repeats the stored account, the second names both accounts, and the CAMT file
    // gives the user's account in its head and the payer with the booking. No company is stored
    // yet, so none of them can rely on that.
    const std::pair<const char*, std::string> files[] = {
        {"own.csv", "Buchungstag;Betrag;Name;Verwendungszweck;IBAN\n31.01.2026;60;Kunde;RE-1;" + own + "\n"},
        {"both.csv",
            "Buchungstag;Betrag;Name;Verwendungszweck;IBAN;IBAN Zahlungsbeteiligter\n"
            "31.01.2026;60;Kunde;RE-1;"
                + own + ";" + payer + "\n"},
        {"a.xml",
            "<Document><Stmt><Acct><Id><IBAN>" + own
                + "</IBAN></Id></Acct><Ntry><Amt>60</Amt><BookgDt><Dt>2026-01-31</Dt></BookgDt>"
                  "<NtryDtls><TxDtls><RltdPties><Dbtr><Nm>Kunde</Nm></Dbtr><DbtrAcct><Id><IBAN>"
                + payer
                + "</IBAN></Id></DbtrAcct></RltdPties><RmtInf><Ustrd>RE-1</Ustrd></RmtInf></TxDtls>"
                  "</NtryDtls></Ntry></Stmt></Document>"},
    };
    for (const auto& [name, text] : files)
        EXPECT_EQ(import(name, text).reason, ImportReason::duplicate_only) << name;
    // Now the account belongs to a company. The next file does not contain it at all and differs
    // in the payer's account and in capitals.
    parties::Companies(store_).upsert_company({.name = "Ich", .iban = own});
    import("other.csv",
        "Buchungstag;Betrag;Name;Verwendungszweck;IBAN Zahlungsbeteiligter\n31.01.2026;60;KUNDE;RE-1;" + payer
            + "\n");
    EXPECT_EQ(count("bank_transactions"), 1);
}

TEST_F(BankImport, KnowsPaymentsThatAreStoredWithAnAccountNoCompanyNames)
{
    const std::string giro = "DE02120300000000202051", savings = "DE75512108001245126199",
                      payer = "DE89370400440532013000";
    const std::string columns = "Buchungstag;Betrag;Name;Verwendungszweck;IBAN Zahlungsbeteiligter;IBAN\n",
                      income = "31.01.2026;60;Kunde;RE-1;" + payer,
                      cost = "31.01.2026;-5;Laden;Kauf;" + payer;
    // Starts from empty tables, stores an income and a cost with the payer's account, and then
    // overwrites these accounts. The income gets the giro account; the cost gets the savings
    // account if the tested text mentions it, otherwise giro as well.
    const auto is_known = [&](const std::string& text) {
        run("DELETE FROM bank_transactions");
        run("DELETE FROM bank_import_runs");
        import("a.csv", columns + income + ";\n" + cost + ";\n");
        run("UPDATE bank_transactions SET counterparty_iban = iif(amount < 0, ?, ?)",
            {text.find(savings) == std::string::npos ? giro : savings, giro});
        return import("b.csv", text).reason == ImportReason::duplicate_only;
    };
    // The IBAN column repeats for each row the account that is now stored with it. The next call
    // has no such value and has to rely on both stored rows having the same account.
    EXPECT_TRUE(is_known(columns + income + ";" + giro + "\n" + cost + ";" + savings + "\n"));
    EXPECT_TRUE(is_known(columns + income + "\n" + cost + "\n")) << "all had the same";
}

TEST_F(BankImport, TakesTheSamplesOnce)
{
    const auto folder = test::standards_data("bank");
    if (folder.empty())
        GTEST_SKIP() << "no standards data";
    const auto large = service_.import_file(folder / "mt940-sepa-large.sta", profile_);
    EXPECT_EQ(large.imported, 97);
    EXPECT_EQ(large.status, "SUCCESS");
    EXPECT_EQ(service_.import_file(folder / "camt053-02-german.xml", profile_).imported, 4);
    // The same four payments in a newer version of the format, so none of them may be added again.
    const auto newer = service_.import_file(folder / "camt053-08-german.xml", profile_);
    EXPECT_EQ(newer.imported, 0);
    EXPECT_EQ(newer.reason, ImportReason::duplicate_only);
}

// Two links share the id RE-1 but differ in type, 119 + 5 making up the payment of 124. The
// history of the outgoing invoice has to leave the other link out, which gives two events, newest
// first.
TEST_F(BankImport, TheHistoryOfAPaymentNamesItsLinks)
{
    BankLinks links(store_);
    const auto transaction = book(124);
    const auto link = links.create_bank_tx_link(transaction, "RE-1", 119, "INVOICE");
    links.create_bank_tx_link(transaction, "RE-1", 5, "INCOMING");
    links.delete_bank_tx_link(link);
    const PaymentAuditService audit(store_);
    const auto events = audit.get_payment_audit_for_target("OUTGOING_INVOICE", "RE-1");
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(text_at(events[0], "action"), "payment_link_removed");
    EXPECT_EQ(text_at(events[1], "details.target_type"), "OUTGOING_INVOICE");

    audit.export_csv_report("2000", "2999", data_.scratch() / "report.csv");
    const auto report = test::read_text(data_.scratch() / "report.csv");
    EXPECT_THAT(report,
        testing::StartsWith("Zeitstempel (UTC);Aktion;Bank-Transaktion-ID;Ziel-Beleg-Typ;"
                            "Ziel-Beleg-ID;Betrag (Matched);OS-User;Host\r\n"));
    EXPECT_THAT(report, testing::HasSubstr(";OUTGOING_INVOICE;RE-1;119.0;"));
    // One heading and three events: two links created and one removed.
    EXPECT_EQ(std::ranges::count(report, '\n'), 4);
}

}
}
