/*
 * Fills an invoice form and both parties, saves them through SnapshotService and loads the result,
 * to find any value lost or altered on the way. INVOICE_FORM drives this: it lists the text
 * members with a test value and tells whether a preset keeps them. filled_form writes these
 * values, and expect_equal compares them after loading. Further tests cover presets, copies,
 * offers, blank rows and a failing source.
 */
#include "foundation/json_access.h"
#include "sales/form/form_export.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"
#include "sales/form/form_presets.h"
#include "sales/form/snapshot_builder.h"
#include "sales/rules/draft.h"
#include "support/app_data.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

// Field uses the first two values to say where a text is kept. No field is marked nowhere; passed
// to expect_equal as the group to skip, it makes every field be compared.
enum class Kept { everywhere, not_in_presets, nowhere };

// The pointer to member lets one loop fill and compare all the listed texts. A new text member of
// EditorForm needs a row in the table below, or filled_form leaves it alone and expect_equal does
// not look at it.
struct Field {
    const char* name;
    std::string EditorForm::*member;
    const char* value = nullptr; // the name itself when there is none
    Kept kept = Kept::everywhere;
};

// The member's name is written once and serves as text and as pointer, so the two cannot differ.
// __VA_OPT__ puts the comma in only when further arguments follow; without them the defaults of
// Field apply.
#define FIELD(name, ...)                                                                                     \
    {                                                                                                        \
#name, &EditorForm::name __VA_OPT__(, ) __VA_ARGS__                                                  \
    }

// Every text that an invoice's form holds.
const Field INVOICE_FORM[] = {
    FIELD(status, "FINAL", Kept::not_in_presets),
    FIELD(doc_thread_id, nullptr, Kept::not_in_presets),
    FIELD(doc_number, "RE-2025-7", Kept::not_in_presets),
    FIELD(doc_date, "2025-03-07", Kept::not_in_presets),
    FIELD(service_date, "2025-03-01", Kept::not_in_presets),
    FIELD(due_date, "2025-03-21", Kept::not_in_presets),
    FIELD(currency, "CHF", Kept::not_in_presets),
    FIELD(reference),
    FIELD(save_path, "/home/lang/Rechnungen"),
    FIELD(logo_path, "/home/lang/data/assets/logos/Lang.png"),
    FIELD(invoice_variant, "CANCELLATION_INVOICE"),
    FIELD(invoice_storno_mode, "CORRECTION"),
    FIELD(service_period_end, "2025-03-06", Kept::not_in_presets),
    FIELD(invoice_customer_no),
    FIELD(invoice_note),
    FIELD(einvoice_note, nullptr, Kept::not_in_presets),
    FIELD(invoice_preceding_number, nullptr, Kept::not_in_presets),
    FIELD(invoice_preceding_date, "2025-02-07", Kept::not_in_presets),
    FIELD(tax_procedure, "REVERSE_CHARGE"),
    FIELD(tax_rep_name),
    FIELD(tax_rep_vat_id),
    FIELD(tax_rep_tax_id),
    FIELD(tax_rep_street),
    FIELD(tax_rep_zip),
    FIELD(tax_rep_city),
    FIELD(tax_rep_country, "AT"),
    FIELD(buyer_ref),
    FIELD(buyer_kind),
    FIELD(project_ref),
    FIELD(contract_ref),
    FIELD(po_ref),
    FIELD(so_ref),
    FIELD(tool_number),
    FIELD(source_offer, nullptr, Kept::not_in_presets),
    FIELD(source_oc, nullptr, Kept::not_in_presets),
    FIELD(source_invoice, nullptr, Kept::not_in_presets),
    FIELD(payment_method, "59 - SEPA-Lastschrift"),
    FIELD(iban),
    FIELD(bic),
    FIELD(payment_account_holder),
    FIELD(payment_means_text),
    FIELD(payment_remittance_info),
    FIELD(payment_terms_code),
    FIELD(payment_terms_text),
    FIELD(payment_debit_iban),
    FIELD(payment_mandate_id),
    FIELD(payment_creditor_id),
    FIELD(payment_card_pan, "1234"),
    FIELD(payment_card_holder),
    FIELD(del_loc_id),
    FIELD(del_location_id_scheme),
    FIELD(del_name),
    FIELD(del_street),
    FIELD(del_house_no),
    FIELD(del_zip),
    FIELD(del_city),
    FIELD(del_country, "CH"),
    FIELD(del_date, "2025-03-05", Kept::not_in_presets),
    FIELD(del_carrier_name),
    FIELD(del_tracking_no, nullptr, Kept::not_in_presets),
    FIELD(terms_delivery),
    FIELD(terms_incoterms),
    FIELD(terms_warranty),
    FIELD(terms_payment_days),
    FIELD(terms_payment_method),
    FIELD(terms_payment_advance_percent, "12.5"),
    FIELD(text_intro),
    FIELD(text_payment),
    FIELD(text_footer, "Erste Zeile\nzweite Zeile"),
    FIELD(text_reversecharge),
    FIELD(text_exportnote),
    FIELD(text_notes),
    FIELD(language, "en"),
    FIELD(attachments_mode, "MERGE"),
    FIELD(excel_spec_path),
};

#undef FIELD

// Fills a position with a value in each of several fields. 48.5 × 2.25 is 109.125, so the rounding
// of a line is tested along with the rest.
PositionRow table_for(const char* description)
{
    PositionRow row;
    row.description = description;
    row.unit = "Std";
    row.unit_code = "HUR";
    row.unit_price = 48.5;
    row.quantity = 2.25;
    row.tax_rate = 7.0;
    row.project_ref = "P-1";
    row.period_start = "2025-03-01";
    row.period_end = "2025-03-02";
    row.notes = "vorsichtig";
    row.product_code = "T-100";
    return row;
}

EditorForm filled_form()
{
    EditorForm form;
    // A text without a value of its own contains the member's name. As these texts differ, a value
    // that was loaded into the wrong field is noticed and not just a missing one.
    for (const auto& field : INVOICE_FORM)
        form.*field.member = field.value ? field.value : std::string("Wert ") + field.name;
    auto exempt = table_for("Beratung\nin zwei Zeilen");
    // The category comes first and the reason and code after it, so nothing that set_vat_category
    // does to the row can replace them.
    set_vat_category(exempt, "AE");
    exempt.exempt_reason = "Steuerschuld des Empfängers";
    exempt.exempt_code = "VATEX-EU-AE";
    form.positions = {table_for("Esstisch"), exempt};
    // The discount is a percentage with an amount of 0, the freight below a fixed amount with 0 %,
    // so both ways of stating an adjustment make the trip. The positions have two tax treatments,
    // yet the discount must be loaded as this one entry.
    form.allowances = Json::array({{{"reason_code", "95"}, {"reason", "Treue"}, {"amount", 0.0},
        {"percent", 3.0}, {"tax_category_code", "S"}, {"tax_rate", 7.0}, {"type", "ALLOWANCE"}}});
    form.charges = Json::array({{{"reason_code", "FC"}, {"reason", "Fracht"}, {"amount", 12.5},
        {"percent", 0.0}, {"tax_category_code", "S"}, {"tax_rate", 19.0}, {"type", "CHARGE"}}});
    // The first row has all its amounts, the second just a gross. Both must come back unchanged,
    // the empty texts included.
    form.prepay_rows = {{"Anzahlung", "M1", "AR-1", "2025-01-05", "19.0", "100,00", "19,00", "119,00", "CHF"},
        {"Bar gezahlt", "M2", "", "", "", "", "", "50,00", "CHF"}};
    form.attachments_list = Json::array({{{"filename", "Plan.pdf"}, {"mime", "application/pdf"},
        {"hash", "ab"}, {"rel_path", "document_attachments/Plan.pdf"}}});
    form.has_excel_spec = true;
    return form;
}

PartyForms filled_parties()
{
    PartyForms parties;
    // These loops fill whatever the field tables list, so a field added there is covered without a
    // change here. The lines after them overwrite the entries that need a real code or have to
    // agree with each other, so they must stay behind the loops.
    for (const auto& field : parties::CUSTOMER_FIELDS)
        parties.buyer.*field.member = std::string("Kunde ") + field.key;
    for (const auto& field : parties::COMPANY_FIELDS)
        parties.company.*field.member = std::string("Firma ") + field.key;
    parties.buyer.country_code = "AT";
    parties.company.country_code = "CH";
    parties.buyer.endpoint_scheme = "0204";
    parties.company.endpoint_scheme = "9930";
    parties.company.logo_path = "assets/logos/Lang.png";
    parties.selected_customer = parties.buyer.name;
    parties.seller_profile = parties.active_company_profile_label = "Werkstatt";
    parties.active_company_profile_id = "7";
    return parties;
}

// Compares the listed texts, except that fields of the skipped group must hold the value of an
// untouched form. A preset that wrongly brought a due date would fail there. Of the attachments
// just the number is compared.
void expect_equal(const EditorForm& loaded, const EditorForm& form, Kept skipped)
{
    for (const auto& field : INVOICE_FORM)
        if (field.kept != skipped) {
            EXPECT_EQ(loaded.*field.member, form.*field.member) << field.name;
        } else {
            EXPECT_EQ(loaded.*field.member, EditorForm().*field.member) << field.name;
        }
    EXPECT_EQ(loaded.attachments_list.size(), form.attachments_list.size());
    EXPECT_EQ(loaded.has_excel_spec, form.has_excel_spec);
}

}

class FormRoundTrip : public ::testing::Test {
protected:
    Json saved(const EditorForm& form, const PartyForms& parties)
    {
        // The settings name EUR and EN while the filled form says CHF and en. The form's own
        // values have to win, or the comparison after loading fails.
        const FormSource source(form, parties, [] { return Json{{"pdf_lang", "EN"}, {"currency", "EUR"}}; });
        const auto build = SnapshotService(source).build_snapshot_from_ui(form.current_doc_type);
        EXPECT_EQ(build.error, "");
        return build.snapshot;
    }

    // GoogleTest makes a new fixture for each test, so each one also gets its own application
    // data.
    test::TemporaryAppData data_;
};

TEST_F(FormRoundTrip, EveryFieldSurvivesSavingAndLoading)
{
    const auto form = filled_form();
    const auto parties = filled_parties();
    const auto snapshot = saved(form, parties);
    auto load = load_form(snapshot);
    ASSERT_TRUE(load.ok()) << load.error;
    expect_equal(load.form, form, Kept::nowhere);
    EXPECT_EQ(load.form.prepay_rows, form.prepay_rows);
    // Row by row, so that a failure prints the record of the position concerned.
    for (size_t i = 0; i < form.positions.size(); ++i)
        EXPECT_EQ(load.form.positions[i], form.positions[i]) << position_record(load.form.positions[i]);
    EXPECT_EQ(load.form.allowances, form.allowances) << load.form.allowances;
    EXPECT_EQ(load.form.charges, form.charges) << load.form.charges;
    // The company's logo path is left out of the comparison: it is set to the expected value
    // before the two companies are compared as a whole.
    load.parties.company.logo_path = parties.company.logo_path;
    EXPECT_EQ(load.parties.buyer, parties.buyer);
    EXPECT_EQ(load.parties.company, parties.company);
    EXPECT_EQ(load.parties.selected_customer, parties.selected_customer);
    EXPECT_EQ(load.parties.seller_profile, parties.seller_profile);
    EXPECT_EQ(load.parties.active_company_profile_id, parties.active_company_profile_id);
    // The document's number also becomes its id in the form.
    EXPECT_EQ(load.form.current_doc_id, "RE-2025-7");
    EXPECT_EQ(load.form.last_saved_snapshot_id, text_at(snapshot, "meta.snapshot_id"));

    // Saving the loaded form again gives a new snapshot id but the same content. Amounts that were
    // rounded a second time or a discount that was split again would show in these blocks.
    auto again = saved(load.form, load.parties);
    EXPECT_NE(text_at(again, "meta.snapshot_id"), text_at(snapshot, "meta.snapshot_id"));
    for (const auto* block :
        {"lines", "amounts", "allowances", "charges", "prepayments", "seller", "buyer", "payment"})
        EXPECT_EQ(again[block], snapshot[block]) << block;
}

TEST_F(FormRoundTrip, EveryFieldButTheDocumentsOwnSurvivesAPreset)
{
    const auto form = filled_form();
    EditorForm loaded;
    // The preset goes into an untouched form, so whatever it leaves out must still have its
    // default afterwards.
    load_preset_data(collect_preset_data(form, filled_parties()), loaded);
    expect_equal(loaded, form, Kept::not_in_presets);
    EXPECT_TRUE(loaded.prepay_rows.empty()) << "what was paid on one invoice is deducted once";
}

TEST_F(FormRoundTrip, ACopyLeavesTheDocumentsOwnValuesBehind)
{
    auto copy = saved(filled_form(), filled_parties());
    // begin_draft changes the saved JSON in place, so the form is loaded from it afterwards.
    begin_draft(copy);
    const auto loaded = load_form(copy).form;
    // The check works in both directions: a text owned by the document or the job must be empty,
    // and any other must still be there. That relies on filled_form having filled them; a new
    // entry in these tables that stays empty there fails here unless its owner is one of those
    // two.
    const auto walk = [&](const auto& fields) {
        for (const auto& [member, path, owner] : fields)
            EXPECT_EQ((loaded.*member).empty(), owner == Owner::document || owner == Owner::job) << path;
    };
    walk(COMMON_FIELDS);
    walk(INVOICE_FIELDS);
}

TEST_F(FormRoundTrip, AnIssuedInvoiceStaysIssuedWhereverItsStatusStands)
{
    for (const auto* block : {"meta", "doc"}) {
        // The status stands in just one of the two blocks, and either has to be enough for the
        // invoice not to turn into a draft.
        const Json invoice = {{block, {{"status", "FINAL"}}}};
        EXPECT_EQ(load_form(invoice).form.status, "FINAL") << block;
    }
}

TEST_F(FormRoundTrip, SavedDocumentCarriesStatusTotalsAndDates)
{
    auto parties = filled_parties();
    const auto invoice = saved(filled_form(), parties);
    // The same status is written in four places and the due date in five. They have to agree,
    // whichever of them a reader takes.
    for (const auto* path : {"status", "meta.status", "doc.status", "invoice.status"})
        EXPECT_EQ(text_at(invoice, path), "FINAL") << path;
    for (const auto* path : {"invoice.due_date", "payment.due_date", "doc.due_date", "due_date", "dates.due"})
        EXPECT_EQ(text_at(invoice, path), "2025-03-21") << path;
    EXPECT_EQ(text_at(invoice, "doc.thread_id"), text_at(invoice, "thread_id"));
    // The id of the active company profile becomes the mandant_id.
    EXPECT_EQ(text_at(invoice, "doc.mandant_id"), "7");
    EXPECT_EQ(text_at(invoice, "doc.lang"), "en");
    // 109.12 at 7 % and 109.12 reverse charge, less 3 % of each, plus 12.50 freight at 19 %
    EXPECT_EQ(number_at(invoice, "amounts.line_net"), 218.24);
    // Each line is rounded before adding, which gives 218.24 and not 218.25. Less 3.27 twice and
    // plus 12.50 the net is 224.20. The tax is 105.85 × 7 % = 7.41 and 12.50 × 19 % = 2.38,
    // together 233.99.
    EXPECT_EQ(number_at(invoice, "amounts.total_gross"), 233.99);
    EXPECT_EQ(invoice["tax_breakdowns"], invoice["amounts"]["tax_breakdown"]);
    // The count is exact, so another entry in meta has to be entered here too.
    EXPECT_TRUE(invoice["meta"].size() == 7) << invoice["meta"];

    // The positions keep their rate of 7 %; the company's flag alone must bring the tax to zero.
    parties.company.small_business = true;
    const auto without_tax = saved(filled_form(), parties);
    EXPECT_EQ(number_at(without_tax, "amounts.tax_total"), 0.0);
}

TEST_F(FormRoundTrip, AnOlderDocumentSaysTheSameUntilSomebodySwitches)
{
    auto form = filled_form();
    form.buyer_kind.clear();
    // An empty buyer_kind is not written at all, not even as an empty text, so the reference block
    // gets no new key.
    EXPECT_FALSE(saved(form, filled_parties())["reference"].contains("buyer_kind"));
}

TEST_F(FormRoundTrip, OfferKeepsItsValidityAndNothingOfAnInvoice)
{
    auto form = filled_form();
    form.current_doc_type = "OFFER";
    // Typed in the German way, the date is stored in ISO form and loaded in that form.
    form.valid_until = "30.4.2025";
    const auto offer = saved(form, filled_parties());
    // The form still holds the invoice's values, such as its variant, but the type of the document
    // decides which blocks are written.
    EXPECT_FALSE(offer.contains("invoice") || offer.contains("oc"));
    EXPECT_EQ(text_at(offer, "dates.valid_until"), "2025-04-30");
    EXPECT_EQ(load_form(offer).form.valid_until, "2025-04-30");
    EXPECT_EQ(load_form(offer).form.service_date, form.service_date);
}

TEST_F(FormRoundTrip, RowsNeverFilledInAreNoPositions)
{
    auto form = filled_form();
    // The filled rows are copied before a blank one is put in front and another behind. After
    // loading just the filled ones may be left, in their old order.
    const auto positions = form.positions;
    form.positions.insert(form.positions.begin(), PositionRow());
    form.positions.emplace_back();
    EXPECT_EQ(load_form(saved(form, filled_parties())).form.positions, positions);
}

TEST_F(FormRoundTrip, FailedSourceGivesNoSnapshot)
{
    const EditorForm form;
    const PartyForms parties;
    // The lambda does nothing but throw, so its return type has to be named: it would otherwise be
    // void and not fit a function that returns Json.
    const FormSource source(
        form, parties, []() -> Json { throw std::runtime_error("Einstellungen fehlen"); });
    const auto build = SnapshotService(source).build_snapshot_from_ui("INVOICE");
    // The exception must end up as an error in the result and not reach the caller, and the
    // snapshot must be null instead of partly filled.
    EXPECT_FALSE(build.ok());
    EXPECT_TRUE(build.snapshot.is_null());
}

}
