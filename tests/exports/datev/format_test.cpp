/*
 * Tests the steps from invoice data to a finished booking batch, and the checks and reports around
 * them. An invoice is mapped to booking rows, one for each tax rate with an amount, and the rows
 * are rendered in one of three layouts and encoded. Problems are collected as blockers or warnings
 * with codes, which the tests compare in place of their texts. The helpers supply one invoice and
 * a set of complete settings, and each test changes just the part it is about.
 */
#include "exports/datev/batch_writer.h"
#include "exports/datev/booking_rows.h"
#include "exports/datev/report.h"
#include "foundation/json_access.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::exports {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Keeps the order in which the issues were raised, so comparisons with ElementsAre also fix that
// order.
std::vector<std::string> codes(const std::vector<DatevIssue>& issues)
{
    std::vector<std::string> result;
    for (const auto& issue : issues)
        result.push_back(issue.code);
    return result;
}

// Reading the amount from text keeps it exact. The text must be a valid number, since the result
// is used without a test.
Decimal money(const char* text)
{
    return *Decimal::parse(text);
}

DatevInvoiceData printer_invoice()
{
    DatevInvoiceData invoice;
    invoice.invoice_number = "RE-2024-001";
    invoice.invoice_date = parse_date("2024-03-15");
    invoice.customer_name = "Muster GmbH";
    invoice.xrechnung_status = "XRECHNUNG_PRESENT";
    // Each entry holds rate, net, tax and gross. The two rates lead to two booking rows, over
    // 119,00 and 10,70.
    invoice.booked.amounts.rates = {{"19.0", 100, 19, 119}, {"7.0", 10, money("0.70"), money("10.70")}};
    return invoice;
}

// Starts from the default settings and fills in the two numbers of the adviser. The changes come
// last, so a test can also replace these numbers with wrong ones; a value replaces the whole entry
// of its key.
Json settings_with(std::initializer_list<std::pair<const char*, Json>> changes)
{
    auto settings = default_settings();
    auto& block = settings["datev"]["extf700"];
    block["advisor_number"] = "12345";
    block["client_number"] = "54321";
    for (const auto& [key, value] : changes)
        block[key] = value;
    return settings;
}

std::string rendered(const char* profile, const char* encoding = DATEV_ENCODING_CP1252)
{
    // Four digits make the accounts come out as 8400 and 8300.
    const DatevSettings settings(settings_with({{"account_length", 4}}));
    const auto rows
        = map_invoice_to_booking_rows(printer_invoice(), "10001", settings, find_booking_layout(profile))
              .rows;
    // The period and the creation time are fixed, so the output can be compared character by
    // character.
    return render_booking_batch({.header = {"12345", "54321", "2024", "4", "20240301", "20240331",
                                     "Orvedo Export 2024-04-02", "20240402101500000"},
        .rows = rows,
        .layout_profile = profile,
        .encoding_mode = encoding});
}

}

TEST(BookingBatch, StillWritesTheShortLayouts)
{
    // The gross amount is booked and the tax follows from the account. The invoice date of 15
    // March appears as 1503, without its year.
    EXPECT_EQ(rendered(DATEV_LAYOUT_PROFILE_V1),
        "EXTF;700;21;\"Buchungsstapel\";\"12\";\"20240402101500000\";\"12345\";\"54321\";\"2024\";\"4\";"
        "\"20240301\";\"20240331\";\"Orvedo Export 2024-04-02\"\r\n"
        "\"Umsatz (EUR)\";\"S/H\";\"Konto\";\"Gegenkonto\";\"Belegdatum\";\"Belegfeld 1\";\"Belegfeld 2\";"
        "\"Buchungstext\";\"WKZ\"\r\n"
        "119,00;\"S\";\"10001\";\"8400\";\"1503\";\"RE-2024-001\";\"Muster GmbH\";"
        "\"Rechnung RE-2024-001 - Muster GmbH (19.0%/S0)\";\"EUR\"\r\n"
        "10,70;\"S\";\"10001\";\"8300\";\"1503\";\"RE-2024-001\";\"Muster GmbH\";"
        "\"Rechnung RE-2024-001 - Muster GmbH (7.0%/S7)\";\"EUR\"\r\n");
    // The second layout differs by one column: the status stands before the booking text.
    EXPECT_THAT(rendered(DATEV_LAYOUT_PROFILE_V2_XRECHNUNG_STATUS),
        testing::EndsWith(
            "10,70;\"S\";\"10001\";\"8300\";\"1503\";\"RE-2024-001\";\"Muster GmbH\";"
            "\"XRECHNUNG_PRESENT\";\"Rechnung RE-2024-001 - Muster GmbH (7.0%/S7)\";\"EUR\"\r\n"));
}

TEST(BookingBatch, WritesAll125ColumnsByDefault)
{
    // Header, titles and two bookings make four lines; the fifth is the empty rest after the last
    // line break.
    const auto lines = split(rendered(DATEV_LAYOUT_PROFILE_V3_FULL, DATEV_ENCODING_UTF8_BOM), "\r\n");
    ASSERT_EQ(lines.size(), 5U);
    // The byte order mark stands before the first quote. In this layout numbers go without quotes,
    // and the business year 2024 is written as its first day, 20240101.
    EXPECT_EQ(lines[0],
        "\xEF\xBB\xBF\"EXTF\";700;21;\"Buchungsstapel\";13;20240402101500000;;\"RE\";\"\";\"\";12345;54321;"
        "20240101;4;20240301;20240331;\"Orvedo Export "
        "2024-04-02\";\"\";1;0;0;\"EUR\";;\"\";;;\"\";;;\"\";\"\"");
    const auto titles = split(lines[1], ";");
    ASSERT_EQ(titles.size(), 125U);
    EXPECT_EQ(titles[13], "Buchungstext");
    EXPECT_EQ(titles[47], "Zusatzinformation - Art 1");
    EXPECT_EQ(titles[113], "Festschreibung");
    EXPECT_EQ(titles[124], "Abw. Skontokonto");
    // Splitting at each semicolon works here because none of the texts in this row contains one.
    const auto fields = split(lines[2], ";");
    ASSERT_EQ(fields.size(), 125U);
    std::vector<std::string> filled;
    // Lists the filled fields with their column numbers counted from 1, so a value in a wrong or
    // additional column breaks the comparison as much as a missing one.
    for (size_t i = 0; i < fields.size(); ++i)
        if (!fields[i].empty())
            filled.push_back(std::to_string(i + 1) + "=" + fields[i]);
    EXPECT_THAT(filled,
        ElementsAre("1=119,00", "2=\"S\"", "3=\"EUR\"", "7=10001", "8=8400", "10=1503", "11=\"RE-2024-001\"",
            "14=\"Rechnung RE-2024-001 - Muster GmbH (19.0%/S0)\"", "48=\"XRechnung\"",
            "49=\"XRECHNUNG_PRESENT\"", "114=0"));
}

TEST(BookingBatch, KeepsTextsInOneField)
{
    // Quotes are doubled and the semicolon stays, protected by the outer quotes. A line break of
    // two characters becomes one space, as do the vertical tab and the Unicode line separator.
    EXPECT_EQ(datev_text("a;\"b\"\r\nc\vd\u2028e"), "\"a;\"\"b\"\" c d e\"");
    // The O and its separate dots are joined into one letter, byte D6, and the soft hyphen
    // vanishes. The letter ő has no place in the code page and becomes a question mark, while the
    // euro sign is byte 80.
    EXPECT_EQ(datev_encoded("O\u0308\u00ADl ő €", DATEV_ENCODING_CP1252), "\xD6l ? \x80");
    // An unknown encoding is refused even when there is nothing to encode.
    EXPECT_THROW(datev_encoded("", "latin-1"), std::invalid_argument);
}

TEST(BookingRows, TakeBackWhatIsNegativeAndSkipWhatIsFree)
{
    auto invoice = printer_invoice();
    // The zero entry yields no row, and the negative one is booked as a positive 119.00 on the
    // other side, H.
    invoice.booked.amounts.rates = {{"0.0", 0, 0, 0}, {"19.0", -100, -19, -119}};
    invoice.booked.deductions = {{"AZ-1", {{"19.0", 50, money("9.50"), money("59.50")}}}};
    // The settings name the rate as 19 and the invoice as 19.0, and the key must still be found.
    // Six digits turn the account 8400 into 840000.
    const DatevSettings settings(settings_with({{"account_length", 6}, {"vat_keys_by_vat", {{"19", "3"}}}}));
    const auto rows = map_invoice_to_booking_rows(
        invoice, "100001", settings, find_booking_layout(DATEV_LAYOUT_PROFILE_V3_FULL))
                          .rows;
    ASSERT_EQ(rows.size(), 2U);
    EXPECT_EQ(
        rows[0].soll_haben + " " + rows[0].umsatz.to_fixed(2) + " " + rows[0].gegenkonto, "H 119.00 840000");
    // The deduction is positive and therefore stays on S. It is booked under the number of this
    // invoice, not under AZ-1.
    EXPECT_EQ(rows[1].soll_haben + " " + rows[1].umsatz.to_fixed(2) + " " + rows[1].belegfeld_1,
        "S 59.50 RE-2024-001");
    // In the file the tax key 3 is filled up to four digits.
    EXPECT_THAT(render_booking_batch({.rows = rows}), HasSubstr(";840000;\"0003\";1503;"));
}

TEST(BookingRows, NameEveryReasonNotToBook)
{
    // Breaks several things at once to show that mapping goes on after the first problem and
    // collects the rest. The missing date is reported twice, once for the invoice and once for the
    // date field of the booking.
    auto invoice = printer_invoice();
    invoice.invoice_number.clear();
    invoice.invoice_date.reset();
    invoice.currency = "USD";
    invoice.booked.amounts.rates = {{"16.0", 100, 16, 116}};
    const auto& layout = find_booking_layout(DATEV_LAYOUT_PROFILE_V3_FULL);
    const auto mapped
        = map_invoice_to_booking_rows(invoice, "10001", DatevSettings(settings_with({})), layout);
    EXPECT_THAT(codes(mapped.blockers),
        ElementsAre("DATEV_INVOICE_NUMBER_MISSING", "DATEV_INVOICE_DATE_INVALID",
            "DATEV_CURRENCY_UNSUPPORTED", "DATEV_BELEGDATUM_FORMAT_INVALID",
            "DATEV_REVENUE_ACCOUNT_MISSING"));

    // The account for 19 percent has five digits where four are set. The one for 7 percent fits,
    // so a single blocker is expected.
    const DatevSettings long_account(settings_with(
        {{"account_length", 4}, {"revenue_accounts_by_vat", {{"19.0", "84000"}, {"7.0", "8300"}}}}));
    EXPECT_THAT(codes(map_invoice_to_booking_rows(printer_invoice(), "10001", long_account, layout).blockers),
        ElementsAre("DATEV_REVENUE_ACCOUNT_TOO_LONG"));
}

TEST(BookingRows, ShortenTheNameInLongTexts)
{
    auto invoice = printer_invoice();
    invoice.customer_name = "Heimatverein für Brauchtum und Geschichte Süderklint e. V.";
    const auto mapped = map_invoice_to_booking_rows(invoice, "10001", DatevSettings(settings_with({})),
        find_booking_layout(DATEV_LAYOUT_PROFILE_V3_FULL));
    // The name is cut at the end of a word, and the rate with its key stays complete. This text is
    // exactly 60 characters long; the next word, "und", would not have fitted.
    EXPECT_EQ(mapped.rows[0].buchungstext, "Rechnung RE-2024-001 - Heimatverein für Brauchtum (19.0%/S0)");
}

TEST(Belegfeld1, IsShortCleanAndStable)
{
    // Characters that are not permitted are replaced or dropped, and RE stands in when nothing is
    // left. A number that is too long gives way to a code derived from it, with as much of the
    // prefix as fits: 12 places allow RE- and eight characters, 9 places allow R- and seven, and 5
    // places leave five characters of the code alone.
    struct {
        const char* number;
        int length;
        const char* value;
        const char* warning;
    } cases[] = {
        {"RE-2024-001", 12, "RE-2024-001", ""},
        {"AB 12/ä", 36, "AB-12", "DATEV_BELEGFELD1_CLEANED"},
        {"/ /", 36, "RE", "DATEV_BELEGFELD1_CLEANED"},
        {"RE-2024-000123", 12, "RE-BF9009F5", "DATEV_BELEGFELD1_NORMALIZED"},
        {"RE-2024-000123", 9, "R-BF9009F", "DATEV_BELEGFELD1_NORMALIZED"},
        {"RE-2024-000123", 5, "BF900", "DATEV_BELEGFELD1_NORMALIZED"},
    };
    for (const auto& each : cases) {
        const auto result = normalize_belegfeld_1(each.number, each.length, "normalize_stable");
        EXPECT_EQ(result.value, each.value) << each.number;
        EXPECT_EQ(result.warnings.empty() ? "" : result.warnings[0].code, each.warning) << each.number;
    }
    // In this mode a number that is too long blocks the export and is not replaced by a code.
    EXPECT_THAT(codes(normalize_belegfeld_1("RE-2024-000123", 12, "error_on_overflow").blockers),
        ElementsAre("DATEV_BELEGFELD1_OVERFLOW"));
}

TEST(BookingText, FallsBackWhenTheTemplateIsWrong)
{
    const BookingText values{"RE-1", "Muster", "19.0", "S0"};
    // Doubled braces stand for a literal brace, so the second template gives "{A RE-1}". An
    // unknown placeholder or a brace left open makes the whole template invalid, and the standard
    // text is used instead.
    const std::pair<const char*, const char*> cases[] = {{"", "Rechnung RE-1 - Muster"},
        {"{{A {invoice_number}}}", "{A RE-1}"}, {"{foo}", "Rechnung RE-1 - Muster"},
        {"{vat_rate} {", "Rechnung RE-1 - Muster"}, {"{vat_rate}/{vat_key}", "19.0/S0"}};
    for (const auto& [text, result] : cases)
        EXPECT_EQ(render_booking_text(text, values), result) << text;
}

TEST(DatevPreflight, FindsWhatTheAdviserWouldNotTake)
{
    // Each case changes one setting. The type counts as well as the value: 8.5 is no whole number
    // and is treated as a missing length, and the text "true" does not switch on the dunning
    // export.
    struct {
        const char* key;
        Json value;
        const char* blocker;
        const char* warning;
    } cases[] = {
        {"currency", "EUR", "", ""},
        {"advisor_number", "12345A", "DATEV_ADVISOR_NUMBER_INVALID", ""},
        {"advisor_number", 1000, "DATEV_ADVISOR_NUMBER_INVALID", ""},
        {"client_number", "100000", "DATEV_CLIENT_NUMBER_INVALID", ""},
        {"account_length", 9, "DATEV_ACCOUNT_LENGTH_INVALID", ""},
        {"account_length", 8.5, "DATEV_ACCOUNT_LENGTH_MISSING", ""},
        {"encoding_mode", "utf-8", "DATEV_ENCODING_MODE_INVALID", ""},
        {"vat_keys_by_vat", "S0", "DATEV_VAT_KEYS_MISSING", ""},
        {"debtor_start_number", -5, "", "DATEV_DEBTOR_START_NUMBER_INVALID"},
        {"debtor_start_number", 10000, "", "DATEV_DEBTOR_START_NUMBER_RANGE_UNUSUAL"},
        {"export_dunning", true, "", "DATEV_DUNNING_FEE_ACCOUNT_MISSING"},
        {"export_dunning", "true", "", ""},
    };
    for (const auto& each : cases) {
        const auto result = preflight_datev_extf700_settings(settings_with({{each.key, each.value}}));
        EXPECT_EQ(result.blockers.empty() ? "" : result.blockers[0].code, each.blocker)
            << each.key << each.value;
        EXPECT_EQ(result.warnings.empty() ? "" : result.warnings[0].code, each.warning)
            << each.key << each.value;
    }
    // The start number 10000 drew a warning in the table above but fits here, because customer
    // accounts have one digit more than ledger accounts of four digits.
    const auto four_digits = settings_with({{"account_length", 4}, {"debtor_start_number", 10000}});
    EXPECT_THAT(preflight_datev_extf700_settings(four_digits).warnings, IsEmpty());
    // A start number of null still yields a warning, but one addressed to the report.
    const auto older_file = settings_with({{"debtor_start_number", nullptr}});
    EXPECT_EQ(preflight_datev_extf700_settings(older_file).warnings.at(0).audience, Audience::report);
    // Settings that are absent altogether must produce the full list of blockers rather than an
    // exception.
    EXPECT_THAT(codes(preflight_datev_extf700_settings(Json()).blockers),
        ElementsAre("DATEV_ADVISOR_NUMBER_MISSING", "DATEV_CLIENT_NUMBER_MISSING",
            "DATEV_ACCOUNT_LENGTH_MISSING", "DATEV_ENCODING_MODE_INVALID", "DATEV_REVENUE_ACCOUNTS_MISSING"));
}

TEST(DatevReport, TellsWhatHappenedWithoutNames)
{
    ExportResult result;
    // The message contains the invoice number on purpose: the report may count the blocker but
    // must not repeat its text.
    result.blockers = {{"DATEV_TOTAL_MISMATCH", "RE-7: passt nicht", "snapshot.amounts.total_gross"}};
    result.warnings = {{"", "nur Text", ""}};
    result.date_from = result.date_to = *parse_date("2026-04-30");
    // The keys are given in the opposite order to those in the comparison below, since the
    // fingerprint must depend on the content and not on the order.
    result.settings_block = {{"b", 1}, {"a", 2}};
    result.layout_profile = DATEV_LAYOUT_PROFILE_V3_FULL;

    const auto report = build_export_report_payload(result);
    EXPECT_THAT(report.dump(), testing::Not(HasSubstr("RE-7")));
    EXPECT_EQ(report["blockers"].size(), 1U);
    EXPECT_EQ(get_path(report, "readiness.layout_n"), 125);
    EXPECT_EQ(text_at(report, "settings_hash"), settings_fingerprint({{"a", 2}, {"b", 1}}));
    const auto log = export_log_text(result);
    // One blocker is enough for the status BLOCKED, and a dash takes the place of a CSV path, as
    // none was set in this result.
    EXPECT_THAT(log, HasSubstr("\nStatus: BLOCKED\n"));
    EXPECT_THAT(log, HasSubstr("\nZeitraum: 2026-04-30 bis 2026-04-30\n"));
    EXPECT_THAT(log, HasSubstr("\nCSV: -\n"));
}

}
