/*
 * Checks the readers that turn CAMT.053, MT940 and CSV bank files into a Statement. Text goes in
 * through read_statement or the reader of one format, and identities() and errors() then flatten
 * the result to short strings, so that one comparison covers a whole list and its order. Problems
 * show up in three ways: a StatementError for a file that can't be read in its format, a refusal
 * for a CSV file that lacks a needed column, and a log line with a warning for a single bad
 * booking. Tests on the standards data skip themselves where that data is absent.
 */
#include "finance/statements/readers.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::finance {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// A sample of the standards data; no entries when it is absent.
std::optional<Statement> sample(const std::string& name)
{
    const auto path = test::standards_data("bank/" + name);
    // An empty path stands for missing data and leads to a skip through SAMPLE, not to a failure.
    if (path.empty())
        return std::nullopt;
    const auto bytes = test::read_text(path);
    // An unrecognised format makes value() throw, so a sample that is present but not detected
    // fails its test instead of skipping it.
    return read_statement(detect_statement_format(path, bytes).value(), bytes);
}

// This has to be a macro, because GTEST_SKIP returns from the function it stands in, and in a
// helper it would leave the test running. The optional stays alive in the test under the name with
// _read, since the reference points into it. The macro expands to several statements, so it can't
// be the unbraced body of an if; the last semicolon comes from the place of use.
#define SAMPLE(statement, name)                                                                              \
    const auto statement##_read = sample(name);                                                              \
    if (!statement##_read)                                                                                   \
        GTEST_SKIP() << "no standards data";                                                                 \
    const auto& statement = *statement##_read

// Picks the log lines that carry a warning. The log also holds plain notes, such as the detected
// CSV profile, which are left out here.
std::vector<std::string> errors(const Statement& statement)
{
    std::vector<std::string> texts;
    for (const auto& line : statement.log)
        if (!line.warning.empty())
            texts.push_back(line.text);
    return texts;
}

// Joins date, amount, other party and purpose with "|". The amount goes through Json, so a whole
// number keeps its ".0" and -2 reads "-2.0"; an absent text leaves its place empty, as in
// "|-12.5||Entgelt".
std::vector<std::string> identities(const Statement& statement)
{
    std::vector<std::string> texts;
    for (const auto& entry : statement.entries)
        texts.push_back(entry.booking_date + "|" + Json(entry.amount).dump() + "|" + entry.counterparty_name
            + "|" + entry.purpose);
    return texts;
}

TEST(Camt053, NamesTheOtherPartyAlsoInReturnsAndBatches)
{
    SAMPLE(german, "camt053-02-german.xml");
    EXPECT_THAT(identities(german),
        ElementsAre("2013-12-27|-2.0|Testkonto Nummer 2|TEST BERWEISUNG MITTELS BLZUND KONTONUMMER - DTA",
            "2013-12-27|-3.0|Testkonto Nummer 2|Test+berweisung mit BIC und IBAN SEPA IBAN: "
            "DE58740618130100033626 BIC: GENODEF1PFK",
            "2013-12-27|1.0|Testkonto Nummer 2|R CKBUCHUNG",
            "2013-12-27|-6.0|Testkonto Nummer 2|Sammelueberwseisung 2. Zahlung TAN:283044 Sammelueberweisung "
            "1. Zahlung TAN:283044"));
    EXPECT_EQ(german.entries[0].refs["MandateId"], "MandateReference");
    EXPECT_EQ(german.entries[0].counterparty_bic, "DAAEDEDDXXX");

    SAMPLE(newer, "camt053-08-german.xml");
    // Both versions of the format must yield the same bookings, so a change made for one of them
    // shows up here as a difference.
    EXPECT_EQ(identities(newer), identities(german));
    EXPECT_EQ(newer.entries[1].counterparty_bic, german.entries[1].counterparty_bic);
}

TEST(Camt053, ReadsDaysWithTimeAndStructuredReferences)
{
    SAMPLE(balances, "camt053-08-all-balances.xml");
    EXPECT_THAT(identities(balances), ElementsAre("2014-12-31|8.85|NAME NAME|4654654654654654"));
    SAMPLE(two, "camt053-02-two-statements.xml");
    // Stops the test on a wrong count, because the next line indexes into the entries.
    ASSERT_EQ(two.entries.size(), 2u);
    EXPECT_EQ(two.entries[0].counterparty_name, "Company Name 1");
}

// Three bookings, three outcomes. The first has no date but stays, its lower-case "dbit" makes
// 12.50 negative, and the additional info serves as purpose. The second is pending (PDNG) and goes
// without a warning. The third has no amount and is logged.
TEST(Camt053, LeavesPendingAndUnreadableBookingsOut)
{
    const auto statement
        = read_camt053("<Document><Stmt><Ntry><Amt>12.50</Amt><CdtDbtInd>dbit</CdtDbtInd><Sts>BOOK</"
                       "Sts><AddtlNtryInf>Entgelt"
                       "</AddtlNtryInf></Ntry><Ntry><Amt Ccy='CHF'>1</Amt><Sts><Cd>PDNG</Cd></Sts></Ntry>"
                       "<Ntry><CdtDbtInd>CRDT</CdtDbtInd></Ntry></Stmt></Document>");
    EXPECT_THAT(identities(statement), ElementsAre("|-12.5||Entgelt"));
    // The number counts the bookings in the file, not the kept ones: the pending second one is
    // counted, so the broken one is "tx 3".
    EXPECT_THAT(errors(statement), ElementsAre("tx 3: amount not parseable"));
    // A document that declares its own entities is refused as a whole instead of having them
    // expanded.
    EXPECT_THROW(
        read_statement(StatementFormat::camt053, "<!DOCTYPE x [<!ENTITY a 'b'>]><x>&a;</x>"), StatementError);
}

TEST(Camt053, SaysWhatIsWrongWithAFile)
{
    // The first text is MT940 handed to the CAMT.053 reader, the second is XML that breaks off
    // with its elements still open. The messages are compared in full, so a new wording has to be
    // changed here too.
    const std::pair<const char*, const char*> cases[] = {
        {":20:A\n:25:1\n:28C:1\n:61:260131C119,NTRF\n", "Die Datei ist keine CAMT.053-Datei."},
        {"<Document><BkToCstmrStmt><Stmt>", "Die XML-Datei ist unvollständig (Zeile 1)."},
    };
    // EXPECT_THROW would check the type alone. The try block also gets at the message, and
    // ADD_FAILURE catches the case that nothing is thrown.
    for (const auto& [text, problem] : cases)
        try {
            read_statement(StatementFormat::camt053, text);
            ADD_FAILURE() << text;
        } catch (const StatementError& error) {
            EXPECT_STREQ(error.what(), problem);
        }
}

// Without a CdtDbtInd the debtor is taken as the other party. His account DE1 is the statement's
// own account, so the name is kept but the IBAN stays empty.
TEST(Camt053, TheHolderDoesNotPayFromHisOwnAccount)
{
    const auto statement = read_camt053(
        "<Document><Stmt><Acct><Id><IBAN>DE1</IBAN></Id></Acct><Ntry><Amt>5</Amt><NtryDtls><TxDtls>"
        "<RltdPties><Dbtr><Nm>Ich</Nm></Dbtr><DbtrAcct><Id><IBAN>DE1</IBAN></Id></DbtrAcct></RltdPties>"
        "</TxDtls></NtryDtls></Ntry></Stmt></Document>");
    EXPECT_EQ(statement.entries.at(0).counterparty_name, "Ich");
    EXPECT_EQ(statement.entries[0].counterparty_iban, "");
}

// "PK\3\4" is the signature at the start of a ZIP file. An entry named xl/workbook.xml marks a
// spreadsheet, which gets the advice to export CSV; other archives are to be unpacked. Each format
// has to notice this before its own parser complains about the content.
TEST(Statements, AnArchiveIsToBeUnpacked)
{
    for (const auto format : {StatementFormat::camt053, StatementFormat::mt940, StatementFormat::csv})
        for (const auto& [file, advice] : {std::pair("PK\3\4 a.xml", "Bitte entpacken Sie es"),
                 {"PK\3\4 xl/workbook.xml", "als CSV-Datei"}})
            try {
                read_statement(format, file);
                ADD_FAILURE() << file;
            } catch (const StatementError& error) {
                EXPECT_THAT(error.what(), HasSubstr(advice));
            }
}

TEST(Mt940, ReadsTheSubfieldsOfGermanBanks)
{
    SAMPLE(large, "mt940-sepa-large.sta");
    EXPECT_EQ(large.entries.size(), 97u);
    EXPECT_THAT(errors(large), ElementsAre());
    // Counts the entries that have a name and a plausible IBAN together, 51 of 97. A change in how
    // the subfields are split moves this number even when no error is logged.
    EXPECT_EQ(std::ranges::count_if(large.entries,
                  [](const StatementEntry& entry) {
                      return !entry.counterparty_name.empty() && looks_like_iban(entry.counterparty_iban);
                  }),
        51);

    SAMPLE(returned, "mt940-commerzbank.sta");
    EXPECT_EQ(returned.entries[0].counterparty_name, "TESTER EL");
    EXPECT_EQ(returned.entries[0].counterparty_iban, "DE50712345600200691329");
    EXPECT_EQ(returned.entries[0].supplementary_details, "/OCMT/EUR11,85//CHGS/EUR0,50/");
    EXPECT_THAT(returned.entries[0].purpose, HasSubstr("SONSTIGE GRUENDE ENDABRECHNUNG NR. 500106875"));

    SAMPLE(olb, "mt940-olb.sta");
    EXPECT_THAT(olb.entries[0].purpose, HasSubstr("ENERGIEAUSWEIS RG.-NR. 1234567890 KD.-NR. 12377777"));
    SAMPLE(sparkasse, "mt940-sparkasse.sta");
    EXPECT_THAT(sparkasse.entries[0].purpose, HasSubstr("Chemnitz Leipziger Straße 257//Chemnitz/DE"));
    EXPECT_EQ(sparkasse.entries[1].counterparty_name, "Max Mustermann");

    SAMPLE(three, "mt940-three-statements.sta");
    EXPECT_EQ(three.entries.size(), 16u);
    // The currency belongs to each statement within the file: the first entry is in DEM, the last
    // in PLN. Taking it once per file would break one of the two.
    EXPECT_EQ(three.entries[0].currency, "DEM");
    EXPECT_EQ(three.entries.back().currency, "PLN");
    EXPECT_EQ(three.entries.back().purpose, "Odsetki od lokaty nr 101000022086");
}

TEST(Mt940, ReadsTheBookingLine)
{
    // The six digits are the value date, the optional four after them the booking day without a
    // year. The year is the one that brings both close together: 240105 with 1229 gives
    // 2023-12-29, and 231229 with 0102 gives 2024-01-02. Two-digit years up to 69 belong to 20xx,
    // 70 starts 19xx. An impossible booking day such as 0230 falls back to the value date; an
    // impossible value date leaves the day empty but keeps the entry.
    struct {
        const char *line, *day;
        // C is positive and D negative, and a leading R reverses that: RC5 gives -5 and RD gives
        // +5. An R after the mark, as in CR100 or RDR5, is a separate letter and doesn't touch the
        // sign.
        double amount;
    } const cases[] = {
        {"2401051229D12,5NTRF", "2023-12-29", -12.5},
        {"2312290102C1.234,56NTRF", "2024-01-02", 1234.56},
        {"690101C100,NTRF", "2069-01-01", 100},
        {"700101CR100,NTRF", "1970-01-01", 100},
        {"240229RC5,NTRF", "2024-02-29", -5},
        {"240229RDR5,NTRF", "2024-02-29", 5},
        {"2402290230C5,NTRF", "2024-02-29", 5},
        {"240230C5,NTRF", "", 5},
    };
    for (const auto& [line, day, amount] : cases) {
        // A lone :61: line is enough for an entry; neither a :20: nor a balance has to come first.
        const auto statement = read_mt940(std::string(":61:") + line);
        ASSERT_EQ(statement.entries.size(), 1u) << line;
        EXPECT_EQ(statement.entries[0].booking_date, day) << line;
        EXPECT_EQ(statement.entries[0].amount, amount) << line;
    }
    // The amount "xx" can't be read. The warning names the line of the :61:, and the :86: text
    // that belongs to it adds no warning of its own.
    EXPECT_THAT(
        errors(read_mt940(":61:240229Cxx\n:86:verloren")), ElementsAre("line 1: booking not parseable"));
}

// Plain :86: text has no subfields for name and IBAN, so both are drawn from the text itself. The
// second statement checks the limits: a zero amount, a word that merely resembles an IBAN, and a
// :86: after the closing balance :62F:, which must not be added to the last booking.
TEST(Mt940, PlainTextLendsItsStartAndASoundIban)
{
    const auto statement = read_mt940(
        ":20:AUSZUG\r\n:61:240229C5,NTRFREF 1//B2\r\n:86:Miete Mai\r\n von DE02 1203 0000 0000 2020 51 BIC: "
        "X\r\n"
        "-\r\n:20:ZWEI\r\n:61:240229C0,NTRF\r\n:86:Ref TO13TF20018MINT\r\n:62F:C240229EUR1,\r\n:86:Werbung");
    ASSERT_EQ(statement.entries.size(), 2u);
    const auto& entry = statement.entries[0];
    // Made up of the :20: reference, a running number, the day and the amount. The number goes on
    // to 2 in the second statement instead of starting again, and an amount of zero leaves the
    // last part empty.
    EXPECT_EQ(entry.uid, "AUSZUG|1|2024-02-29|5.0");
    // The line break inside the :86: field becomes a single blank, though the next line starts
    // with a blank of its own.
    EXPECT_EQ(entry.purpose, "Miete Mai von DE02 1203 0000 0000 2020 51 BIC: X");
    EXPECT_EQ(entry.counterparty_name, entry.purpose);
    // Found in its grouped form and stored without blanks. The search has to stop after "51" and
    // not run on into "BIC".
    EXPECT_EQ(entry.counterparty_iban, "DE02120300000000202051");
    // The rest of the :61: line is divided at "//": what stands before it is the owner's
    // reference, what follows is the bank's.
    EXPECT_EQ(entry.account_owner_reference, "NTRFREF 1");
    EXPECT_EQ(entry.bank_reference, "B2");
    EXPECT_EQ(statement.entries[1].uid, "ZWEI|2|2024-02-29|");
    EXPECT_EQ(statement.entries[1].purpose, "Ref TO13TF20018MINT");
    EXPECT_EQ(statement.entries[1].counterparty_iban, "");

    // The second argument lists the user's own accounts. The text names such an IBAN first, so the
    // reader has to pass over it and take the next one.
    const auto transfer
        = read_mt940(":61:240229C5,NTRF\n:86:An DE02120300000000202051 von DE89370400440532013000",
            {"DE02120300000000202051"});
    EXPECT_EQ(transfer.entries.at(0).counterparty_iban, "DE89370400440532013000") << "not the user's own";
}

// The separators decide how a number is read. With both present, the last one marks the decimals.
// A single dot before three digits groups thousands, so "1.500" is 1500 while "12.50" is 12.5. A
// minus may also follow the number, even before the currency. Text without digits gives nullopt,
// not zero.
TEST(BankAmounts, AreReadAsBanksWriteThem)
{
    struct {
        const char* text;
        std::optional<double> amount;
    } const cases[] = {{"1.234,56", 1234.56}, {"12.50", 12.5}, {"1.500", 1500}, {"-1.500.000", -1500000},
        {"1,234.56", 1234.56}, {"-12,5 €", -12.5}, {"+3", 3}, {"1 234,00 EUR", 1234}, {"1.092,22-", -1092.22},
        {"5,00- EUR", -5}, {"-", std::nullopt}, {"", std::nullopt}, {"zwölf", std::nullopt}};
    for (const auto& [text, amount] : cases)
        EXPECT_EQ(parse_bank_amount(text), amount) << text;
}

// The same two bookings come in four forms and must give the same result. Headings alone can't
// decide: "two columns" also has a Betrag column, which is empty, and the last form has Debit and
// Credit columns without a value. A 0,00 under Soll must not hide the 119,00 under Haben.
TEST(BankCsv, ChoosesTheFormOfTheAmountsByTheirValues)
{
    struct {
        // Shown when a case fails, to tell which form it was.
        const char* form;
        const char* text;
    } const cases[] = {
        {"signed",
            "Buchungstag;Verwendungszweck;Betrag;Umsatztyp\n31.01.2026;Miete;-500,00;Dauerauftrag\n"
            "01.02.26;Rechnung 7;119,00;Gutschrift\n"},
        {"direction",
            "Buchungstag;Verwendungszweck;Betrag;Soll/Haben\n31.01.2026;Miete;500,00;S\n"
            "2026-02-01;Rechnung 7;119,00;H\n"},
        {"two columns",
            "Konto;1\n\nBuchungstag;Verwendungszweck;Betrag;Soll;Haben\n31/01/2026;Miete;;500,00;\n"
            "01.02.2026;Rechnung 7;;0,00;119,00\n"},
        {"signed beside empty columns",
            "Date;Text;Amount;Debit;Credit\n2026/01/31;Miete;-500.00;;\n"
            "2026/02/01;Rechnung 7;119.00;;\n"},
    };
    for (const auto& [form, text] : cases)
        EXPECT_THAT(identities(read_bank_csv(text)),
            ElementsAre("2026-01-31|-500.0||Miete", "2026-02-01|119.0||Rechnung 7"))
            << form;
}

TEST(BankCsv, ReadsTheFilesOfTheLargeGroups)
{
    // Windows-1252, a name with a semicolon, a pending booking, a total and a customer who writes "Summe"
    const auto statement = read_statement(StatementFormat::csv,
        "\"Auftragskonto\";\"Buchungstag\";\"Valutadatum\";\"Buchungstext\";\"Verwendungszweck\";"
        "\"Beguenstigter/Zahlungspflichtiger\";\"Kontonummer/IBAN\";\"Betrag\";\"Waehrung\";\"Info\"\r\n"
        "\"DE1\";\"02.02.26\";\"02.02.26\";\"GUTSCHRIFT\";\"Summe RE-7\";\"M\xFCller; S\xF6hne\";"
        "\"DE02120300000000202051\";\"119,00\";\"EUR\";\"Umsatz gebucht\"\r\n"
        "\"DE1\";\"03.02.26\";\"\";\"\";\"Strom\";\"Werke\";\"\";\"-40,00\";\"EUR\";\"Umsatz vorgemerkt\"\r\n"
        "\"\";\"03.02.26\";\"\";\"\";\"Saldo\";\"\";\"\";\"79,00\";\"EUR\";\"\"\r\n"
        "\"DE1\";\"x\";\"\";\"\";\"Strom\";\"Werke\";\"\";\"-40,00\";\"EUR\";\"\"\r\n"
        "\"DE1\";\"04.02.26\";\"\";\"ENTGELT\";\"\";\"\";\"\";\"-5,90\";\"EUR\";\"\"\r\n");
    // Of five rows two remain. Row 2 is pending ("vorgemerkt"), row 3 is a balance line without an
    // account, and row 4 has no readable date. Row 1 stays although its purpose begins with
    // "Summe", and row 5 has no purpose, so its booking text ENTGELT takes that place.
    EXPECT_THAT(identities(statement),
        ElementsAre("2026-02-02|119.0|Müller; Söhne|Summe RE-7", "2026-02-04|-5.9||ENTGELT"));
    EXPECT_EQ(statement.entries[0].counterparty_iban, "DE02120300000000202051");
    // Rows are counted from the first one after the headings, and those left out count too.
    EXPECT_THAT(errors(statement), ElementsAre("row 4: booking_date not parseable"));
    // One of the three lines is the warning above; the other two are notes without a warning.
    EXPECT_EQ(statement.log.size(), 3u);
    EXPECT_EQ(statement.csv_profile.id, "default_phase1");
}

// Each case describes the same payment and the same income under other headings, so a single
// expectation serves the whole table. Many files contain tempting wrong columns: balances, fees,
// net amounts or the holder's own name. Where 119,00 gross stands beside a fee of 3,00 and 116,00
// net, the gross amount counts.
TEST(BankCsv, KnowsTheColumnsOfManyBanks)
{
    struct {
        // The heading row as the file has it, with its own separator and quotes. In one case the
        // column with the S or H that gives the sign is headed by a blank.
        const char* columns;
        const char* payment;
        // May hold a further row that must vanish, such as a closing balance, a declined card
        // payment or an authorization that is booked again as a payment.
        const char* income;
    } const cases[] = {
        {"Buchung;Wertstellungsdatum;Auftraggeber/"
         "Empfänger;Buchungstext;Verwendungszweck;Saldo;Währung;Betrag;"
         "Währung",
            "31.01.2026;31.01.2026;Werke;Lastschrift;Strom;10,00;EUR;-40,00;EUR",
            "01.02.2026;01.02.2026;Kunde;Gutschrift;RE-7;129,00;EUR;119,00;EUR"},
        {"\"Booking Date\",\"Value Date\",\"Partner Name\",\"Partner Iban\",Type,\"Payment Reference\","
         "\"Amount (EUR)\",\"Original Amount\"",
            "2026-01-31,2026-01-31,Werke,,\"Direct Debit\",Strom,-40.0,",
            "2026-02-01,2026-02-01,Kunde,DE1,\"Credit Transfer\",RE-7,119.0,"},
        {"\"Date\",\"Payee\",\"Account number\",\"Transaction type\",\"Payment reference\",\"Amount (EUR)\"",
            "2026-01-31,Werke,,\"Direct Debit\",Strom,-40.0", "2026-02-01,Kunde,DE1,Income,RE-7,119.0"},
        {"\"Datum\",\"Uhrzeit\",\"Name\",\"Typ\",\"Status\",\"Währung\",\"Brutto\",\"Gebühr\",\"Netto\","
         "\"Betreff\"",
            "31.01.2026,10:00:00,Werke,Zahlung,Abgeschlossen,EUR,\"-40,00\",\"0,00\",\"-40,00\",Strom",
            "01.02.2026,10:00:00,Kunde,Zahlung,Abgeschlossen,EUR,\"119,00\",\"-3,00\",\"116,00\",RE-7"},
        {"Buchungstag;Valuta;Auftraggeber/Zahlungsempfänger;Empfänger/Zahlungspflichtiger;Konto-Nr.;IBAN;BLZ;"
         "BIC;Vorgang/Verwendungszweck;Kundenreferenz;Währung;Umsatz;\" \"",
            "31.01.2026;31.01.2026;Ich;Werke;;;;;Strom;;EUR;40,00;S",
            "01.02.2026;01.02.2026;Ich;Kunde;;DE1;;;RE-7;;EUR;119,00;H\n"
            "01.02.2026;;;;;;;;;Endsaldo;EUR;500,00;H"},
        {"Buchungstag;Wert;Umsatzart;Begünstigter / Auftraggeber;Verwendungszweck;IBAN;BIC;Kundenreferenz;"
         "Betrag;Soll;Haben;Währung",
            "31.01.2026;31.01.2026;Lastschrift;Werke;Strom;;;;;-40,00;;EUR",
            "01.02.2026;01.02.2026;Gutschrift;Kunde;RE-7;DE1;;;;;119,00;EUR\n"
            "Kontostand;01.02.2026;;;500,00;EUR"},
        {"Buchungstag;Wertstellung;Buchungstext;Auftraggeber / Begünstigter;Verwendungszweck;Kontonummer;BLZ;"
         "Betrag (EUR);Gläubiger-ID",
            "31.01.2026;31.01.2026;Lastschrift;Werke;Strom;;;-40,00;",
            "01.02.2026;01.02.2026;Gutschrift;Kunde;RE-7;DE1;;119,00;"},
        {"Buchung;Valuta;Sender / Empfänger;IBAN / Konto-Nr.;BIC / BLZ;Buchungstext;Verwendungszweck;"
         "Betrag in EUR",
            "31.01.2026;31.01.2026;Werke;;;Lastschrift;Strom;-40,00",
            "01.02.2026;01.02.2026;Kunde;DE1;;Gutschrift;RE-7;119,00"},
        {"Buchungsdatum (UTC);Wertstellungsdatum (UTC);Status;Betrag (inkl. MwSt.);Währung;"
         "Name der Gegenpartei;IBAN der Gegenpartei;Verwendungszweck",
            "31-01-2026 10:00:00;31-01-2026 10:00:00;Abgewickelt;-40,00;EUR;Werke;;Strom",
            "01-02-2026 10:00:00;01-02-2026 10:00:00;Abgewickelt;119,00;EUR;Kunde;DE1;RE-7\n"
            ";02-02-2026 10:00:00;Abgelehnt;-5,00;EUR;Laden;;Kauf"},
        {"ID,Date,Amount,Currency,Description,Payment Reference,Running Balance,Payer Name,Payee Name,"
         "Payee Account Number,Total fees",
            "1,31-01-2026,-40.00,EUR,Sent money to Werke,Strom,10.00,Ich,Werke,DE2,0.50",
            "2,01-02-2026,119.00,EUR,Received money from Kunde,RE-7,129.00,Kunde,,,0"},
        {"Kontonummer;Buchungsdatum;Valuta;Empfaenger 1;Empfaenger 2;Verwendungszweck;Betrag;Waehrung",
            "DE1;31.01.2026;31.01.2026;Werke;;Strom;-40,00;EUR",
            "DE1;01.02.2026;01.02.2026;Kunde;;RE-7;119,00;EUR"},
        {"\"Date\",\"Time\",\"TimeZone\",\"Name\",\"Type\",\"Status\",\"Currency\",\"Gross\",\"Fee\",\"Net\","
         "\"Reference\",\"Balance Impact\"",
            "31/01/2026,10:00:00,CET,Werke,Payment,Completed,EUR,-40.00,0.00,-40.00,Strom,Debit",
            "01/02/2026,10:00:00,CET,Kunde,Authorization,Completed,EUR,119.00,0.00,119.00,RE-7,Memo\n"
            "01/02/2026,10:00:00,CET,Kunde,Payment,Completed,EUR,119.00,-3.00,116.00,RE-7,Credit"},
    };
    for (const auto& [columns, payment, income] : cases) {
        const auto statement = read_bank_csv(std::string(columns) + "\n" + payment + "\n" + income + "\n");
        EXPECT_THAT(
            identities(statement), ElementsAre("2026-01-31|-40.0|Werke|Strom", "2026-02-01|119.0|Kunde|RE-7"))
            << columns;
        // Extra rows have to disappear without a warning; a list that is right but comes with
        // complaints fails here.
        EXPECT_THAT(errors(statement), ElementsAre()) << columns;
    }
}

// These files have no column for the other party, so the name must stay empty and not be filled
// from the description. "Kunde Restsumme" contains "summe" and is still a booking. In the second
// file the completion date counts, not the start: 2026-01-30 23:59:59 becomes 2026-01-31. The fee
// of 0.20 leaves the -40.00 unchanged, and both reverted rows go.
TEST(BankCsv, ReadsFilesThatNameNobody)
{
    const std::pair<const char*, const char*> cases[] = {
        {"bank",
            ";\n\"Umsätze Girokonto\";\"Zeitraum: 30 Tage\";\n\"Neuer Kontostand\";\"129,00 EUR\";\n\n"
            "\"Buchungstag\";\"Wertstellung (Valuta)\";\"Vorgang\";\"Buchungstext\";\"Umsatz in EUR\";\n"
            "\"offen\";\"--\";\"Karte\";\"Kauf\";\"-5,00\";\n"
            "\"31.01.2026\";\"31.01.2026\";\"Lastschrift\";\"Strom\";\"-40,00\";\n"
            "\"01.02.2026\";\"01.02.2026\";\"Gutschrift\";\"Kunde Restsumme\";\"119,00\";\n\n"
            "\"Alter Kontostand\";\"50,00 EUR\";\n"},
        {"payment service",
            "Type,Product,Started Date,Completed Date,Description,Amount,Fee,Currency,State,Balance\n"
            "TRANSFER,Current,2026-01-30 23:59:59,2026-01-31 10:00:00,Strom,-40.00,0.20,EUR,COMPLETED,10\n"
            "CARD_PAYMENT,Current,2026-01-31 10:00:00,,Kauf,-5.00,0.00,EUR,RÜCKGÄNGIG,\n"
            "CARD_PAYMENT,Current,2026-01-31 10:00:00,2026-01-31 10:00:00,Kauf,-5.00,0.00,EUR,REVERTED,\n"
            "TOPUP,Current,,2026-02-01T10:00:00Z,Kunde Restsumme,119.00,0,EUR,COMPLETED,1\n"},
    };
    for (const auto& [kind, text] : cases) {
        const auto statement = read_bank_csv(text);
        EXPECT_THAT(identities(statement),
            ElementsAre("2026-01-31|-40.0||Strom", "2026-02-01|119.0||Kunde Restsumme"))
            << kind;
        EXPECT_THAT(errors(statement), ElementsAre()) << kind;
    }
}

// The counterpart to the rows dropped above: each of these looks like a total or a reversal but is
// a real booking. The last one has the status "Rückgängig", yet its column for the effect on the
// balance says "Haben", so it stays.
TEST(BankCsv, KeepsEachPaymentThatHasMovedMoney)
{
    const char* files[] = {
        "Date,Amount,Payment Reference,Payer Name,Payee Name\n01-02-2026,119.00,Restsumme RE-7,Kunde,\n",
        "Date completed (UTC),Amount,State,Reference\n2026-02-01,119.00,COMPLETED,Saldo Rechnung 7\n",
        "Buchungstag;Wert;Name;Verwendungszweck;Betrag\n"
        "31.03.2026;31.03.2026;;SALDO DER ABSCHLUSSPOSTEN;-9,90\n",
        "Datum,Brutto,Name,Status,Auswirkung auf Guthaben\n01.02.2026,\"119,00\",Kunde,Rückgängig,Haben\n",
    };
    for (const auto* text : files)
        EXPECT_EQ(read_bank_csv(text).entries.size(), 1u) << text;
}

TEST(BankCsv, NamesTheColumnThatIsMissing)
{
    // A missing column doesn't throw. The result carries a refusal that names the column sought,
    // here the amount, since "Wieviel" is not a known heading.
    EXPECT_THAT(
        read_bank_csv("Buchungstag;Zweck;Wieviel\n31.01.2026;Miete;5,00\n").refusal, HasSubstr("Betrag"));
    EXPECT_THAT(
        read_bank_csv("Wann;Zweck;Betrag\n31.01.2026;Miete;5,00\n").refusal, HasSubstr("Buchungsdatum"));
}

TEST(BankCsv, KnowsDkbByItsColumns)
{
    const std::string columns
        = "\"Buchungsdatum\";\"Wertstellung\";\"Status\";\"Zahlungspflichtige*r\";\"Zahlungsempfänger*in\";"
          "\"Verwendungszweck\";\"Umsatztyp\";\"IBAN\";\"Betrag (€)\";\"Gläubiger-ID\";\"Mandatsreferenz\";"
          "\"Kundenreferenz\"\n";
    // Lines about the account and its balance stand before the headings, so the reader has to look
    // for the heading row. The second booking contradicts itself on purpose: "Eingang" with
    // -50,00.
    const auto statement = read_bank_csv(
        "\"Girokonto\";\"DE02\"\n\"\"\n\"Kontostand vom 15.06.2023:\";\"1,00 €\"\n\"\"\n" + columns
        + "\"15.06.23\";\"15.06.23\";\"Gebucht\";\"Ich\";\"Stadtwerke\";\"Strom\";\"Ausgang\";"
          "\"DE02120300000000202051\";\"-1.500\";\"\";\"M1\";\"K1\"\n"
          "\"14.06.23\";\"15.06.23\";\"Gebucht\";\"Kunde\";\"Ich\";\"RE-1\";\"Eingang\";\"0000\";\"-50,00\";"
          "\"\";\"M2\";\"\"\n"
          "\"16.06.23\";\"16.06.23\";\"Vorgemerkt\";\"\";\"X\";\"Y\";\"Ausgang\";\"\";\"-1\";\"\";\"\";"
          "\"\"\n");
    // The Umsatztyp decides the direction. It turns -50,00 into 50.0 and picks the payer "Kunde"
    // as the other party, while "Ausgang" picks the payee. The pending third row is left out.
    EXPECT_THAT(identities(statement),
        ElementsAre("2023-06-15|-1500.0|Stadtwerke|Strom", "2023-06-14|50.0|Kunde|RE-1"));
    EXPECT_THAT(errors(statement), ElementsAre(StartsWith("row 2: warning direction conflict")));
    EXPECT_EQ(statement.log[0].text, "profile detected: dkb_umsatzliste_v1 (DKB CSV)");
    // The customer reference K1 comes before the mandate M1. The second row has no customer
    // reference, so its mandate M2 is used.
    EXPECT_EQ(statement.entries[0].bank_reference, "K1");
    EXPECT_EQ(statement.entries[1].bank_reference, "M2");
    // "0000" is no IBAN, so the field stays empty, but the text from the file is kept among the
    // DKB fields.
    EXPECT_EQ(statement.entries[1].counterparty_iban, "");
    EXPECT_EQ(statement.entries[1].dkb_fields["iban_raw"], "0000");
}

TEST(Statements, AreRecognisedByNameOrText)
{
    using enum StatementFormat;
    // A telling extension is enough, in capitals too and with no text at all. Otherwise the text
    // decides: a known element, the MT940 tags, or a separator for CSV. "abc" has none of these
    // and gives nullopt.
    struct {
        const char *name, *text;
        std::optional<StatementFormat> format;
    } const cases[] = {{"a.XML", "", camt053}, {"a.sta", "", mt940}, {"a.txt", "x<BkToCstmrStmt>", camt053},
        {"a.txt", ":20:\n:25:\n:28C:\n:61:", mt940}, {"a", "a;b", csv}, {"a", "abc", std::nullopt}};
    for (const auto& [name, text, format] : cases)
        EXPECT_EQ(detect_statement_format(name, text), format) << name << text;
}

}
}
