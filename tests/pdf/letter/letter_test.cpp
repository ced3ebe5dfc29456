/*
 * Checks how build_letter turns stored documents into the parts of a letter, for invoices and for
 * dunnings. The stored Json goes straight into it, without being prepared for rendering first, so
 * a test changes single stored fields and reads the effect in totals, positions, claims or payment
 * rows. Most expected sums can be followed by hand from the sample, whose 4.306,00 net becomes
 * 4.782,14 with tax. Rows of the totals are often read by their index: the net sum, two tax rows
 * and the invoice amount come first, so prepayments start at 4.
 */
#include "pdf/letter/letter.h"

#include "foundation/json_access.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// The defaults fit the commonest case, a German invoice. A dunning has to name its kind, as it is
// not read from the document here.
Json letter_of(const Json& document, LetterKind kind = LetterKind::invoice, const char* language = "de")
{
    return build_letter(document, kind, LetterLanguage(language));
}

std::vector<std::string> column(const Json& rows, const char* key)
{
    std::vector<std::string> texts;
    for (const auto& row : rows)
        texts.push_back(text_at(row, key));
    return texts;
}

// Finds a row by its printed label, so the label must be in the language of the letter. An empty
// result means that there is no such row, and tests below use it to show that one was left out.
std::string payment_row(const Json& letter, const std::string& label)
{
    for (const auto& row : list_at(letter, "payment.rows"))
        if (row["label"] == label)
            return row["value"];
    return {};
}

}

TEST(Letter, PrintsTheStoredAmounts)
{
    const auto letter = letter_of(test::sample_invoice());
    EXPECT_EQ(letter["title"], "Rechnung RE-2026-0148");
    // The positions are split into two lists for the page layout, so only both together give the
    // four lines of the invoice.
    EXPECT_EQ(letter["positions"].size() + letter["last_positions"].size(), 4u);
    // The two bases add up to the net sum: 1.456,00 and 2.850,00 make 4.306,00. The taxes of
    // 276,64 and 199,50 on top give 4.782,14.
    EXPECT_THAT(column(letter["totals"], "label"),
        ElementsAre("Summe netto", "19\u00a0% USt auf 1.456,00\u00a0€", "7\u00a0% USt auf 2.850,00\u00a0€",
            "Rechnungsbetrag"));
    EXPECT_THAT(column(letter["totals"], "amount"), ElementsAre("4.306,00", "276,64", "199,50", "4.782,14"));
    EXPECT_EQ(payment_row(letter, "Betrag"), "4.782,14\u00a0€");
    EXPECT_EQ(payment_row(letter, "Zahlbar bis"), "26.03.2026");
    EXPECT_EQ(payment_row(letter, "IBAN"), "DE02\u00a01203\u00a00000\u00a00000\u00a02020\u00a051");
}

TEST(Letter, AmountColumnAddsUpWithAllowancesAndCharges)
{
    auto invoice = test::sample_invoice();
    // Refers into the invoice, so the longer description set further down reaches the second
    // letter too.
    auto& line = invoice["lines"][3];
    line["line_allowances"] = {{{"reason", "Mengenrabatt"}, {"percent", 10}, {"amount", 22.2}}};
    line["line_charges"] = {{{"amount", 5.5}}};
    line["net_amount"] = 205.3;
    const auto position = letter_of(invoice)["last_positions"][1];
    // The amount column shows the line before its allowance and charge: 222,00, then −22,20 and
    // 5,50, which together are the stored net amount of 205,30.
    EXPECT_EQ(position["amount"], "222,00");
    EXPECT_THAT(column(position["adjustments"], "label"), ElementsAre("Mengenrabatt 10\u00a0%", "Zuschlag"));
    EXPECT_THAT(column(position["adjustments"], "amount"), ElementsAre("\u221222,20", "5,50"));
    // The 4.306,00 of all lines less this line's 222,00.
    EXPECT_EQ(position["carried"], "4.084,00") << "what stands above the position";

    // A very long text makes the position fall into the other list. The sum carried on is 4.084,00
    // plus 222,00, with the adjustments not yet counted.
    line["description"] = std::string(1000, 'x');
    EXPECT_EQ(letter_of(invoice)["positions"].back()["carried_on"], "4.306,00")
        << "what the page above shows";
}

TEST(Letter, SettlesPrepayments)
{
    auto invoice = test::sample_invoice();
    // Stored as net with a rate: 19 % on 1.000,00 is 190,00, so 1.190,00 is taken from 4.782,14
    // and leaves 3.592,14.
    invoice["prepayments"]
        = {{{"invoice_reference", "AR-7"}, {"date", "2026-01-30"}, {"amount_net", 1000}, {"tax_rate", 19}}};
    const auto letter = letter_of(invoice);
    const auto& paid = letter["totals"][4];
    EXPECT_EQ(paid["label"], "Abschlag vom 30.01.2026");
    EXPECT_EQ(paid["amount"], "\u22121.190,00");
    EXPECT_EQ(paid["note"], "AR-7: netto 1.000,00, USt 190,00");
    EXPECT_EQ(letter["totals"][5]["amount"], "3.592,14");
    EXPECT_EQ(payment_row(letter, "Betrag"), "3.592,14\u00a0€");

    // Shows that rounding comes before adding. Each payment is 39,6627 with tax and printed as
    // 39,66; three of them make 118,98 and leave 4.663,16. Unrounded they would come to 118,99,
    // and the column would be out by a cent.
    invoice["prepayments"] = std::vector(3, Json{{"amount_net", 33.33}, {"tax_rate", 19}});
    const auto totals = letter_of(invoice)["totals"];
    EXPECT_EQ(totals[6]["amount"], "\u221239,66");
    EXPECT_EQ(totals[7]["amount"], "4.663,16") << "what is left after the printed amounts";
}

// A cent is missing, since prices are without VAT.
TEST(Letter, MoneyForTheSaleItselfIsNoDownPayment)
{
    auto invoice = test::sample_invoice();
    // One cent below the invoice amount, and still taken as payment in full.
    const Json cash = {{"amount_gross", 4782.13}, {"tax_rate", 19}, {"description", "bar"}};
    invoice["prepayments"] = {cash};
    const auto letter = letter_of(invoice);
    EXPECT_EQ(letter["totals"][4]["label"], "Bereits gezahlt");
    EXPECT_EQ(letter["totals"][4]["note"], "");
    EXPECT_EQ(letter["totals"][5]["label"], "Saldo");
    EXPECT_EQ(letter["payment"]["lead"][0], "Der Betrag ist vollständig bezahlt.");

    // Each of these details alone turns the payment into a down payment, whose note then names the
    // tax: a date, a reference, or an amount well below the total.
    for (const auto& [key, value] :
        {std::pair("date", "2026-01-30"), {"reference", "AR-7"}, {"amount_gross", "1190"}}) {
        // Starts again from the plain payment, so that the details do not pile up.
        invoice["prepayments"] = {cash};
        invoice["prepayments"][0][key] = value;
        EXPECT_THAT(text_at(letter_of(invoice)["totals"][4], "note"), HasSubstr("USt")) << key;
    }

    invoice["prepayments"] = {cash};
    invoice["prepayments"][0]["date"] = "2026-01-30";
    set_path(invoice, "invoice.invoice_variant", "CANCELLATION_INVOICE");
    // The payment has a date, which would make it a down payment above. Here it is the date of the
    // cancelled invoice, so the money still counts as paid for the sale itself.
    set_path(invoice, "invoice.preceding_date", "2026-01-30");
    EXPECT_EQ(letter_of(invoice)["totals"][4]["label"], "Bereits gezahlt") << "taken back later";
}

TEST(Letter, WhoGotARefundSendsItBackWhenItsInvoiceIsCancelled)
{
    auto invoice = test::sample_invoice();
    set_path(invoice, "invoice.invoice_variant", "CANCELLATION_INVOICE");
    // More than the invoice amount: 5.000,00 less 4.782,14 is 217,86, the sum that went back to
    // the customer and is now claimed again. That calls for a transfer, hence the IBAN.
    invoice["prepayments"] = {{{"amount_gross", 5000}, {"invoice_reference", "AR-7"}}};
    const auto letter = letter_of(invoice);
    EXPECT_THAT(letter["payment"]["lead"][0].get<std::string>(), HasSubstr("schon erstattet"));
    EXPECT_EQ(payment_row(letter, "Betrag"), "217,86\u00a0€");
    EXPECT_NE(payment_row(letter, "IBAN"), "");
    EXPECT_THAT(letter["closing"].dump(), Not(HasSubstr("nicht bezahlen")));
}

// Cancelled, the invoice below zero claims back what it had refunded: its amount and a payment.
TEST(Letter, ACancellationTurnsRoundWhatWasSettled)
{
    // The first two cases differ in the sign of the stored total and must print alike, while the
    // amount due keeps the stored sign. In the third the letter is a claim: 2.261,00 and the
    // payment of 595,00 add up to 2.856,00, printed as plus but stored as minus.
    struct {
        double total;
        const char* effect;
        std::vector<std::string> printed; // the total, what was paid, the balance
        double due; // as stored
    } const cases[] = {{1190, "", {"\u22121.190,00", "595,00", "\u2212595,00"}, 595},
        {-1190, "", {"\u22121.190,00", "595,00", "\u2212595,00"}, -595},
        {-2261, sales::PrecedingEffect::RESTORES, {"2.261,00", "595,00", "2.856,00"}, -2856}};
    for (const auto& [total, effect, printed, due] : cases) {
        auto invoice = test::sample_invoice();
        set_path(invoice, "invoice.invoice_variant", "CANCELLATION_INVOICE");
        set_path(invoice, sales::PrecedingEffect::PATH, effect);
        set_path(invoice, "amounts.total_gross", total);
        invoice["prepayments"] = {{{"amount_gross", 595}, {"tax_rate", 19}}};
        const auto amounts = column(letter_of(invoice)["totals"], "amount");
        // Only the last three rows are compared, since the tax rows before them still come from
        // the sample and do not fit the changed total.
        EXPECT_EQ(std::vector(amounts.end() - 3, amounts.end()), printed);
        EXPECT_EQ(sales::settle(invoice).amount_due().to_double(), due);
    }
}

TEST(Letter, AsksForATransferOnlyWhereOneIsDue)
{
    struct {
        // Each case changes one place in the document. The value is Json because it can be a text
        // or a list of prepayments.
        const char* path;
        Json value;
        const char* lead;
    } cases[] = {
        {"invoice.invoice_variant", "CREDIT_NOTE", "Den Betrag schreiben wir Ihnen gut."},
        {"prepayments", {{{"amount_gross", 4782.14}}}, "Der Betrag ist vollständig bezahlt."},
        {"payment.means_code", "59", "Den Betrag ziehen wir von Ihrem Konto ein:"},
        {"payment.means_code", "48", "Die Zahlung erfolgt wie vereinbart."},
        {"payment.means_code", "68", "Die Zahlung erfolgt wie vereinbart."},
        {"payment.means_code", "PayPal", "Die Zahlung erfolgt wie vereinbart."},
    };
    for (const auto& [path, value, lead] : cases) {
        auto invoice = test::sample_invoice();
        // The default text asks for a transfer. It is put in on purpose, to show that it gives way
        // when the money moves another way or not at all.
        invoice["texts"]["payment_text"] = DocTexts("de").get_default_payment(DOC_TYPE_INVOICE);
        set_path(invoice, path, value);
        const auto letter = letter_of(invoice);
        EXPECT_EQ(letter["payment"]["lead"][0], lead);
        EXPECT_EQ(payment_row(letter, "IBAN"), "") << lead;
    }
}

TEST(Letter, ExplainsWhyNoTaxIsCharged)
{
    auto invoice = test::sample_invoice();
    invoice["amounts"]["tax_total"] = 0.0;
    invoice["amounts"]["tax_breakdown"] = {{{"category", "AE"}, {"rate", 0.0}, {"taxable_amount", 4306.0}}};
    EXPECT_EQ(letter_of(invoice)["tax_notes"][0],
        "Steuerschuldnerschaft des Leistungsempfängers (§\u00a013b UStG).");

    // Now the seller's status has to explain the missing tax, as the breakdown is empty. With no
    // tax to show, the net sum goes as well and a single total is left.
    invoice["seller"]["small_business"] = true;
    invoice["amounts"]["tax_breakdown"] = Json::array();
    const auto letter = letter_of(invoice);
    EXPECT_THAT(column(letter["totals"], "label"), ElementsAre("Rechnungsbetrag"));
    EXPECT_THAT(letter["tax_notes"][0].get<std::string>(), testing::HasSubstr("§\u00a019 UStG"));
    invoice["seller"]["small_business"] = "Nein"; // as some older documents say it
    EXPECT_EQ(letter_of(invoice)["tax_notes"], Json::array());
}

// The language shows in more than the words: the country in capitals, the currency sign before the
// amount, comma and point in figures, and the point in the padding of the quantities.
TEST(Letter, WritesEnglishAbroad)
{
    auto invoice = test::sample_invoice();
    invoice["buyer"]["country_code"] = "NL";
    const auto letter = letter_of(invoice, LetterKind::invoice, "en");
    EXPECT_EQ(letter["title"], "Invoice RE-2026-0148");
    EXPECT_EQ(letter["address"].back(), "NETHERLANDS");
    EXPECT_EQ(letter["last_positions"][0]["unit"], "hours");
    EXPECT_EQ(letter["last_positions"][0]["padding"], "");
    EXPECT_EQ(letter["last_positions"][1]["padding"], ".5");
    EXPECT_EQ(payment_row(letter, "Amount"), "€4,782.14");
    EXPECT_EQ(payment_row(letter, "Due by"), "26\u00a0March\u00a02026");
}

TEST(Letter, NamesTheBuyersReferenceUnlessItIsTheirAddress)
{
    auto invoice = test::sample_invoice();
    invoice["buyer"]["endpoint_id"] = "rechnung@muessig.example";
    invoice["invoice"]["buyer_reference"] = "Baustelle 7";
    EXPECT_THAT(column(letter_of(invoice)["info"], "value"), Contains("Baustelle 7"));
    // An address for electronic delivery says nothing to a reader, so the same text that was
    // printed a moment ago is left out with its label.
    invoice["invoice"]["buyer_reference"] = "rechnung@muessig.example";
    EXPECT_THAT(column(letter_of(invoice)["info"], "label"), Not(Contains("Ihr Zeichen")));
}

TEST(Letter, ListsTheClaimsOfADunning)
{
    auto dunning = test::sample_dunning_context();
    // Counts from the invoice and would contradict the new date of 30.04.2026, so the row must be
    // missing from the letter.
    dunning["payment"]["terms_text"] = "Zahlbar innerhalb von 14 Tagen ohne Abzug.";
    const auto letter = letter_of(dunning, LetterKind::dunning);
    EXPECT_EQ(letter["title"], "1. Mahnung zur Rechnung RE-2026-0148");
    EXPECT_THAT(column(letter["claims"], "amount"), ElementsAre("4.782,14", "33,64", "5,00"));
    // 10,27 % of 4.782,14 for 25 of 365 days is 33,64. With the fee of 5,00 the total is 4.820,78.
    EXPECT_EQ(letter["claims"][1]["when"], "10,27\u00a0% pro Jahr für 25 Tage");
    EXPECT_EQ(letter["totals"][0]["amount"], "4.820,78");
    EXPECT_EQ(payment_row(letter, "Zahlbar bis"), "30.04.2026");
    EXPECT_EQ(payment_row(letter, "Verwendungszweck"), "M2-RE-2026-0148");
    EXPECT_EQ(payment_row(letter, "Bedingungen"), "") << "a second deadline";
}

TEST(Letter, AddsUpForWhoHasPaidAPart)
{
    auto dunning = test::sample_dunning_context();
    // The open amount already contains the bank fee, so the first claim is worked out backwards:
    // 2.788,83 plus 1.856,88 less 3,50 is 4.642,21. The dunning fee comes after the subtotal and
    // leads to 2.793,83.
    dunning["dunning"].update({{"open_amount", 2788.83}, {"paid_amount", 1856.88}, {"bank_fee_amount", 3.5},
        {"interest_amount", 0.0}, {"total_due", 2793.83}});
    const auto letter = letter_of(dunning, LetterKind::dunning);
    EXPECT_THAT(column(letter["claims"], "claim"),
        ElementsAre(
            "Rechnung RE-2026-0148", "Bereits gezahlt", "Rücklastschriftgebühr", "Noch offen", "Mahngebühr"));
    EXPECT_THAT(column(letter["claims"], "amount"),
        ElementsAre("4.642,21", "\u22121.856,88", "3,50", "2.788,83", "5,00"));

    // Without fees the open amount is the total itself, so the subtotal and the empty claims are
    // not listed.
    dunning["dunning"].update({{"bank_fee_amount", 0.0}, {"fee_amount", 0.0}, {"total_due", 2788.83}});
    const auto english = letter_of(dunning, LetterKind::dunning, "en");
    EXPECT_THAT(column(english["claims"], "claim"), ElementsAre("Invoice RE-2026-0148", "Already paid"));
    EXPECT_EQ(english["totals"][0]["amount"], "2,788.83");
}

}
