#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/html_renderer.h"
#include "platform/identity.h"
#include "sales/document/errors.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_export.h"
#include "sales/form/form_texts.h"
#include "sales/form/snapshot_builder.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// A document as the editor builds it, with the texts that the program fills in by itself.
struct Sample {
    sales::EditorForm form;
    sales::PartyForms parties;
    std::string language = "de";
    std::string theme = "Corporate";

    Json document() const
    {
        const Json settings = {{"pdf_lang", language}, {"pdf_theme", theme}, {"pdf_accent", "#B4532A"}};
        const sales::FormSource source(form, parties, [&] { return settings; });
        auto build = sales::SnapshotService(source).build_snapshot_from_ui(form.current_doc_type);
        EXPECT_EQ(build.error, "");
        return std::move(build.snapshot);
    }
};

sales::PositionRow position(const char* text, double quantity, const char* unit, double price, double rate)
{
    sales::PositionRow row;
    row.description = text;
    row.quantity = quantity;
    row.unit = unit;
    row.unit_code = "";
    row.unit_price = price;
    row.tax_rate = rate;
    row.vat_category = "S";
    return row;
}

Sample print_shop(const std::string& language = "de")
{
    Sample sample;
    sample.language = language;
    auto& buyer = sample.parties.buyer;
    auto& company = sample.parties.company;
    company.name = "Hollerbusch & Wiek OHG";
    company.street = "Tintenstieg";
    company.house_no = "14";
    company.postcode = "20459";
    company.city = "Hamburg";
    company.phone = "040 66969-100";
    company.email = "post@hollerbusch-wiek.example";
    company.register_court = "Amtsgericht Hamburg";
    company.hr_no = "HRA 912477";
    company.vat_id = "DE318407264";
    company.contact_person = "Jule Hardekopp";
    company.iban = "DE02120300000000202051";
    company.bic = "ELMADEHHXXX";
    company.bank_name = "Sparbank Elbmarsch";
    buyer.name = "Heimatverein Süderklint e. V.";
    buyer.contact_name = "Frau Mareike Öhlenschläger";
    buyer.street = "Alte Ölmühle";
    buyer.house_no = "8";
    buyer.postcode = "21039";
    buyer.city = "Süderklint";
    buyer.customer_number = "10482";
    auto& form = sample.form;
    form.doc_number = "RE-2026-0148";
    form.doc_date = "2026-03-17";
    form.service_date = "2026-03-10";
    form.due_date = "2026-03-31";
    form.iban = company.iban;
    form.bic = company.bic;
    form.po_ref = "Festjahr 2026";
    form.positions
        = {position("Festschrift „75 Jahre Heimatverein“\n96 Seiten, fadengeheftet", 250, "Stk.", 11.4, 7),
            position("Einladungskarten A6", 400, "Stk.", 0.62, 19),
            position("Gestaltung Veranstaltungsplakat", 14.5, "Std.", 68, 19),
            position("Druck Veranstaltungsplakat A2", 120, "Stk.", 1.85, 19)};
    sales::load_default_texts(form, DocTexts(language), sales::Texts::replace);
    return sample;
}

Sample correcting(const char* variant, const char* mode = "CREDIT_NOTE")
{
    auto sample = print_shop();
    sample.form.invoice_variant = variant;
    sample.form.invoice_storno_mode = mode;
    sample.form.doc_number = "ST-2026-0006";
    sample.form.invoice_preceding_number = "RE-2026-0148";
    sample.form.invoice_preceding_date = "2026-03-12";
    return sample;
}

Sample negative_cancellation()
{
    auto sample = correcting("CANCELLATION_INVOICE", "CORRECTION");
    for (auto& row : sample.form.positions)
        row.quantity = -row.quantity;
    return sample;
}

Sample credit_with_account()
{
    auto sample = correcting("CREDIT_NOTE");
    sample.parties.buyer.bank_iban = "DE89370400440532013000";
    sample.theme = "Custom";
    sample.form.positions = {position("Filterkaffee\nBeutel beschädigt", 3, "kg", 23.4, 7),
        position("Preisnachlass Kaffeemühle", 1, "Pauschal", 120, 19)};
    return sample;
}

Sample electrician(const char* variant)
{
    auto sample = print_shop();
    auto& form = sample.form;
    form.invoice_variant = variant;
    form.service_date = "2026-02-02";
    form.service_period_end = "2026-03-27";
    form.positions = {position("Zählerschrank mit drei Feldern\nanschlussfertig", 1, "Stk.", 2480, 19),
        position("Leitungen, Schalter und Leuchten montieren", 86.5, "Std.", 62, 19),
        position("LED-Strahler, dimmbar", 18, "Stk.", 74.5, 19)};
    return sample;
}

Sample final_invoice()
{
    auto sample = electrician("FINAL_INVOICE");
    sales::PrepaymentRow first;
    first.invoice_reference = "AR-2026-0011";
    first.date = "2026-02-06";
    first.amount_net = "4000";
    first.tax_rate = "19";
    auto second = first;
    second.invoice_reference = "AR-2026-0023";
    second.date = "2026-03-06";
    second.amount_net = "3500";
    sample.form.prepay_rows = {first, second};
    return sample;
}

Sample small_business()
{
    auto sample = print_shop();
    sample.theme = "Standard";
    auto& company = sample.parties.company;
    company.name = "Almut Querfurth";
    company.small_business = true;
    company.vat_id.clear();
    company.tax_no = "232/000/04711";
    auto& buyer = sample.parties.buyer;
    buyer.name = "Verein zur Förderung der Kammermusik und des Chorgesangs im Leipziger Norden e. V.";
    buyer.department = "Arbeitsgruppe Notenarchiv";
    buyer.contact_name = "Frau Dr. Henriette Großkreuz-Möllenhoff";
    buyer.address_addition = "c/o Grundschule am Lindenhof\nHinterhaus, 2. Obergeschoss";
    sample.form.positions = {position("Notenschrank in Esche, 1,80 × 2,10 m\ngeölt", 1, "Stk.", 2640, 0),
        position("Notenpult, höhenverstellbar", 6, "Stk.", 118, 0),
        position("Lieferung und Aufbau", 4.5, "Std.", 46, 0)};
    return sample;
}

Sample reverse_charge(const char* country, const std::string& language)
{
    auto sample = print_shop(language);
    auto& buyer = sample.parties.buyer;
    buyer.name = "Satamakirjat Oy";
    buyer.country_code = country;
    buyer.vat_id = std::string(country) + "00000000";
    sample.form.service_date = "2026-03-02";
    sample.form.service_period_end = "2026-04-02";
    sample.form.positions = {position("Design of exhibition catalogue “Tides”", 1, "Pauschale", 2400, 0),
        position("Typesetting", 164, "Seiten", 7.4, 0), position("Image editing", 9.5, "Std.", 68, 0)};
    for (auto& row : sample.form.positions)
        row.vat_category = "AE";
    return sample;
}

Sample offer()
{
    auto sample = print_shop();
    sample.theme = "Custom";
    auto& form = sample.form;
    form.current_doc_type = "OFFER";
    form.valid_until = "2026-05-15";
    form.del_name = "Café Kranich";
    form.del_street = "Bootshausweg";
    form.del_house_no = "21";
    form.del_zip = "8280";
    form.del_city = "Kreuzlingen";
    form.del_country = "CH";
    form.terms_payment_days = "14";
    form.terms_payment_method = "SEPA-Überweisung";
    form.terms_delivery = "drei Wochen nach Eingang der Anzahlung";
    form.terms_incoterms = "DAP Kreuzlingen (2020)";
    form.payment_terms_text = "2 % Skonto bis 2026-06-01";
    sales::PrepaymentRow deposit;
    deposit.description = "Anzahlung 30 %";
    deposit.date = "bei Auftragserteilung";
    deposit.amount_gross = "3011,16";
    auto rest = deposit;
    rest.description = "Restbetrag 70 %";
    rest.date = "nach Lieferung";
    rest.amount_gross = "7026,04";
    form.prepay_rows = {deposit, rest};
    sales::load_default_texts(form, DocTexts("de"), sales::Texts::replace);
    return sample;
}

Json letter_of(const Json& document, const std::string& language = "de")
{
    const auto type = text_at(document, "meta.doc_type");
    return build_letter(prepare_for_rendering(document, type), letter_kind(type), LetterLanguage(language));
}

std::vector<std::string> column(const Json& rows, const char* key)
{
    std::vector<std::string> texts;
    for (const auto& row : rows)
        texts.push_back(text_at(row, key));
    return texts;
}

class LetterKinds : public testing::Test {
protected:
    test::TemporaryAppData data_;
};

}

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
            "hiermit stornieren wir die Rechnung RE-2026-0148 vom 12.03.2026 vollständig:", "−4.306,00",
            "−4.782,14", "", false, "Sie müssen nichts bezahlen."},
        {"cancellation stored with negative quantities", negative_cancellation(),
            "hiermit stornieren wir die Rechnung RE-2026-0148 vom 12.03.2026 vollständig:", "−4.306,00",
            "−4.782,14", "", false, "Sie müssen nichts bezahlen."},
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
    for (const auto& [name, sample, intro, first_total, last_total, lead, has_code, closing] : cases) {
        SCOPED_TRACE(name);
        const auto letter = letter_of(sample.document());
        EXPECT_EQ(letter["intro"].back(), intro);
        EXPECT_EQ(text_at(letter["totals"].front(), "amount"), first_total);
        EXPECT_EQ(text_at(letter["totals"].back(), "amount"), last_total);
        const auto& paragraphs = list_at(letter, "payment.lead");
        EXPECT_EQ(paragraphs.empty() ? "" : as_text(paragraphs[0]), lead);
        EXPECT_EQ(!text_at(letter, "payment.qr").empty(), has_code);
        EXPECT_THAT(letter["closing"].empty() ? "" : as_text(letter["closing"][0]), HasSubstr(closing));
    }
}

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
        sample.form.text_reversecharge = DocTexts("de").t("HINT_REVERSE_CHARGE_DEFAULT");
        EXPECT_THAT(as_text(letter_of(sample.document(), language)["tax_notes"][0]), HasSubstr(note));
    }
}

TEST_F(LetterKinds, EnglishLettersCannotBeMisread)
{
    const auto letter = letter_of(reverse_charge("FI", "en").document(), "en");
    EXPECT_THAT(column(letter["info"], "value"), Contains("17 March 2026"));
    EXPECT_THAT(column(letter["info"], "value"), Contains("2 March – 2 April 2026"));
    EXPECT_THAT(column(letter["last_positions"], "unit"), ElementsAre("pages", "hours"));
    EXPECT_EQ(text_at(letter["totals"].back(), "label"), "Total due");

    auto paid = final_invoice();
    paid.language = "en";
    const auto labels = column(letter_of(paid.document(), "en")["totals"], "label");
    EXPECT_THAT(labels, Contains("Balance due"));
    EXPECT_THAT(labels, Not(Contains("Total due")));
}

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

TEST_F(LetterKinds, PaperAndCodeNameTheTypedReference)
{
    auto sample = print_shop();
    sample.form.payment_remittance_info = "Festschrift 2026";
    sample.form.iban = "DE89370400440532013000"; // not the account that the company's bank keeps
    const auto letter = letter_of(sample.document());
    EXPECT_THAT(column(letter["payment"]["rows"], "value"), Contains("Festschrift 2026"));
    EXPECT_THAT(letter["footer"][2].dump(), Not(HasSubstr("Sparbank")));
}

TEST_F(LetterKinds, AnUnreadableAmountIsNamedAndNotPrintedAsZero)
{
    for (const auto& [path, label] :
        {std::pair("amounts.total_gross", "Gesamtbetrag"), std::pair("amounts.payable", "Zahlbetrag")}) {
        auto document = print_shop().document();
        set_path(document, path, "zwölf");
        try {
            letter_of(document);
            ADD_FAILURE() << path;
        } catch (const sales::InvalidDocument& error) {
            EXPECT_THAT(error.what(), HasSubstr(label));
            EXPECT_THAT(error.what(), HasSubstr("zwölf"));
        }
    }
}

TEST_F(LetterKinds, ADescriptionIsPrintedOnce)
{
    const auto letter = letter_of(print_shop().document());
    const auto& first = letter["positions"][0];
    EXPECT_EQ(first["name"], "Festschrift „75 Jahre Heimatverein“");
    EXPECT_EQ(first["details"], Json({"96 Seiten, fadengeheftet"}));
}

// To look at them: ORVEDO_TEST_LETTERS names the folder for the finished files.
TEST_F(LetterKinds, CanBeLookedAt)
{
    const auto folder = to_path(platform::environment("ORVEDO_TEST_LETTERS"));
    if (folder.empty())
        GTEST_SKIP() << "ORVEDO_TEST_LETTERS is not set";
    auto long_letter = print_shop();
    for (int i = 0; i < 196; ++i)
        long_letter.form.positions.push_back(
            position("Leitungsschutzschalter B 16 A\neinpolig", 2, "Stk.", 5.25, 19));
    auto short_letter = electrician("STANDARD");
    short_letter.form.text_notes = "Erster Absatz.\n\nZweiter.\n\nDritter.\n\nVierter.\n\nFünfter.";
    const std::pair<const char*, Sample> samples[] = {{"invoice", print_shop()},
        {"cancellation", correcting("CANCELLATION_INVOICE")}, {"credit-note", credit_with_account()},
        {"down-payment", electrician("DOWN_PAYMENT")}, {"final-invoice", final_invoice()},
        {"small-business", small_business()}, {"reverse-charge-en", reverse_charge("FI", "en")},
        {"offer-terms", offer()}, {"long", long_letter}, {"paragraphs", short_letter}};
    for (const auto& [name, sample] : samples) {
        const auto document = sample.document();
        const auto type = text_at(document, "meta.doc_type");
        EXPECT_TRUE(render_pdf_from_snapshot(
            prepare_for_rendering(document, type), folder / (std::string(name) + ".pdf")));
    }
}

}
