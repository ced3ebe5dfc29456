/*
 * Checks invoices against the rules for e-invoices, and single input fields against their formats.
 * The invoice tests start from one valid invoice, change it in one respect and compare the
 * findings, so the result can be traced to that change. Errors, allowed variants and warnings have
 * a table each. The field checks need no invoice: they take text and answer with a message, which
 * is empty when the text is accepted.
 */
#include "einvoice/checks/checks.h"

#include "einvoice/checks/field_checks.h"
#include "einvoice/model/einvoice.h"
#include "foundation/text.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

// 100 euros and 19 % VAT, paid by transfer.
EInvoice valid_invoice()
{
    // Must give no finding at all, not even a warning, since the tests below count findings from
    // here. Whoever adds a rule to check_invoice may have to add its field here.
    EInvoice invoice;
    invoice.number = "RE-1";
    invoice.issue_date = "2026-03-02";
    // 14 days after the issue date, clear of the warnings for 0 days and for more than 90.
    invoice.due_date = "2026-03-16";
    // Enough for a business; an authority needs a Leitweg-ID in this field.
    invoice.buyer_reference = "K-7";
    invoice.period_start = "2026-02-01";
    invoice.period_end = "2026-02-28";
    // Gives both parties a full address, so a case can clear a single field and be sure that
    // nothing else is missing.
    const auto fill = [](Party& party, const char* name) {
        party.name = name;
        party.line1 = "Hafenstraße 12";
        party.city = "Hamburg";
        party.postcode = "20457";
        party.country_code = "DE";
        party.endpoint = party.email = "post@example.com";
        party.endpoint_scheme = "EM";
    };
    fill(invoice.seller, "Druckerei Lang GmbH");
    invoice.seller.vat_id = "DE123456789";
    invoice.seller.contact_name = "Eva Lang";
    invoice.seller.phone = "040 123456";
    fill(invoice.buyer, "Meier & Söhne");
    invoice.payment.means_code = "58";
    invoice.payment.account = "DE02120300000000202051";
    invoice.lines = {{.id = "1",
        .quantity = 1,
        .unit_code = "C62",
        .net_amount = 100,
        .net_price = 100,
        .vat_category = "S",
        .vat_rate = 19,
        .name = "Visitenkarten"}};
    invoice.vat_rows = {{.taxable_amount = 100, .tax_amount = 19, .category = "S", .rate = 19}};
    // The sums have to agree: 1 × 100 in the line, 19 % of it as VAT, 100 + 19 = 119 as gross and,
    // with nothing paid, 119 due.
    invoice.totals = {.lines = 100, .net = 100, .vat = 19, .gross = 119, .due = 119};
    return invoice;
}

using Change = std::function<void(EInvoice&)>;

// Changes line, VAT row and totals together. If one of them kept its 19 %, the sums would
// contradict each other and add errors to the one a case is about.
void make_tax_free(EInvoice& invoice, const char* category)
{
    invoice.lines[0].vat_category = category;
    // Only the first letter is compared, which is enough for the categories used here. "O" gets an
    // empty rate, the others a rate of 0.
    invoice.lines[0].vat_rate = *category == 'O' ? Number() : 0;
    invoice.vat_rows = {{.taxable_amount = 100,
        .tax_amount = 0,
        .category = category,
        .rate = 0,
        .exemption_reason = "Steuerfrei"}};
    invoice.totals = {.lines = 100, .net = 100, .vat = 0, .gross = 100, .due = 100};
}

// An empty text means no findings. Comparing texts shows the unexpected findings themselves when a
// test fails.
std::string listed(const Findings& findings)
{
    std::string text;
    for (const auto& finding : findings)
        text += to_text(finding) + "\n";
    return text;
}

TEST(InvoiceCheck, NamesWhatTheOfficialRulesWouldRefuse)
{
    // The term is the business term that the error must carry. The field is the beginning of the
    // name shown to the user; where it is empty every name fits.
    const struct {
        Change change;
        const char* term;
        const char* field;
    } cases[] = {
        {[](auto& i) { i.buyer_reference.clear(); }, "BT-10", "Käuferreferenz"},
        {[](auto& i) { i.seller.phone = " "; }, "BT-42", ""},
        {[](auto& i) { i.seller.email.clear(); }, "BT-43", ""},
        {[](auto& i) { i.seller.endpoint.clear(); }, "BT-34", ""},
        {[](auto& i) { i.buyer.endpoint.clear(); }, "BT-49", ""},
        {[](auto& i) { i.seller.vat_id.clear(); }, "BT-31", ""},
        {[](auto& i) {
             // A representative with name and country but without a VAT ID.
             i.tax_representative.name = "Kanzlei Ost";
             i.tax_representative.country_code = "DE";
         },
            "BT-63", ""},
        {[](auto& i) { i.payment.account.clear(); }, "BT-84", ""},
        {[](auto& i) { i.payment = {.means_code = "59", .creditor_id = "DE98", .debited_account = "DE02"}; },
            "BT-89", ""},
        {[](auto& i) { i.payment = {.means_code = "59", .mandate = "M", .debited_account = "DE02"}; },
            "BT-90", ""},
        {[](auto& i) { i.payment = {.means_code = "59", .mandate = "M", .creditor_id = "DE98"}; }, "BT-91",
            ""},
        {[](auto& i) { i.lines[0].vat_rate = 0; }, "BT-152", "Position 1 > "},
        {[](auto& i) { i.lines[0].quantity = 0; }, "BT-129", "Position 1 > "},
        {[](auto& i) { i.issue_date = "20260111"; }, "BT-2", ""},
        {[](auto& i) { i.lines[0].net_price = -100; }, "BT-146", "Position 1 > "},
        {[](auto& i) { make_tax_free(i, "AE"); }, "BT-48", ""},
        {[](auto& i) {
             make_tax_free(i, "G");
             i.seller.vat_id.clear();
             // With category G a tax number does not replace the VAT ID. With category E it does,
             // as the test of allowed invoices shows.
             i.seller.identifier = i.seller.tax_registration = "22/123/45678";
         },
            "BT-31", ""},
        {[](auto& i) {
             i.seller.vat_id.clear();
             // The first braces fill the Address base, the next values the name and the VAT ID.
             // With a representative's VAT ID present, the error names the seller's BT-32 instead
             // of BT-31.
             i.tax_representative = {{.country_code = "AT"}, "Kanzlei Ost", "ATU12345678"};
         },
            "BT-32", ""},
        {[](auto& i) { i.payment.means_code = "Naturalien"; }, "BT-81", ""},
        {[](auto& i) {
             // The cast assigns the address part alone and leaves the other members of the
             // delivery, such as its date, as they are.
             static_cast<Address&>(i.delivery)
                 = {.city = "München", .postcode = "80331", .country_code = "BAYERN"};
         },
            "BT-80", ""},
        {[](auto& i) {
             make_tax_free(i, "E");
             // The reason in words is still there, so the error is about the unknown code alone.
             i.vat_rows[0].exemption_code = "VATEX-EU-999";
         },
            "BT-121", ""},
        {[](auto& i) {
             make_tax_free(i, "K");
             i.buyer.vat_id = "FR12345678901";
             static_cast<Address&>(i.delivery) = {.city = "Lyon", .postcode = "69001", .country_code = "FR"};
             // Either a delivery date or an invoicing period would do for category K. The valid
             // invoice has a period and no delivery date, so the period must go for BT-72 to be
             // missed.
             i.period_start = i.period_end = "";
         },
            "BT-72", ""},
        {[](auto& i) {
             make_tax_free(i, "E");
             // No code was set either, so the exemption is left without any explanation.
             i.vat_rows[0].exemption_reason.clear();
         },
            "BT-120", ""},
        {[](auto& i) {
             make_tax_free(i, "O");
             // Without the VAT ID the seller has no tax registration and no identifier left.
             i.seller.vat_id.clear();
         },
            "BT-32", ""},
        {[](auto& i) { i.lines[0].period_start = "2026-01-31"; }, "BT-134", "Position 1 > "},
        {[](auto& i) { i.documents = {{.reference = "A", .mime_code = "text/html", .content = "x"}}; },
            "BT-125", ""},
        {[](auto& i) { i.payment_terms = "30 Tage\n#2 % bei Zahlung in 8 Tagen#"; }, "BT-20", ""},
        {[](auto& i) { i.totals.due = 118; }, "BT-115", ""},
        {[](auto& i) {
             i.type_code = "384";
             // The former invoice is named, but its date, the second value, is empty.
             i.preceding_invoices = {{"RE-2026-0001", ""}};
         },
            "BT-26", ""},
        {[](auto& i) {
             // Rows and totals go with the lines. Otherwise sums of 100 without a line would be
             // reported too, and the case allows one error.
             i.lines.clear(), i.vat_rows.clear(), i.totals = {.lines = 0, .net = 0, .gross = 0, .due = 0};
         },
            "BG-25", ""},
    };
    // If this fails, the results of the loop below say little.
    EXPECT_EQ(listed(check_invoice(valid_invoice())), "");
    for (const auto& [change, term, field] : cases) {
        auto invoice = valid_invoice();
        change(invoice);
        const auto findings = check_invoice(invoice);
        const auto found = std::ranges::find(findings, term, &Finding::term);
        // ASSERT, because found is dereferenced below. It ends the whole test, so the remaining
        // cases are not tried.
        ASSERT_NE(found, findings.end()) << term << " in\n" << listed(findings);
        // Counts errors and not findings: a change may cause warnings besides, but no second
        // error.
        EXPECT_EQ(count(findings, Severity::error), 1u) << listed(findings);
        EXPECT_EQ(found->severity, Severity::error) << term;
        // The user should read a name such as "Käuferreferenz" and not the bare term.
        EXPECT_FALSE(found->field.empty() || found->field.starts_with("BT-")) << term;
        EXPECT_TRUE(found->field.starts_with(field)) << found->field;
    }
}

TEST(InvoiceCheck, DoesNotObjectToWhatIsAllowed)
{
    // The result is compared with an empty text, so a warning fails a case just as an error does.
    const Change cases[] = {
        [](auto& i) { i.buyer_reference = "04011000-12345-34"; },
        [](auto& i) {
            make_tax_free(i, "E");
            i.seller.vat_id.clear();
            // The tax number takes the place of the VAT ID for category E.
            i.seller.identifier = i.seller.tax_registration = "22/123/45678";
        },
        [](auto& i) {
            i.seller.country_code = "AT";
            i.seller.vat_id = "ATU12345678";
        },
        [](auto& i) { i.lines[0].unit_code = "KMT"; },
        [](auto& i) { i.payment_terms = "30 Tage netto\n#SKONTO#TAGE=14#PROZENT=2.00#"; },
        [](auto& i) { i.payment = {.means_code = "10"}; },
    };
    for (const auto& change : cases) {
        auto invoice = valid_invoice();
        change(invoice);
        EXPECT_EQ(listed(check_invoice(invoice, Recipient::business)), "");
    }
    auto invoice = valid_invoice();
    EXPECT_TRUE(has_errors(check_invoice(invoice, Recipient::authority))) << "K-7 is no Leitweg-ID";
    // Nothing but the reference changes, so it alone decides between refusal and acceptance by an
    // authority. Warnings would be tolerated here.
    invoice.buyer_reference = "04011000-12345-34";
    EXPECT_FALSE(has_errors(check_invoice(invoice, Recipient::authority)));
}

TEST(InvoiceCheck, WarnsOfWhatLooksLikeAMistake)
{
    // Days are counted from the issue date, 2 March: to 1 June they are 29 + 30 + 31 + 1 = 91, one
    // more than the 90 allowed, and to 2 April they are 31.
    const struct {
        Change change;
        const char* message;
    } cases[] = {
        {[](auto& i) { i.due_date = i.issue_date; }, "Warnung: Sofort fällig (0 Tage Zahlungsfrist)"},
        {[](auto& i) { i.lines[0].unit_code = "STD"; }, "Ungültiger Einheitencode: STD"},
        {[](auto& i) { i.due_date = "2026-06-01"; }, "Warnung: Sehr lange Zahlungsfrist (91 Tage > 90)"},
        {[](auto& i) { i.delivery.date = "2026-04-02"; },
            "Warnung: Lieferdatum (2026-04-02) liegt 31 Tage nach Rechnungsdatum. Ist das korrekt?"},
        {[](auto& i) {
             i.allowances
                 = {{.amount = 60, .percentage = 60, .reason = "R", .vat_category = "S", .vat_rate = 19}};
             // Takes the allowance into the totals, 100 - 60 = 40 and 40 + 19 = 59, so that the
             // warning about the discount is the single finding.
             i.totals = {.lines = 100, .allowances = 60, .net = 40, .vat = 19, .gross = 59, .due = 59};
         },
            "Warnung: Sehr hoher Rabatt (60%). Bitte prüfen!"},
    };
    for (const auto& [change, message] : cases) {
        auto invoice = valid_invoice();
        change(invoice);
        const auto findings = check_invoice(invoice);
        // ASSERT, as findings[0] does not exist in an empty list.
        ASSERT_EQ(findings.size(), 1u) << message << "\n" << listed(findings);
        EXPECT_EQ(findings[0].message, message);
        EXPECT_EQ(findings[0].severity, Severity::warning);
    }
}

TEST(FieldChecks, AnswerTheMessageForTheUser)
{
    // The order of the checks shows in the messages. An IBAN of 14 characters fails the general
    // range of 15 to 34, while one of 20 passes it and fails the German length of 22. "1E-7" is
    // below the minimum too, but its 7 decimals are reported first. Decimals are counted as
    // written, with the exponent: "1.00000" has 5, "1E+5" none, and "1.01e2" is 101 and therefore
    // above 100. Spaces and invisible characters within an IBAN or a Leitweg-ID are ignored.
    const struct {
        std::string message;
        const char* expected;
    } cases[] = {
        {validate_date("2026-01-11"), ""},
        {validate_date("20260111"), ""},
        {validate_date("2026-W02-7"), ""},
        {validate_date("2026W02"), ""},
        {validate_date("2026-W54"), "Ungültiges Datumsformat: 2026-W54 (erwartet: YYYY-MM-DD)"},
        {validate_date("11.01.2026"), "Ungültiges Datumsformat: 11.01.2026 (erwartet: YYYY-MM-DD)"},
        {validate_date("2026-02-30"), "Ungültiges Datumsformat: 2026-02-30 (erwartet: YYYY-MM-DD)"},
        {validate_date("2100-01-01"), "Jahr liegt zu weit in der Zukunft"},
        {validate_iban("DE02 1203\u00a00000\u200b 0000 2020 51"), ""},
        {validate_iban("DE021203000000002020"), "Deutsche IBAN muss 22 Zeichen haben (aktuell: 20)"},
        {validate_iban("DE021203000000"), "IBAN-Länge ungültig: 14 Zeichen (erwartet: 15-34)"},
        {validate_vat_id("DE 123 456 789"), ""},
        {validate_vat_id("DE12345678"), "Ungültige deutsche USt-ID: DE12345678 (erwartet: DE + 9 Ziffern)"},
        {validate_vat_id("ATU12345678", "AT"), ""},
        {validate_leitweg_id("991-\u00ad12345-67"), ""},
        {validate_leitweg_id("ABC"), "Ungültige Leitweg-ID: ABC (erwartet: 999-12345-67)"},
        {validate_quantity("0"), "Wert zu klein: 0 (min: 1e-06)"},
        {validate_quantity("1E-7"), "Zu viele Nachkommastellen: 7 (max: 6)"},
        {validate_quantity("nan"), "Ungültige Zahl: nan"},
        {validate_amount("1E+5"), ""},
        {validate_amount("1.00000"), "Zu viele Nachkommastellen: 5 (max: 4)"},
        {validate_percent("1.01e2"), "Wert zu groß: 1.01e2 (max: 100.0)"},
        {validate_quantity("1.1234567"), "Zu viele Nachkommastellen: 7 (max: 6)"},
        {validate_quantity("1,5"), "Ungültige Zahl: 1,5"},
        {validate_percent("100.0001"), "Wert zu groß: 100.0001 (max: 100.0)"},
        {validate_endpoint_scheme_id("EM"), ""},
        {validate_date_range("2026-02-01", ""), ""},
        {validate_due_date_after_issue("2026-02-02", "2026-02-01"),
            "Fälligkeitsdatum (2026-02-01) darf nicht vor Rechnungsdatum (2026-02-02) liegen"},
    };
    // The messages were already computed when the table was built, so this only compares them.
    for (const auto& [message, expected] : cases)
        EXPECT_EQ(message, expected);
}

}
}
