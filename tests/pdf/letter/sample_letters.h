/*
 * Provides sample documents for tests of letters. Each sample function returns a Sample of form,
 * parties and theme that the caller may still change; the snapshot is built only when document()
 * is called. The others start from print_shop(), some of them by way of correcting() or
 * electrician(), and replace what differs, so a change in print_shop() can reach them all.
 */
#pragma once

#include "sales/form/form_export.h"
#include "sales/form/form_texts.h"
#include "sales/form/snapshot_builder.h"

#include <gtest/gtest.h>

namespace orvedo::pdf {

// A document as the editor builds it, with the texts that the program fills in by itself.
struct Sample {
    sales::EditorForm form;
    sales::PartyForms parties;
    std::string theme = "Corporate";
    Json theme_values = Json::object(); // what was changed in the theme "Custom"

    // The lambda holds a reference to the settings, so they have to live until the snapshot is
    // built. A build error marks the running test as failed, but the snapshot is returned all the
    // same.
    Json document() const
    {
        const Json settings
            = {{"pdf_theme", theme}, {"pdf_accent", "#B4532A"}, {"pdf_theme_values", theme_values}};
        const sales::FormSource source(form, parties, [&] { return settings; });
        auto build = sales::SnapshotService(source).build_snapshot_from_ui(form.current_doc_type);
        EXPECT_EQ(build.error, "");
        // The snapshot is a member of a local object, which a plain return would copy.
        return std::move(build.snapshot);
    }
};

inline sales::PositionRow position(
    const char* text, double quantity, const char* unit, double price, double rate)
{
    sales::PositionRow row;
    row.description = text;
    row.quantity = quantity;
    row.unit = unit;
    row.unit_code = "";
    row.unit_price = price;
    row.tax_rate = rate;
    // Set for each row, whatever its rate; a sample that needs another category has to change it
    // afterwards, as reverse_charge() does.
    row.vat_category = "S";
    return row;
}

// Comes to 2850.00 net at 7 % and 1456.00 at 19 %, so 4306.00 + 199.50 + 276.64 = 4782.14 gross. A
// new price or quantity here also changes the samples that keep these positions, such as
// correcting(). The language selects the default texts, while the positions stay German.
inline Sample print_shop(const std::string& language = "de")
{
    Sample sample;
    auto& buyer = sample.parties.buyer;
    auto& company = sample.parties.company;
    company.name = "Hollerbusch & Wiek OHG";
    company.street = "Tintenstieg";
    company.house_no = "14";
    company.postcode = "20459";
    company.city = "Hamburg";
    company.phone = "040 66969-100";
    company.email = "post@hollerbusch-wiek.example";
    company.commercial_register = "Amtsgericht Hamburg";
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
    // The form keeps its own copy of the account, so a later change to the company does not reach
    // it.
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

// Names the invoice of print_shop() as the preceding one and takes a number of its own. The
// document date stays at 2026-03-17, five days after the preceding date. Quantities stay positive,
// whatever the mode.
inline Sample correcting(const char* variant, const char* mode = "CREDIT_NOTE")
{
    auto sample = print_shop();
    sample.form.invoice_variant = variant;
    sample.form.invoice_storno_mode = mode;
    sample.form.doc_number = "ST-2026-0006";
    sample.form.invoice_preceding_number = "RE-2026-0148";
    sample.form.invoice_preceding_date = "2026-03-12";
    return sample;
}

// The sign sits in the quantity while prices stay positive: 250 × 11.40 becomes -2850.00, and the
// document as a whole -4782.14.
inline Sample negative_cancellation()
{
    auto sample = correcting("CANCELLATION_INVOICE", "CORRECTION");
    for (auto& row : sample.form.positions)
        row.quantity = -row.quantity;
    return sample;
}

// Adds an account of the buyer to that of the seller. The theme is "Custom" with theme_values
// still empty, so a caller who wants changed values has to set them before document().
inline Sample credit_with_account()
{
    auto sample = correcting("CREDIT_NOTE");
    sample.parties.buyer.bank_iban = "DE89370400440532013000";
    sample.theme = "Custom";
    sample.form.positions = {position("Filterkaffee\nBeutel beschädigt", 3, "kg", 23.4, 7),
        position("Preisnachlass Kaffeemühle", 1, "Pauschal", 120, 19)};
    return sample;
}

// The end date turns the service date into the start of a period. The positions come to 2480 +
// 5363 + 1341 = 9184.00 net, which is 10928.96 gross.
inline Sample electrician(const char* variant)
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

// The prepayments of 4000 and 3500 net are 4760 and 4165 gross, so 2003.96 of the 10928.96 remain
// to be paid.
inline Sample final_invoice()
{
    auto sample = electrician("FINAL_INVOICE");
    sales::PrepaymentRow first;
    first.invoice_reference = "AR-2026-0011";
    first.date = "2026-02-06";
    first.amount_net = "4000";
    first.tax_rate = "19";
    // Copied, so that the rate of 19 carries over.
    auto second = first;
    second.invoice_reference = "AR-2026-0023";
    second.date = "6.3.26"; // as people type it
    second.amount_net = "3500";
    sample.form.prepay_rows = {first, second};
    return sample;
}

// Has a tax number in place of the VAT id and rates of 0, so 2640 + 708 + 207 = 3555.00 is also
// the total. With department, contact and an addition of two lines, the buyer's address needs more
// room than the one in print_shop().
inline Sample small_business()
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

inline Sample reverse_charge(const char* country, const std::string& language)
{
    auto sample = print_shop(language);
    auto& buyer = sample.parties.buyer;
    buyer.name = "Satamakirjat Oy";
    buyer.country_code = country;
    // "FI" gives "FI00000000". The conversion is needed, as two character pointers cannot be
    // added.
    buyer.vat_id = std::string(country) + "00000000";
    sample.form.service_date = "2026-03-02";
    sample.form.service_period_end = "2026-04-02";
    sample.form.positions = {position("Design of exhibition catalogue “Tides”", 1, "Pauschale", 2400, 0),
        position("Typesetting", 164, "Seiten", 7.4, 0), position("Image editing", 9.5, "Std.", 68, 0)};
    // Has to follow the new positions, since position() sets "S".
    for (auto& row : sample.form.positions)
        row.vat_category = "AE";
    return sample;
}

inline Sample offer()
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
    // These rows are payments still to come: the date holds words instead of a day, and the amount
    // is gross, as text with a decimal comma.
    sales::PrepaymentRow deposit;
    deposit.description = "Anzahlung 30 %";
    deposit.date = "bei Auftragserteilung";
    deposit.amount_gross = "3011,16";
    auto rest = deposit;
    rest.description = "Restbetrag 70 %";
    rest.date = "nach Lieferung";
    rest.amount_gross = "7026,04";
    form.prepay_rows = {deposit, rest};
    // print_shop() loaded its texts before the type was set to OFFER, so they are loaded again and
    // replaced.
    sales::load_default_texts(form, DocTexts("de"), sales::Texts::replace);
    return sample;
}

}
