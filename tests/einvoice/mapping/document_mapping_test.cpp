/*
 * Builds a form, turns it into a stored document with snapshot_of() and checks what map_document()
 * makes of it. The tests start from the same sample invoice, 142.80 in all and due on 16.03.2026,
 * and change only what they are about, so the expected values follow from those two figures. Where
 * a form would not produce the data in question, set_path() or plain JSON access edits the
 * snapshot before it is mapped. What is compared are payment terms, notes, exemption reasons,
 * names, identifiers, allowances and totals.
 */
#include "einvoice/mapping/document_mapping.h"

#include "einvoice/checks/checks.h"
#include "foundation/json_access.h"
#include "foundation/settings/doc_texts.h"
#include "sales/worth/preceding.h"
#include "support/invoice_kinds.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>

namespace orvedo::einvoice {

TEST(DocumentMapping, SaysAboutPaymentWhatTheLetterSays)
{
    using Form = sales::EditorForm;
    // Used twice: in the table, where the buyer owes nothing after the cancellation, and after the
    // loop, where the same form makes the buyer pay again.
    const auto cancel = [](Form& form) {
        form.invoice_variant = "CANCELLATION_INVOICE";
        form.payment_terms_text = "Zahlbar in 14 Tagen #SKONTO#TAGE=7#PROZENT=2.00#";
    };
    // The prepaid cases turn on what is left of 142.80: with 500 paid the buyer gets money back,
    // with 142.80 nothing is open, and with 142.79 the last cent still counts as paid.
    const struct {
        std::function<void(Form&)> change;
        const char* terms;
        // Stays empty where the buyer has nothing to pay by a date: for credit notes, overpaid or
        // settled invoices and the cancellation. It is also empty when the form has no due date.
        const char* due_date;
        // Empty once the form names another method than the bank transfer: the stored text would
        // then contradict the payment method.
        const char* means_text;
    } cases[] = {
        {[](Form&) {}, "Zahlbar bis 16.03.2026", "2026-03-16", "SEPA-Überweisung"},
        {[](Form& form) { form.payment_terms_text = "14 Tage netto"; }, "14 Tage netto", "2026-03-16",
            "SEPA-Überweisung"},
        {[](Form& form) {
             // The Skonto code gets a line of its own, even when the sentence follows it directly.
             // The next case shows that a # in ordinary text, as in #4711, starts no such code.
             form.payment_terms_text
                 = "#SKONTO#TAGE=7#PROZENT=2.00# Zahlbar innerhalb von 14 Tagen ohne Abzug.";
         },
            "#SKONTO#TAGE=7#PROZENT=2.00#\nZahlbar innerhalb von 14 Tagen ohne Abzug.", "2026-03-16",
            "SEPA-Überweisung"},
        {[](Form& form) { form.payment_terms_text = "#SKONTO#TAGE=7#PROZENT=2.00# Bitte #4711 angeben"; },
            "#SKONTO#TAGE=7#PROZENT=2.00#\nBitte #4711 angeben", "2026-03-16", "SEPA-Überweisung"},
        {[](Form& form) { form.payment_method = "59 - SEPA-Lastschrift"; }, "Einzug am 16.03.2026",
            "2026-03-16", ""},
        {[](Form& form) {
             form.payment_method = "59 - SEPA-Lastschrift";
             // With a direct debit the sentence about paying within 14 days gives way to the
             // collection date, while the rest of the text is kept.
             form.payment_terms_text = "Zahlbar innerhalb von 14 Tagen ohne Abzug. 3 % Skonto bei Bankeinzug";
         },
            "Einzug am 16.03.2026\n3 % Skonto bei Bankeinzug", "2026-03-16", ""},
        {[](Form& form) { form.payment_method = "10 - Barzahlung"; }, "Zahlbar bis 16.03.2026", "2026-03-16",
            ""},
        {[](Form& form) {
             // A number of days alone is put into words. No due date is calculated from it.
             form.due_date.clear();
             form.terms_payment_days = "14";
         },
            "Zahlungsziel: 14 Tage ab Rechnungsdatum", "", "SEPA-Überweisung"},
        {[](Form& form) { form.due_date.clear(); }, "", "", "SEPA-Überweisung"}, // to be named as missing
        {[](Form& form) { form.invoice_variant = "CREDIT_NOTE"; }, "Den Betrag schreiben wir Ihnen gut.", "",
            "SEPA-Überweisung"},
        {[](Form& form) {
             form.invoice_variant = "CREDIT_NOTE";
             // {due} is replaced by the form's date, although the due date field of a credit note
             // stays empty.
             form.text_payment = "Wir verrechnen den Betrag bis {due}.";
         },
            "Wir verrechnen den Betrag bis 16.03.2026.", "", "SEPA-Überweisung"},
        {[](Form& form) { test::prepay(form, "500", "AR-1"); }, "Den Betrag schreiben wir Ihnen gut.", "",
            "SEPA-Überweisung"},
        {[](Form& form) { test::prepay(form, "142.80", "AR-1"); }, "Der Betrag ist vollständig bezahlt.", "",
            "SEPA-Überweisung"},
        {[](Form& form) { test::prepay(form, "142.79", "AR-1"); }, "Der Betrag ist vollständig bezahlt.", "",
            "SEPA-Überweisung"},
        {cancel,
            "Diese Positionen müssen Sie nicht bezahlen. Haben Sie sie schon bezahlt, überweisen wir Ihnen "
            "den "
            "Betrag zurück.",
            "", "SEPA-Überweisung"},
    };
    for (const auto& [change, terms, due_date, means_text] : cases) {
        auto form = test::simple_invoice();
        // Set before change() runs, so that a case can choose another method and leave this text
        // behind.
        form.payment_means_text = form.terms_payment_method
            = "SEPA-Überweisung"; // as issued invoices hold it
        change(form);
        const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
        EXPECT_EQ(invoice.payment_terms, terms);
        EXPECT_EQ(invoice.due_date, due_date) << terms;
        EXPECT_EQ(invoice.payment.means_text, means_text) << terms;
    }

    auto form = test::simple_invoice();
    cancel(form);
    auto cancelled_credit = test::snapshot_of(form, test::two_parties());
    // Cancelling a credit note revives the claim, so the terms and the due date that the cancelled
    // invoice in the table loses must be there again.
    set_path(cancelled_credit, sales::PrecedingEffect::PATH, sales::PrecedingEffect::RESTORES);
    // The code line ends with a line break even when no text follows it.
    EXPECT_EQ(
        map_document(cancelled_credit).payment_terms, "Zahlbar in 14 Tagen\n#SKONTO#TAGE=7#PROZENT=2.00#\n");
    EXPECT_EQ(map_document(cancelled_credit).due_date, "2026-03-16");
}

// Down payments are gross amounts: at 19 %, 119 splits into 100.00 net and 19.00 VAT, and 11,90,
// typed with a comma, into 10.00 and 1.90.
TEST(DocumentMapping, NamesTheTaxInEachDownPayment)
{
    auto form = test::simple_invoice();
    form.einvoice_note = "Vielen Dank.";
    test::prepay(form, "119", "AR-1");
    test::prepay(form, "11,90", "AR-2");
    const auto* note = "Vielen Dank.\n"
                       "Abschlag AR-1 vom 15.01.2026: netto 100,00, USt 19,00\n"
                       "Abschlag AR-2 vom 15.01.2026: netto 10,00, USt 1,90";
    EXPECT_EQ(map_document(test::snapshot_of(form, test::two_parties())).note, note);
    // The note already contains both lines, and mapping must not append them a second time.
    form.einvoice_note = note; // of an imported invoice
    EXPECT_EQ(map_document(test::snapshot_of(form, test::two_parties())).note, note);

    // With an empty note, whatever is found in it below was added by the mapping.
    form.einvoice_note.clear();
    auto small_business = test::two_parties();
    small_business.company.small_business = true;
    EXPECT_EQ(map_document(test::snapshot_of(form, small_business)).note, "") << "it would owe the VAT";
    auto at_the_counter = test::simple_invoice();
    test::prepay(at_the_counter, "142.80", "bar");
    // A payment dated like the document is part of the sale itself, so it is neither listed as a
    // down payment nor referred to as a preceding invoice.
    at_the_counter.prepay_rows[0].date = at_the_counter.doc_date;
    const auto sale = map_document(test::snapshot_of(at_the_counter, test::two_parties()));
    EXPECT_EQ(sale.note, "");
    EXPECT_TRUE(sale.preceding_invoices.empty());
    // This form still holds AR-1 and AR-2, and the parties are the ordinary ones again, so the
    // rate alone makes the lines disappear.
    for (auto& row : form.prepay_rows)
        row.tax_rate = "0";
    EXPECT_EQ(map_document(test::snapshot_of(form, test::two_parties())).note, "") << "no VAT, no duty";
}

TEST(DocumentMapping, NamesTheDatesAndTheLawThatTheLetterNames)
{
    auto form = test::simple_invoice();
    auto parties = test::two_parties();
    // A buyer in Austria with a VAT ID makes this a sale within the EU, which decides the wording
    // of the reverse charge hint.
    test::sell_to(parties, "AT", "ATU12345678", "Wien", "1010");
    form.service_date = "2026-02-02";
    form.del_date = "2026-02-04";
    form.positions = {test::position("Gestaltung", 8, 90, 0, "AE")};
    // The German default is stored although the invoice is English. It must be recognised as a
    // default and replaced, not passed on as the user's own words.
    form.text_reversecharge = DocTexts("de").t("HINT_REVERSE_CHARGE_DEFAULT");
    form.language = "en";
    const auto invoice = map_document(test::snapshot_of(form, parties));
    // The date is held together by non-breaking spaces; ordinary ones would fail the comparison.
    EXPECT_EQ(invoice.payment_terms, "Due by 16\u00a0March\u00a02026");
    EXPECT_EQ(invoice.period_start, "2026-02-02");
    EXPECT_EQ(invoice.delivery.date, "2026-02-04");
    EXPECT_EQ(invoice.vat_rows.at(0).exemption_reason, DocTexts("en").t("HINT_REVERSE_CHARGE_EU"));
}

TEST(DocumentMapping, ASmallBusinessNamesItsExemptionBesideOthers)
{
    auto parties = test::two_parties();
    parties.company.small_business = true;
    auto form = test::simple_invoice();
    // Two positions share category E, so four positions give three VAT rows.
    form.positions = {test::position("Unterricht", 1, 90, 0, "E"), test::position("Noten", 1, 10, 0, "E"),
        test::position("Ausfuhr", 1, 10, 0, "G"), test::position("Bauleistung", 1, 10, 0, "AE")};
    form.positions[0].exempt_reason = "Steuerfrei nach § 4 Nr. 21 UStG";
    const DocTexts letter("de");
    const auto own = letter.t("HINT_SMALL_BUSINESS");
    // For E, the reason of the position comes first and the small business hint follows after a
    // semicolon. For G the hint comes first. For AE it is left out.
    const std::map<std::string, std::string> reasons = {{"E", "Steuerfrei nach § 4 Nr. 21 UStG; " + own},
        {"G", own + " " + letter.t("HINT_EXPORT_DEFAULT")}, {"AE", letter.t("HINT_REVERSE_CHARGE_DEFAULT")}};
    const auto invoice = map_document(test::snapshot_of(form, parties));
    ASSERT_EQ(invoice.vat_rows.size(), reasons.size());
    // at() throws for a category that the table above does not have.
    for (const auto& row : invoice.vat_rows)
        EXPECT_EQ(row.exemption_reason, reasons.at(row.category));
}

// German default wording is translated, the stored German means text is dropped, and missing
// reasons are filled in with English words.
TEST(DocumentMapping, SaysNothingGermanInAnEnglishInvoice)
{
    auto form = test::simple_invoice();
    form.language = "en";
    form.payment_means_text = "SEPA-Überweisung";
    form.payment_terms_text = "Zahlbar innerhalb von 14 Tagen ohne Abzug."; // as the program writes it
    // None of the three items has a reason text; a reason code alone, as here, does not count as
    // one.
    form.positions[0].line_allowances = {{{"amount", 2}, {"reason_code", "95"}}};
    form.positions[0].line_charges = {{{"amount", 3}}};
    form.allowances = {{{"amount", 4}, {"tax_rate", 19}, {"tax_category_code", "S"}}};
    const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
    EXPECT_EQ(invoice.payment_terms, "Payable within 14 days without deduction.");
    EXPECT_EQ(invoice.payment.means_text, "");
    EXPECT_EQ(invoice.lines[0].allowances[0].reason, "Discount");
    EXPECT_EQ(invoice.lines[0].charges[0].reason, "Surcharge");
    EXPECT_EQ(invoice.allowances[0].reason, "Discount");
}

TEST(DocumentMapping, NamesThePayeeAsTheLetterDoes)
{
    auto parties = test::two_parties();
    parties.company.name = "Maler Lang";
    parties.company.legal_form = "GmbH";
    // The register number must not get into either name.
    parties.company.hr_no = "HRB 7";
    const auto invoice = map_document(test::snapshot_of(test::simple_invoice(), parties));
    EXPECT_EQ(invoice.seller.name, "Maler Lang GmbH");
    EXPECT_EQ(invoice.payment.account_name, "Maler Lang GmbH");
}

TEST(DocumentMapping, WritesAccountsAndVatIdsAsProgramsReadThem)
{
    auto document = test::snapshot_of(test::simple_invoice(), test::two_parties());
    // Blanks go and letters become capitals, so that the IBAN has one unbroken form.
    set_path(document, "payment.bank.iban", "de02 1203 0000 0000 2020 51");
    // Non-breaking spaces must be removed as well, not just the ordinary blank.
    set_path(document, "seller.vat_id", "DE\u00a0123\u00a0456\u00a0789"); // copied from a letter
    for (const auto* path : {"invoice.buyer_reference", "buyer.endpoint_id"})
        set_path(document, path, "04011000- 12345-34"); // it stood on two lines
    const auto invoice = map_document(document);
    EXPECT_EQ(invoice.buyer_reference, "04011000-12345-34");
    EXPECT_EQ(invoice.buyer.endpoint, "04011000-12345-34");
    EXPECT_EQ(invoice.payment.account, "DE02120300000000202051");
    EXPECT_EQ(invoice.seller.vat_id, "DE123456789");
}

TEST(DocumentMapping, APercentageOverTwoVatRatesIsNamedAndQuestionedOnce)
{
    auto form = test::simple_invoice();
    form.positions = {test::position("Plakate", 3, 19.99), test::position("Bücher", 2, 4.5, 7),
        test::position("Rest", 1, 0.05)};
    form.allowances = Json::array({test::item("percent", 60)});
    const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
    ASSERT_EQ(invoice.allowances.size(), 2u);
    for (const auto& [item, base] : {std::pair(invoice.allowances[0], 6002), {invoice.allowances[1], 900}}) {
        EXPECT_EQ(item.percentage, Decimal(60));
        EXPECT_EQ(item.base_amount, Decimal::from_cents(base));
    }
    // Both parts come from one entry of the user, so the warning must not appear twice.
    EXPECT_EQ(std::ranges::count(check_invoice(invoice), "WARN-DISC", &Finding::rule), 1);
}

TEST(DocumentMapping, ReadsWhatOnlyOtherProgramsStore)
{
    auto document = test::snapshot_of(test::simple_invoice(), test::two_parties()); // 142.80 in all
    auto& line = document["lines"][0];
    // Without the list, the single discount amount is all that the line says about a reduction.
    line.erase("line_allowances");
    line["discount_amount"] = 2.5;
    document["amounts"]["rounding"] = 0.2;
    document["amounts"]["amount_due"] = 100;
    // The inner braces make one object, not an array holding one, so items is itself the
    // attachment.
    document["attachments"] = {{"items", {{"filename", "plan.pdf"}}}}; // no list
    const auto invoice = map_document(document);
    EXPECT_EQ(invoice.documents.size(), 1u);
    ASSERT_EQ(invoice.lines[0].allowances.size(), 1u);
    EXPECT_EQ(invoice.lines[0].allowances[0].amount, Decimal::from_cents(250));
    EXPECT_EQ(invoice.lines[0].allowances[0].reason, "Rabatt");
    EXPECT_EQ(invoice.totals.rounding, Decimal::from_cents(20));
    // The paid amount follows from the others: 142.80 + 0.20 rounding - 100 due = 43.00. Without
    // the rounding it would be 42.80.
    EXPECT_EQ(invoice.totals.paid, Decimal(43)) << "the rounding is no payment";
    EXPECT_EQ(invoice.totals.due, Decimal(100));
}

}
