/*
 * Checks the functions that work on an EditorForm: its codes and labels, prepayments, totals,
 * title, hints, payment data, loading and presets. The form is plain data, and these functions
 * either derive a text or number from it or change it in place. load_form instead returns a new
 * form along with the parties and an error, so a failed load can hand back the old one. Many
 * expectations are complete German texts or formatted amounts, so a changed wording or rounding
 * shows up here.
 */
#include "sales/document/doc_vocabulary.h"
#include "sales/form/adjustments.h"
#include "sales/form/editor_state.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/form_presets.h"
#include "sales/form/form_rules.h"
#include "sales/form/prepayments.h"

#include "foundation/json_access.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

using ::testing::ElementsAre;

TEST(Vocabulary, TypeCodeFollowsVariantAndCancellationMode)
{
    // Spaces and case do not matter, and an unknown variant falls back to 380. A cancellation has
    // 384 with the mode CORRECTION and 381 without it.
    struct {
        const char* variant;
        const char* mode;
        const char* code;
    } cases[] = {{"", "", "380"}, {"FINAL_INVOICE", "", "380"}, {"DOWN_PAYMENT", "", "326"},
        {"CREDIT_NOTE", "", "381"}, {"cancellation_invoice", " CORRECTION ", "384"},
        {"CANCELLATION_INVOICE", "", "381"}, {"UNKNOWN", "", "380"}};
    for (const auto& [variant, mode, code] : cases)
        EXPECT_EQ(derive_invoice_type_code(variant, mode), code) << variant;
    // This does not lead back to where the table started: 384 is read as CORRECTION_INVOICE,
    // although CANCELLATION_INVOICE with a mode produced it.
    EXPECT_EQ(get_invoice_variant_from_type_code(" 384 "), "CORRECTION_INVOICE");
    EXPECT_EQ(get_invoice_variant_from_label_de("Schlussrechnung "), "FINAL_INVOICE");
}

TEST(Vocabulary, StatusLabelsReadBack)
{
    EXPECT_THAT(get_allowed_status_labels("OC"),
        ElementsAre("Entwurf", "Final", "Versendet", "Bestätigt", "Storniert", "Archiviert"));
    // Codes, labels and labels with a symbol in front are all understood, and Fertig counts as
    // FINAL. A status that the type does not have becomes DRAFT, as SENT does for an invoice.
    EXPECT_EQ(validate_status("OFFER", "Versendet"), "SENT");
    EXPECT_EQ(validate_status("OFFER", "🟢 Final"), "FINAL");
    EXPECT_EQ(validate_status("OFFER", "ACCEPTED"), "ACCEPTED");
    EXPECT_EQ(validate_status("OFFER", "Angenommen"), "ACCEPTED");
    EXPECT_EQ(validate_status("OFFER", "Fertig"), "FINAL");
    EXPECT_EQ(validate_status("INVOICE", "SENT"), "DRAFT");
    EXPECT_EQ(get_doc_type_label("OC"), "Auftragsbestätigung");
    EXPECT_EQ(get_doc_type_from_label("Angebot"), "OFFER");
}

TEST(Prepayments, AmountsFollowTheFieldJustEdited)
{
    struct Case {
        PrepaymentField edited;
        const char *rate, *net, *tax, *gross;
        const char* result;
    };
    // The edited field keeps its text as typed, and the others are computed and written with two
    // decimals. 100,5 at 7 % is 7.035 tax, rounded to 7,04; 1020,50 at 19 % is 193.895, rounded to
    // 193,90. From a gross of 238 come 200 net and 38 tax, whatever stood there before. A tax
    // above the gross gives a net of 0,00 and no negative one. The sign of −50 is ignored in
    // computing, and a text that is no number leaves the other fields empty.
    const Case cases[] = {
        {PrepaymentField::net, "19", "100", "", "", "100 19,00 119,00"},
        {PrepaymentField::net, "7", "100,5", "", "", "100,5 7,04 107,54"},
        {PrepaymentField::tax_rate, "19", "1020,50", "", "", "1020,50 193,90 1214,40"},
        {PrepaymentField::net, "19", "1.234,56", "", "", "1.234,56 234,57 1469,13"},
        {PrepaymentField::gross, "19", "100", "19.00", "238", "200,00 38,00 238"},
        {PrepaymentField::tax, "", "", "19", "119", "100,00 19 119"},
        {PrepaymentField::tax, "", "", "200", "119", "0,00 200 119"},
        {PrepaymentField::net, "19", "-50", "", "", "-50 9,50 59,50"},
        {PrepaymentField::net, "19", "viel", "", "", "viel  "},
    };
    for (const auto& test : cases) {
        PrepaymentRow row;
        row.tax_rate = test.rate;
        row.amount_net = test.net;
        row.amount_tax = test.tax;
        row.amount_gross = test.gross;
        synchronize_amounts(row, test.edited);
        EXPECT_EQ(row.amount_net + " " + row.amount_tax + " " + row.amount_gross, test.result);
    }
}

TEST(Prepayments, StoredEntriesComeBackWhole)
{
    // The entry "x" is no object and is skipped, so two rows remain. A bare amount is taken as
    // gross: 500 / 1.19 = 420,17 net. The currency passed in fills the gap where an entry has
    // none, and the reference serves as description.
    const auto rows = restore_prepayments(
        Json::parse(R"(["x", {"amount": 500, "tax_rate": 19}, {"reference": "M1", "amount_gross": 80.0}])"),
        "CHF");
    ASSERT_EQ(rows.size(), 2);
    EXPECT_EQ(rows[0].amount_net, "420,17");
    EXPECT_EQ(rows[0].currency, "CHF");
    EXPECT_EQ(rows[1].description, "M1");
    EXPECT_EQ(rows[1].amount_gross, "80,00");
}

TEST(Prepayments, WhatWasPaidStaysWhenTheDraftIsOpenedAgain)
{
    // 400,00 at 19 % shows the danger: the net is 336,13, and 336.13 × 1.19 is 399.99. An entry
    // that rebuilt its gross from the rounded net would lose a cent on reopening.
    for (const auto* gross : {"400,00", "2.000", "0,01", "12,34"}) {
        PrepaymentRow row{.tax_rate = "19", .amount_gross = gross};
        synchronize_amounts(row, PrepaymentField::gross);
        const auto stored = prepayment_entry(row, {});
        EXPECT_EQ(prepayment_entry(prepayment_from_entry(stored, "EUR"), {}), stored) << gross;
    }
}

// What the customer has paid may not change by a cent on its way through net amount and rate.
TEST(Prepayments, AreStoredInWholeCentsAsEntered)
{
    // A gross that fits the net is kept: 11,93 / 1.19 is 10,03, although 10.03 × 1.19 would round
    // to 11.94. An empty gross is computed, 33.33 × 1.19 = 39.66. If the two contradict each
    // other, as 100 and 120 do, the net decides and 119 is stored.
    struct {
        const char* net;
        const char* gross;
        double stored_gross;
    } cases[] = {{"10,03", "11,93", 11.93}, {"33,33", "", 39.66}, {"100", "120", 119.0}};
    for (const auto& [net, gross, stored_gross] : cases) {
        const auto entry
            = prepayment_entry(PrepaymentRow{.tax_rate = "19", .amount_net = net, .amount_gross = gross}, {});
        EXPECT_EQ(entry["amount"], stored_gross);
        // The sum of two doubles can miss the literal by a tiny fraction, hence the tolerance; the
        // stored gross itself is compared exactly.
        EXPECT_NEAR(number_at(entry, "amount_net") + number_at(entry, "amount_tax"), stored_gross, 1e-9);
    }
}

TEST(EditorForm, TotalsSayWhichWayTheMoneyGoes)
{
    EditorForm form;
    // A new form already has one empty position, which the lines below fill in.
    EXPECT_EQ(display_totals(form).due_caption, "Restbetrag:");
    form.positions[0].unit_price = 100.0;
    form.positions[0].tax_rate = 19.0;
    // The invoice comes to 119. A payment counts without its sign, so −119,00 settles it, and 150
    // leaves 31 to refund. The amount due stays positive there, and the caption tells the
    // direction.
    struct {
        const char* paid;
        const char* caption;
        double due;
    } cases[] = {
        {"19", "Restbetrag:", 100.0}, {"-119,00", "Ausgeglichen:", 0.0}, {"150", "Erstattungsbetrag:", 31.0}};
    for (const auto& [paid, caption, due] : cases) {
        form.prepay_rows = {PrepaymentRow{.amount_gross = paid}};
        const auto totals = display_totals(form);
        EXPECT_EQ(totals.due_caption, caption);
        EXPECT_DOUBLE_EQ(totals.due, due);
    }
    form.invoice_variant = "CREDIT_NOTE";
    form.positions[0].unit_price = -100.0;
    form.prepay_rows = {PrepaymentRow{.amount_gross = "50"}};
    // The credit note comes to −119; with 50 already returned, 69 are left, again shown as a
    // positive amount.
    EXPECT_DOUBLE_EQ(display_totals(form).due, 69.0) << "a part was given back before";
}

TEST(EditorForm, KnowsWhetherWorkWouldBeLost)
{
    EditorForm form;
    PartyForms parties;
    // An inactive state means that no document is open, whatever the form contains.
    EXPECT_EQ(editor_title(form, {}), "Kein Dokument geöffnet");
    form.invoice_variant = "DOWN_PAYMENT";
    form.doc_date = "2025-01-01";
    const EditorState edited{.active = true, .dirty = true};
    EXPECT_EQ(editor_title(form, edited), "Abschlagsrechnung NEU *");
    // A variant and a date are no work that could be lost, even when the state is dirty. The first
    // description of a position is.
    EXPECT_FALSE(has_meaningful_unsaved_state(form, parties, edited));
    form.positions[0].description = "Tisch";
    EXPECT_TRUE(has_meaningful_unsaved_state(form, parties, edited));

    // The saved state rests on the number matching the last saved one, not just on the dirty flag:
    // changing the number alone ends it.
    form.current_doc_id = form.doc_number = form.last_saved_doc_number = "RE-1";
    form.last_saved_snapshot_id = "s1";
    EXPECT_TRUE(is_saved_state(form, {.active = true}));
    form.doc_number = "RE-2";
    EXPECT_FALSE(is_saved_state(form, {.active = true}));
}

TEST(EditorForm, TellsWhatCannotBeRead)
{
    EditorForm form;
    form.due_date = "31.02.2025";
    // This date and the period_end below are readable and must cause no message, though they are
    // not in ISO form.
    form.doc_date = "7.3.2025";
    form.prepay_rows = {PrepaymentRow{.amount_gross = "12,50 oder so"}};
    form.positions.front().unreadable_price = "95 EUR";
    form.positions.front().period_start = "31.2.27";
    form.positions.front().period_end = "28.2.27";
    form.charges = {{{"amount", 0.0}, {UNREADABLE_AMOUNT, "95,-"}}};
    form.terms_payment_advance_percent = "30 Prozent";
    std::vector<std::string> messages;
    for (const auto& problem : unreadable_fields(form))
        messages.push_back(problem.message);
    // The order is part of the expectation: dates, payment terms, positions, charges, then
    // prepayments, however the fields were filled above. Rows are counted from 1, and each message
    // quotes the text as typed.
    EXPECT_THAT(messages,
        ElementsAre("Fällig am: „31.02.2025“ ist kein gültiges Datum.",
            "Anzahlung (%): „30 Prozent“ ist keine Zahl.",
            "Position 1, Einzelpreis: „95 EUR“ ist keine Zahl.",
            "Position 1, Zeitraum von: „31.2.27“ ist kein gültiges Datum.",
            "Zuschlag 1, Betrag: „95,-“ ist keine Zahl.",
            "Abschlag 1, Brutto: „12,50 oder so“ ist keine Zahl."));
    EXPECT_EQ(normalize_date_input("7.3.2025"), "2025-03-07");
    EXPECT_EQ(normalize_date_input("20250307"), "2025-03-07");
    // An impossible date comes back unchanged instead of empty, which keeps the typed text
    // available for the message.
    EXPECT_EQ(normalize_date_input("31.02.2025"), "31.02.2025");
}

TEST(EditorForm, GuidesThroughSpecialInvoices)
{
    EditorForm form;
    form.invoice_variant = "CANCELLATION_INVOICE";
    form.invoice_storno_mode = "CORRECTION";
    // The number of the preceding invoice alone is not enough; the guidance is satisfied once the
    // date is there too. An offer gets no guidance, even with the invoice fields still filled.
    form.invoice_preceding_number = "RE-1";
    EXPECT_EQ(special_invoice_guidance(form).color, "#B03A2E");
    form.invoice_preceding_date = "2025-01-01";
    EXPECT_EQ(special_invoice_guidance(form).message, "Vorrechnung vollständig erfasst.");
    form.current_doc_type = "OFFER";
    EXPECT_EQ(special_invoice_guidance(form).message, "");
}

TEST(EditorForm, SaysHowACashDiscountIsWritten)
{
    // A discount in plain words gets a hint with the notation to use, its percentage written with
    // two decimals. An incomplete notation gets a hint as well; a correct one, or terms without
    // any discount, get none.
    EXPECT_THAT(cash_discount_hint("2 % Skonto bei Zahlung innerhalb von 7 Tagen"),
        testing::HasSubstr("#SKONTO#TAGE=7#PROZENT=2.00#"));
    EXPECT_NE(cash_discount_hint("#SKONTO#2%#"), "");
    EXPECT_EQ(cash_discount_hint("#SKONTO#TAGE=14#PROZENT=3.00#"), "");
    EXPECT_EQ(cash_discount_hint("Zahlbar innerhalb von 14 Tagen"), "");
}

TEST(EditorForm, TransferTakesTheCompanysAccount)
{
    parties::Company company;
    company.name = "Lang GmbH";
    company.iban = "DE89 3704 0044 0532 0130 00";
    company.bic = "COBADEFFXXX";

    EditorForm form;
    sync_payment_from_company(form, company);
    // Joining the three texts checks them at once. The IBAN is taken over with its spaces.
    EXPECT_EQ(form.iban + form.bic + form.payment_account_holder, company.iban + company.bic + company.name);
    EXPECT_EQ(form.payment_method, "58 - SEPA-Überweisung");
    EXPECT_EQ(form.payment_means_text, "SEPA-Überweisung");

    EditorForm other_account;
    // The form already has an IBAN of its own, so the company's BIC must not be set beside it: the
    // two would belong to different accounts.
    other_account.iban = "AT611904300234573201";
    sync_payment_from_company(other_account, company);
    EXPECT_EQ(other_account.bic, "");

    EditorForm cash;
    cash.payment_method = "10 - Barzahlung";
    sync_payment_from_company(cash, company);
    EXPECT_EQ(cash.payment_means_text, "");

    // With a direct debit the earlier transfer wording has to go, or the invoice would ask for
    // money that is collected anyway.
    form.payment_method = "59 - SEPA-Lastschrift";
    follow_payment_means(form, company);
    EXPECT_EQ(form.payment_means_text + form.terms_payment_method, "") << "nobody pays twice";
    form.payment_method = "ZZZ - Sonstiges / Vereinbart";
    follow_payment_means(form, company);
    EXPECT_EQ(form.payment_method, "ZZZ - Sonstiges / Vereinbart") << "chosen on purpose";
}

TEST(FormLoad, ReadsDocumentsOfOlderVersions)
{
    // Several places used by older documents are read here: the number inside the offer block,
    // items instead of lines, and a plain customer name. An empty unit price is worked out from
    // the net amount, 100 / 4 = 25.
    const auto offer
        = load_form(Json::parse(R"({"meta": {"doc_type": "offer"}, "offer": {"offer_number": "AN-7"},
        "doc": {"reference": "Küche"}, "customer_name": "Meier", "attachments": ["plan.pdf"],
        "items": [{"description": "Tisch", "quantity": 4, "unit_price": "", "net_amount": 100}]})"));
    ASSERT_TRUE(offer.ok()) << offer.error;
    EXPECT_EQ(offer.form.doc_number, "AN-7");
    EXPECT_EQ(offer.form.buyer_ref, "Küche");
    EXPECT_EQ(offer.form.payment_method, "BANK_TRANSFER");
    EXPECT_EQ(offer.form.positions[0].unit_price, 25.0);
    EXPECT_EQ(offer.form.attachments_mode, "NONE");
    EXPECT_EQ(offer.parties.buyer.name, "Meier");
    EXPECT_FALSE(offer.has_texts);

    // Bare codes are turned into the form's own values: 326 into the variant, 58 into the full
    // entry of the payment list, and the word Ja into true.
    const auto invoice = load_form(Json::parse(
        R"({"invoice": {"type_code": "326"}, "payment": {"means_code": "58"}, "seller": {"small_business": "Ja"}})"));
    EXPECT_EQ(invoice.form.invoice_variant, "DOWN_PAYMENT");
    EXPECT_EQ(invoice.form.payment_method, "58 - SEPA-Überweisung");
    EXPECT_TRUE(invoice.parties.company.small_business);
}

TEST(FormLoad, DamagedDocumentChangesNothing)
{
    EditorForm before;
    before.doc_number = "RE-1";
    // In the second document the first line is fine and the second fails. The result must still
    // equal the form from before, so a partly read document may not show through.
    for (const auto* damaged : {R"({"meta": "x"})",
             R"({"lines": [{"name": "A"}, {"name": "B", "line_extension_amount_per_unit": "teuer"}]})"}) {
        const auto load = load_form(Json::parse(damaged), before);
        EXPECT_FALSE(load.ok());
        EXPECT_EQ(load.form, before);
    }
}

TEST(FormLoad, ShowsNoOtherCompanysLogo)
{
    EditorForm before;
    before.logo_path = "assets/logos/Nord.png";
    PartyForms parties;
    parties.company.name = "Nord GmbH";
    parties.company.logo_path = before.logo_path;
    // The document names a seller but no logo. The logo from before stays while the seller's name
    // is the same and is emptied for another one, both in the form and in the company.
    for (const auto& [name, logo] :
        {std::pair("Nord GmbH", "assets/logos/Nord.png"), std::pair("Süd GmbH", "")}) {
        const auto load = load_form({{"seller", {{"name", name}}}}, before, parties);
        EXPECT_EQ(load.form.logo_path, logo);
        EXPECT_EQ(load.parties.company.logo_path, logo);
    }
}

TEST(FormPresets, FileDecidesByItsOwnType)
{
    EditorForm form;
    form.doc_date = "2025-01-01";
    form.due_date = "2025-02-01";
    form.tool_number = "T-1";

    // A preset without a value for a field leaves that field as it was.
    load_preset_data({{"doc_type", "INVOICE"}}, form);
    EXPECT_EQ(form.tool_number, "T-1");
    EXPECT_EQ(form.tax_rep_country, "DE");

    // The preset is an offer and the form an invoice. The type written in the file decides which
    // block is read, so project_reference is found under offer, while the form remains an invoice.
    // An IBAN that is present but empty under bank wins over the one beside it.
    load_preset_data(
        Json::parse(R"({"doc_type": "OFFER", "offer": {"date": "2025-03-03", "project_reference": "P-1"},
            "payment": {"due_date": "2025-04-01", "bank": {"iban": ""}, "iban": "DE1"}})"),
        form);
    EXPECT_EQ(form.current_doc_type, "INVOICE");
    EXPECT_EQ(form.project_ref, "P-1");
    EXPECT_EQ(form.doc_date, "2025-01-01") << "a preset brings no dates";
    EXPECT_EQ(form.due_date, "2025-02-01");
    EXPECT_EQ(form.iban, "");
    EXPECT_THROW(load_preset_data(Json::array(), form), std::invalid_argument);
}

TEST(FormPresets, NewFormHasNothingOfTheOneBefore)
{
    // Without the second argument's defaults a new invoice is exactly an untouched form. With
    // them, an offer is dated today and valid for 30 days.
    EXPECT_EQ(new_form("INVOICE", false), EditorForm());
    const auto offer = new_form("OFFER", true);
    EXPECT_EQ(offer.doc_date, d_today());
    EXPECT_EQ(offer.valid_until, d_future(30));
}

TEST(BuyerReference, FollowsTheBuyersDataUnlessItWasTyped)
{
    const parties::Customer before{.global_id = "04011-1", .endpoint_id = "a@b.de"};
    const parties::Customer now{.global_id = "04011-2", .endpoint_id = "c@d.de"};
    // A reference equal to one of the old buyer's two identifiers came from his data and is
    // replaced; Abteilung 7 equals neither and stays. When the same buyer is updated, the
    // reference follows the field it came from, so 04011-1 becomes 04011-2. Another buyer gives
    // his endpoint instead. B2G takes the global_id in both cases.
    const struct {
        const char* reference;
        const char* kind;
        const char* updated; // the same buyer, with other data
        const char* chosen; // another buyer in his place
    } cases[] = {{"04011-1", "", "04011-2", "c@d.de"}, {"a@b.de", "", "c@d.de", "c@d.de"},
        {"a@b.de", "B2G", "04011-2", "04011-2"}, {"Abteilung 7", "B2G", "Abteilung 7", "Abteilung 7"}};
    for (const auto& [reference, kind, updated, chosen] : cases) {
        EditorForm form;
        form.buyer_kind = kind;
        form.buyer_ref = reference;
        auto other = form;
        update_buyer_reference(form, before, now);
        EXPECT_EQ(form.buyer_ref, updated) << reference;
        // The old buyer's reference has to be dropped before the new one is taken over, and
        // dropping needs the old buyer's data to recognise it.
        drop_buyer_reference(other, before);
        take_over_buyer_reference(other, now);
        EXPECT_EQ(other.buyer_ref, chosen) << reference;
    }
}

}
