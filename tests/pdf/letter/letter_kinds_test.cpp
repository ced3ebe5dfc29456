/*
 * Checks what a finished letter says for sample documents of the print shop, an electrician, a
 * small business and others. Most tests take a Sample, change its form or parties, turn it into a
 * document and pass that through prepare_for_rendering and build_letter; some change the document
 * itself by set_path once it is made. The result is Json with parts such as intro, info, totals,
 * payment, tax_notes and closing, and the expectations read these parts, so no PDF is drawn here.
 * A Sample can be changed and built again, which several tests use to compare two states of one
 * case.
 */
#include "foundation/json_access.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/letter/sample_letters.h"
#include "sales/document/errors.h"
#include "sales/document/snapshot_model.h"
#include "sales/worth/preceding.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The document's own type decides both how it is prepared and which kind of letter is built. The
// language is a separate argument: a form set to English still needs "en" passed here.
Json letter_of(const Json& document, const std::string& language = "de")
{
    const auto type = text_at(document, "meta.doc_type");
    return build_letter(prepare_for_rendering(document, type), letter_kind(type), LetterLanguage(language));
}

// Keeps the order of the rows and leaves none out, so ElementsAre on the result checks order and
// number as well as wording.
std::vector<std::string> column(const Json& rows, const char* key)
{
    std::vector<std::string> texts;
    for (const auto& row : rows)
        texts.push_back(text_at(row, key));
    return texts;
}

// The test framework makes a new fixture object for each test, so data_ is set up before the body
// runs and taken down after it. Samples and letters have to be built inside the test body.
class LetterKinds : public testing::Test {
protected:
    test::TemporaryAppData data_;
};

}

// One table for the kinds of letter, so that a change to a shared sentence shows in which kinds it
// appears. In the down payment 9.184,00 net with 19 % tax gives 10.928,96. The small business has
// 3.555,00 as first and last total, since no tax comes between them. Both cancellations must print
// the same minus amounts, whichever sign their quantities were stored with.
TEST_F(LetterKinds, SayWhatTheCustomerMustKnow)
{
    struct {
        const char* name;
        Sample sample;
        const char* intro;
        const char* first_total;
        const char* last_total;
        const char* lead; // of the payment block; empty: there is none
        bool has_code;
        const char* closing;
    } cases[] = {
        {"invoice", print_shop(), "vielen Dank für Ihren Auftrag. Wir berechnen Ihnen:", "4.306,00",
            "4.782,14", "Bitte überweisen Sie den Betrag auf unser Konto:", true,
            "Vielen Dank für die gute Zusammenarbeit."},
        {"cancellation", correcting("CANCELLATION_INVOICE"),
            "hiermit stornieren wir diese Positionen der Rechnung RE-2026-0148 vom 12.03.2026:", "−4.306,00",
            "−4.782,14", "", false, "Diese Positionen müssen Sie nicht bezahlen."},
        {"cancellation stored with negative quantities", negative_cancellation(),
            "hiermit stornieren wir diese Positionen der Rechnung RE-2026-0148 vom 12.03.2026:", "−4.306,00",
            "−4.782,14", "", false, "Diese Positionen müssen Sie nicht bezahlen."},
        {"credit note", correcting("CREDIT_NOTE"),
            "zur Rechnung RE-2026-0148 vom 12.03.2026 schreiben wir Ihnen gut:", "4.306,00", "4.782,14",
            "Den Betrag schreiben wir Ihnen gut.", false, ""},
        {"credit note to a known account", credit_with_account(),
            "zur Rechnung RE-2026-0148 vom 12.03.2026 schreiben wir Ihnen gut:", "190,20", "217,91",
            "Den Betrag überweisen wir auf Ihr Konto:", false, ""},
        {"down payment", electrician("DOWN_PAYMENT"), "wie vereinbart berechnen wir Ihnen einen Abschlag:",
            "9.184,00", "10.928,96", "Bitte überweisen Sie den Betrag auf unser Konto:", true,
            "Den Abschlag ziehen wir in der Schlussrechnung ab."},
        {"final invoice", final_invoice(),
            "die Arbeiten sind abgeschlossen. Wir berechnen Ihnen abschließend:", "9.184,00", "2.003,96",
            "Bitte überweisen Sie den offenen Betrag auf unser Konto:", true,
            "Vielen Dank für die gute Zusammenarbeit."},
        {"small business", small_business(), "vielen Dank für Ihren Auftrag. Wir berechnen Ihnen:",
            "3.555,00", "3.555,00", "Bitte überweisen Sie den Betrag auf unser Konto:", true,
            "Vielen Dank für die gute Zusammenarbeit."},
    };
    // The name goes into the trace, since the expectations below fail at the same place for all
    // the cases.
    for (const auto& [name, sample, intro, first_total, last_total, lead, has_code, closing] : cases) {
        SCOPED_TRACE(name);
        const auto letter = letter_of(sample.document());
        // The last paragraph is compared because the salutation stands before it in the intro.
        EXPECT_EQ(letter["intro"].back(), intro);
        EXPECT_EQ(text_at(letter["totals"].front(), "amount"), first_total);
        EXPECT_EQ(text_at(letter["totals"].back(), "amount"), last_total);
        // The list may be empty, as with a cancellation, so the first paragraph is read only after
        // asking for that.
        const auto& paragraphs = list_at(letter, "payment.lead");
        EXPECT_EQ(paragraphs.empty() ? "" : as_text(paragraphs[0]), lead);
        // Compares presence alone: the letter either has a payment code or has none. What the code
        // contains is not looked at.
        EXPECT_EQ(!text_at(letter, "payment.qr").empty(), has_code);
        EXPECT_THAT(letter["closing"].empty() ? "" : as_text(letter["closing"][0]), HasSubstr(closing));
    }
}

// The note depends on the country and the language. Germany gets its own paragraph, Austria and
// Finland the directive, Switzerland the bare sentence. The full stop in the Swiss text counts:
// with a law in brackets it would come after the bracket and the text would not match.
TEST_F(LetterKinds, NameTheLawThatMakesTheRecipientLiable)
{
    struct {
        const char* country;
        const char* language;
        const char* note;
    } cases[] = {
        {"DE", "de", "(§\u00a013b UStG)"},
        {"AT", "de", "(Artikel\u00a0196 der Richtlinie 2006/112/EG)"},
        {"FI", "en", "(Article\u00a0196, Directive 2006/112/EC)"},
        {"CH", "de", "Steuerschuldnerschaft des Leistungsempfängers."},
    };
    for (const auto& [country, language, note] : cases) {
        auto sample = reverse_charge(country, language);
        EXPECT_THAT(as_text(letter_of(sample.document(), language)["tax_notes"][0]), HasSubstr(note));
        // The German default text, stored in the form, must not freeze the wording. The Finnish
        // letter still has to quote the article in English afterwards.
        sample.form.text_reversecharge = DocTexts("de").t("HINT_REVERSE_CHARGE_DEFAULT");
        EXPECT_THAT(as_text(letter_of(sample.document(), language)["tax_notes"][0]), HasSubstr(note));
    }
}

TEST_F(LetterKinds, NothingIsExportedWithinTheUnion)
{
    // The first pair settles the element type of the list, which lets the second be written in
    // plain braces.
    for (const auto& [country, note] :
        {std::pair("AT", "innergemeinschaftliche Lieferung"), {"CH", "Steuerfreie Ausfuhrlieferung"}}) {
        auto sample = reverse_charge(country, "de");
        sample.form.text_exportnote = DocTexts("de").t("HINT_EXPORT_DEFAULT");
        // With category S on every row and the same export text in both runs, the country is what
        // decides between the two notes. ElementsAre with one matcher also rules out a second note
        // beside it.
        for (auto& row : sample.form.positions)
            row.vat_category = "S";
        EXPECT_THAT(letter_of(sample.document())["tax_notes"], ElementsAre(HasSubstr(note)));
    }
}

// Equal dates are printed once, and a delivery date alone stands in for the date of the work. Two
// different dates give two pairs. The last two cases fix a boundary for down payments: a period
// that ends on 17.03.2026 is still a Leistungszeitraum, one that ends a day later is planned.
TEST_F(LetterKinds, EachInvoiceSaysWhenTheWorkWasDone)
{
    struct {
        const char* served;
        const char* until;
        const char* delivered;
        // Label and value by turns, in the order of printing, so four entries mean two rows.
        std::vector<std::string> dates;
        // Has a default, so that only the down payments at the end of the table name their
        // variant.
        const char* variant = "STANDARD";
    } cases[] = {
        {"2026-03-02", "", "", {"Leistungsdatum", "02.03.2026"}},
        {"2026-03-02", "2026-03-02", "2026-03-02", {"Leistungsdatum", "02.03.2026"}},
        {"", "", "2026-03-04", {"Leistungsdatum", "04.03.2026"}},
        {"2026-03-02", "", "2026-03-04", {"Leistungsdatum", "02.03.2026", "Lieferdatum", "04.03.2026"}},
        {"2026-03-02", "2026-03-09", "", {"Leistungszeitraum", "02.03.2026–09.03.2026"}},
        {"2026-03-02", "2026-03-17", "", {"Leistungszeitraum", "02.03.2026–17.03.2026"}, "DOWN_PAYMENT"},
        {"2026-03-02", "2026-03-18", "", {"Leistung geplant", "02.03.2026–18.03.2026"}, "DOWN_PAYMENT"},
    };
    for (const auto& [served, until, delivered, dates, variant] : cases) {
        auto sample = print_shop();
        sample.form.invoice_variant = variant;
        sample.form.service_date = served;
        sample.form.service_period_end = until;
        sample.form.del_date = delivered;
        const auto letter = letter_of(sample.document());
        std::vector<std::string> printed;
        // Picks out the rows about dates by the first letter of their German label. A new info row
        // whose label starts with L would end up in the list too and break the comparison.
        for (const auto& row : letter["info"])
            if (const auto label = text_at(row, "label"); label[0] == 'L')
                printed.insert(printed.end(), {label, text_at(row, "value")});
        EXPECT_EQ(printed, dates);
    }
    // A position can have a start without an end. The date then belongs to the details of that
    // position.
    auto sample = print_shop();
    sample.form.positions[0].period_start = "2026-03-02"; // which is all that Final asks for
    EXPECT_THAT(letter_of(sample.document())["positions"][0]["details"].dump(), HasSubstr("02.03.2026"));
}

// Runs through the ways in which nothing is left to pay. As long as money is open, the typed text
// is used and {due} is filled in; once the balance turns round, a request to pay would be wrong
// and the standard sentence for a credit replaces it.
TEST_F(LetterKinds, AnInvoiceThatIsPaidAlreadyAsksForNothing)
{
    auto sample = final_invoice();
    sample.form.text_payment = "Bitte zahlen Sie bis {due}.";
    // Builds the letter anew from the sample at each call, so the changes between the expectations
    // take effect.
    const auto lead = [&] { return as_text(letter_of(sample.document())["payment"]["lead"][0]); };
    EXPECT_EQ(lead(), "Bitte zahlen Sie bis 31.03.2026.");
    // The same prepayment counted twice is more than the invoice asks for.
    sample.form.prepay_rows.push_back(sample.form.prepay_rows[0]);
    EXPECT_EQ(lead(), "Den Betrag schreiben wir Ihnen gut.");
    // Without prepayments the minus has to come from the quantities, which is the second way to a
    // credit.
    sample.form.prepay_rows.clear();
    for (auto& row : sample.form.positions) // a correction by the difference
        row.quantity = -row.quantity;
    EXPECT_EQ(lead(), "Den Betrag schreiben wir Ihnen gut.");
    // In a credit note the typed text does not ask for money, so it stays.
    auto credit = credit_with_account();
    credit.form.text_payment = "Wir verrechnen den Betrag.";
    EXPECT_EQ(letter_of(credit.document())["payment"]["lead"][0], "Wir verrechnen den Betrag.");
}

TEST_F(LetterKinds, ADownPaymentToASmallBusinessHasNoTaxToName)
{
    auto sample = small_business();
    sample.form.invoice_variant = "FINAL_INVOICE";
    sample.form.prepay_rows = {{.invoice_reference = "AR-1", .amount_gross = "1000"}};
    // Row 0 is the sum and row 1 the prepayment, as no tax rows stand between. The note is the
    // bare reference, without the net and tax amounts that other down payments show.
    EXPECT_EQ(letter_of(sample.document())["totals"][1]["note"], "AR-1");
}

// Months are written as words, since 02/03 could be read in two ways. A range within one year
// names the year once, at its end.
TEST_F(LetterKinds, EnglishLettersCannotBeMisread)
{
    const auto letter = letter_of(reverse_charge("FI", "en").document(), "en");
    EXPECT_THAT(column(letter["info"], "value"), Contains("17\u00a0March\u00a02026"));
    EXPECT_THAT(column(letter["info"], "value"), Contains("2\u00a0March – 2\u00a0April\u00a02026"));
    EXPECT_THAT(column(letter["last_positions"], "unit"), ElementsAre("pages", "hours"));
    EXPECT_EQ(text_at(letter["totals"].back(), "label"), "Total due");

    // This sample is made in German, so its form has to be switched to English as well as the
    // letter.
    auto paid = final_invoice();
    paid.form.language = "en";
    const auto labels = column(letter_of(paid.document(), "en")["totals"], "label");
    EXPECT_THAT(labels, Contains("Balance due"));
    EXPECT_THAT(labels, Not(Contains("Total due")));
}

// An offer lists its terms in a fixed order and splits its price into a schedule. The two
// instalments make 10.037,20, of which 3.011,16 is 30 % and 7.026,04 the rest.
TEST_F(LetterKinds, AnOfferStatesItsTerms)
{
    const auto letter = letter_of(offer().document());
    EXPECT_THAT(column(letter["terms"], "label"),
        ElementsAre("Zahlungsziel", "Zahlungsart", "Bedingungen", "Lieferung", "Incoterms"));
    EXPECT_THAT(column(letter["terms"], "value"),
        ElementsAre("14 Tage ab Rechnungsdatum", "Überweisung", "2 % Skonto bis 01.06.2026",
            "drei Wochen nach Eingang der Anzahlung", "DAP Kreuzlingen (2020)"));
    EXPECT_THAT(column(letter["schedule"], "amount"), ElementsAre("3.011,16", "7.026,04"));
    EXPECT_THAT(letter_of(print_shop().document())["terms"], IsEmpty());
}

TEST_F(LetterKinds, ADownPaymentAsksForNoFurtherOne)
{
    auto sample = electrician("DOWN_PAYMENT");
    // On an offer a share to pay in advance would be a term worth stating. This invoice is the
    // advance itself.
    sample.form.terms_payment_advance_percent = "30";
    EXPECT_THAT(letter_of(sample.document())["terms"], IsEmpty());
}

TEST_F(LetterKinds, WhoLosesACreditOwesTheMoneyAgain)
{
    auto document = correcting("CANCELLATION_INVOICE").document();
    // Set in the finished document, as it is the stored effect that turns the cancellation from
    // one that asks for nothing into a claim for the full 4.782,14.
    set_path(document, sales::PrecedingEffect::PATH, sales::PrecedingEffect::RESTORES);
    const auto letter = letter_of(document);
    EXPECT_EQ(letter["payment"]["lead"][0], "Bitte überweisen Sie den Betrag auf unser Konto:");
    EXPECT_THAT(column(letter["payment"]["rows"], "value"), Contains("4.782,14\u00a0€"));
    // The whole closing is searched as text, which also works when it has no paragraph at all.
    EXPECT_THAT(letter["closing"].dump(), Not(HasSubstr("nicht bezahlen")));
}

TEST_F(LetterKinds, SayTheTermsInWordsOfTheirLanguage)
{
    auto sample = print_shop();
    // The sentence is a standard one that can be translated, and the tag after it carries days and
    // percent. TAGE=7 and PROZENT=2.00 become a line of their own, with the percentage written as
    // 2 and not as 2.00.
    sample.form.payment_terms_text
        = "Zahlbar innerhalb von 14 Tagen ohne Abzug. #SKONTO#TAGE=7#PROZENT=2.00#";
    struct {
        const char* language;
        const char* terms;
        const char* intro;
    } cases[] = {
        {"de",
            "Zahlbar innerhalb von 14 Tagen ohne Abzug.\n2\u00a0% Skonto bei Zahlung innerhalb von 7 Tagen",
            "Sehr geehrte Damen und Herren,"},
        {"en", "Payable within 14 days without deduction.\n2% discount for payment within 7 days",
            "Dear Sir or Madam,"},
    };
    for (const auto& [language, terms, intro] : cases) {
        const auto letter = letter_of(sample.document(), language);
        EXPECT_THAT(column(letter["payment"]["rows"], "value"), Contains(terms));
        EXPECT_EQ(letter["intro"][0], intro);
    }
    sample.form.payment_method = "48 - Kartenzahlung";
    EXPECT_THAT(column(letter_of(sample.document())["payment"]["rows"], "value"), Contains("31.03.2026"));
    // With a direct debit there is nothing for the customer to transfer, so the rows shrink to
    // amount, date and discount. The sentence on paying within 14 days drops out, but the discount
    // from the same field stays.
    sample.form.payment_method = "59 - SEPA-Lastschrift";
    EXPECT_THAT(column(letter_of(sample.document())["payment"]["rows"], "value"),
        ElementsAre("4.782,14\u00a0€", "31.03.2026", "2\u00a0% Skonto bei Zahlung innerhalb von 7 Tagen"));
}

// The typed reason covers its own position and comes first; the remaining positions still need the
// note on reverse charge.
TEST_F(LetterKinds, OnePositionsReasonSpeaksForItAlone)
{
    auto sample = reverse_charge("DE", "de");
    sample.form.positions[0].vat_category = "E";
    sample.form.positions[0].exempt_reason = "Steuerfrei nach § 4 Nr. 21 UStG";
    const auto notes = letter_of(sample.document())["tax_notes"];
    EXPECT_THAT(notes, ElementsAre("Steuerfrei nach § 4 Nr. 21 UStG", HasSubstr("§\u00a013b UStG")));
}

// The small business note explains why tax is missing, so it must go once every position is taxed
// at the recipient, and stay while at least one is not. With exports it stays beside the export
// note.
TEST_F(LetterKinds, ASmallBusinessLeavesOutNoTaxThatTheRecipientOwes)
{
    auto sample = small_business();
    const auto notes = [&] { return letter_of(sample.document())["tax_notes"]; };
    sample.form.positions[0].vat_category = "AE";
    EXPECT_THAT(notes(), testing::UnorderedElementsAre(HasSubstr("§\u00a019"), HasSubstr("§\u00a013b")));
    for (auto& row : sample.form.positions)
        row.vat_category = "AE";
    EXPECT_THAT(notes(), ElementsAre(HasSubstr("§\u00a013b")));

    for (auto& row : sample.form.positions)
        row.vat_category = "G";
    EXPECT_THAT(notes(), ElementsAre(HasSubstr("§\u00a019"), HasSubstr("Ausfuhrlieferung")));
    // Starts from a fresh sample, since the categories were overwritten above. The lambda refers
    // to the variable and so sees the new one.
    sample = small_business();
    sample.form.positions[0].vat_category = "E";
    sample.form.positions[0].exempt_reason = "Steuerfrei nach § 4 Nr. 21 UStG";
    EXPECT_THAT(notes(), ElementsAre(HasSubstr("§ 4 Nr. 21"), HasSubstr("§\u00a019")));
}

TEST_F(LetterKinds, ADiscountIsReadInWordsWhereverItWasTyped)
{
    auto sample = print_shop();
    sample.form.text_payment = "Zahlbar bis zum 31.03.\n#SKONTO#TAGE=7#PROZENT=2.00#";
    // Compared with a list of one entry, so the discount must join the typed paragraph and not
    // become a second one.
    EXPECT_EQ(letter_of(sample.document())["payment"]["lead"],
        Json({"Zahlbar bis zum 31.03.\n2\u00a0% Skonto bei Zahlung innerhalb von 7 Tagen"}));
}

TEST_F(LetterKinds, AnExemptSurchargeIsExplainedToo)
{
    auto sample = print_shop();
    // The positions keep their own tax, so the note can come from the surcharge alone.
    sample.form.charges
        = {{{"reason", "Versicherung"}, {"amount", 50}, {"tax_rate", 0}, {"tax_category_code", "E"}}};
    EXPECT_THAT(letter_of(sample.document())["tax_notes"], ElementsAre("Steuerfreie Leistung"));
    EXPECT_THAT(
        letter_of(small_business().document())["tax_notes"], ElementsAre(HasSubstr("§\u00a019 UStG")));
}

TEST_F(LetterKinds, TheInternalNoteStaysInTheHouse)
{
    auto sample = print_shop();
    sample.form.invoice_note = "Zahlt immer spät";
    const auto document = sample.document();
    // Makes sure that the note is in the stored document at first; otherwise its absence after
    // preparation would prove nothing.
    EXPECT_THAT(document.dump(), HasSubstr("Zahlt immer"));
    EXPECT_THAT(prepare_for_rendering(document, "INVOICE").dump(), Not(HasSubstr("Zahlt immer")));
}

TEST_F(LetterKinds, TheReturnAddressKeepsToOneLine)
{
    auto sample = print_shop();
    sample.parties.company.name = std::string(100, 'N');
    const auto address = text_at(letter_of(sample.document()), "sender.return_address");
    // size() counts bytes, and the ellipsis takes three of them in UTF-8. So 82 bytes are 80
    // characters: 48 times N, the ellipsis and 31 for street and town. The name is cut, the
    // address is not.
    EXPECT_LE(address.size(), 82u);
    EXPECT_THAT(address, HasSubstr("N…, Tintenstieg 14, 20459 Hamburg"));
}

TEST_F(LetterKinds, PaperAndCodeNameTheTypedReference)
{
    auto sample = print_shop();
    sample.form.payment_remittance_info = "Festschrift 2026";
    // With a typed account the bank name and BIC kept for the company no longer belong to it, so
    // neither may appear beside it.
    sample.form.iban = "DE89370400440532013000"; // not the account that the company's bank keeps
    sample.form.bic.clear();
    const auto letter = letter_of(sample.document());
    EXPECT_THAT(column(letter["payment"]["rows"], "value"), Contains("Festschrift 2026"));
    EXPECT_THAT(letter["footer"][2].dump(), Not(HasSubstr("Sparbank")));
    EXPECT_THAT(letter.dump(), Not(HasSubstr("ELMADEHHXXX")));
}

// The error must carry the label that a user knows and the text that could not be read. Both
// amounts are tried, since each has its own label.
TEST_F(LetterKinds, AnUnreadableAmountIsNamedAndNotPrintedAsZero)
{
    for (const auto& [path, label] :
        {std::pair("amounts.total_gross", "Gesamtbetrag"), std::pair("amounts.payable", "Zahlbetrag")}) {
        auto document = print_shop().document();
        set_path(document, path, "zwölf");
        try {
            // Has to throw; the line after it is reached only when it does not.
            letter_of(document);
            ADD_FAILURE() << path;
        } catch (const sales::InvalidDocument& error) {
            EXPECT_THAT(error.what(), HasSubstr(label));
            EXPECT_THAT(error.what(), HasSubstr("zwölf"));
        }
    }
}

// The first line of a description becomes the name and the rest the details, so the name must not
// turn up in both.
TEST_F(LetterKinds, ADescriptionIsPrintedOnce)
{
    const auto letter = letter_of(print_shop().document());
    const auto& first = letter["positions"][0];
    EXPECT_EQ(first["name"], "Festschrift „75 Jahre Heimatverein“");
    EXPECT_EQ(first["details"], Json({"96 Seiten, fadengeheftet"}));
}

}
