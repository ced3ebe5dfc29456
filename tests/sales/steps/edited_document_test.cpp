/*
 * Drives one EditedDocument through the moves a user makes in the editor: beginning or opening a
 * form, saving, changing type or customer, and naming the invoice that a correction refers to. The
 * document keeps the form and its saved state, while the repository holds the stored versions
 * against which follow() and follow_named_invoice() compare it. Most tests change something,
 * change it back and then compare the whole form, so that a value wrongly kept or wrongly lost
 * shows up. A form has to be begun or opened before changes to it count.
 */
#include "sales/steps/edited_document.h"

#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/settings/doc_texts.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_export.h"
#include "sales/form/form_presets.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

class EditedDocumentTest : public testing::Test {
protected:
    // As the editor does it, but without one.
    void save(const std::string& status = DocumentStatus::DRAFT)
    {
        // Only type, status and number are stored, and the type is INVOICE whatever the form holds
        // at that moment.
        Json snapshot = {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
            {"doc", {{"document_number", document_.form().doc_number}}}};
        // The receipt of the save goes straight to set_saved(), which is what turns is_saved()
        // true again after a change.
        document_.set_saved(
            repository_->save_document_snapshot(snapshot, {.changes_status = true}), *repository_);
    }
    std::unique_ptr<SalesRepository> another_database(const char* name)
    {
        // A second file in the scratch directory; its schema is created first so that the
        // repository opened on it finds its tables.
        const auto path = data_.scratch() / name;
        database::ensure_schema(path);
        return std::make_unique<SalesRepository>(SalesBinding{.db_path = path});
    }

    // Declared before the repository, so it is built first and destroyed last, and the repository
    // lives entirely within the temporary data.
    test::TemporaryAppData data_;
    std::unique_ptr<SalesRepository> repository_ = std::make_unique<SalesRepository>();
    EditedDocument document_;
};

TEST_F(EditedDocumentTest, IsSavedUntilTheUserChangesIt)
{
    // Without an open form there is nothing to lose, so the mark has no effect. After begin() the
    // document counts as unsaved even though nobody has typed yet.
    document_.mark_changed();
    EXPECT_FALSE(document_.state().dirty) << "nothing is open";
    EditorForm form;
    form.doc_number = "RE-1";
    document_.begin(form);
    EXPECT_FALSE(document_.is_saved());
    save();
    EXPECT_TRUE(document_.is_saved());
    document_.mark_changed();
    EXPECT_FALSE(document_.is_saved());
    EXPECT_FALSE(document_.is_issued());
    // The same save with FINAL makes the document an issued one; the DRAFT save before it did not.
    save(DocumentStatus::FINAL);
    EXPECT_TRUE(document_.is_issued());
}

TEST_F(EditedDocumentTest, FollowsWhatIsStoredAndTakesNothingFromAnotherDatabase)
{
    EditorForm form;
    form.doc_number = "RE-1";
    document_.begin(form);
    save();
    EXPECT_FALSE(document_.follow(*repository_)) << "nothing new";
    auto newer = *repository_->load_document("INVOICE", "RE-1");
    // With its snapshot id emptied the loaded document is stored as a further version, and that is
    // the news which the next follow() reports.
    newer["meta"]["snapshot_id"] = "";
    repository_->save_document_snapshot(newer);
    EXPECT_TRUE(document_.follow(*repository_));
    // From here the form holds unsaved input, so follow() returns nothing rather than replace it.
    document_.mark_changed();
    EXPECT_FALSE(document_.follow(*repository_)) << "what is typed stays";

    save();
    // The other database has an invoice with the same type and number, RE-1. Equal numbers must
    // not be enough to take it for the open document.
    const auto other = another_database("other.db");
    Json namesake = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}}};
    other->save_document_snapshot(namesake);
    other->set_read_only(true);
    EXPECT_FALSE(document_.follow(*other));
    EXPECT_TRUE(document_.is_saved()) << "it may be bound for a moment only";
    // Once the other database can be written to, the document is treated as staying there: nothing
    // is shown from it, but the document id is cleared, so the next save cannot pass for an update
    // of the namesake.
    other->set_read_only(false);
    EXPECT_FALSE(document_.follow(*other));
    EXPECT_EQ(document_.form().current_doc_id, "") << "it has still to be saved there";
}

// Two people have typed one number, and the other one was at home first.
TEST_F(EditedDocumentTest, FollowsItsOwnVersionToAnotherNumber)
{
    EditorForm form;
    form.doc_number = "RE-1";
    document_.begin(form);
    save();
    // The loaded version keeps its snapshot id here, unlike in the test above, and is stored again
    // under RE-1-2. RE-1 is then taken by the colleague's invoice, so a lookup by the number in
    // the form would show the wrong document.
    auto own = *repository_->load_document("INVOICE", "RE-1");
    repository_->delete_document("INVOICE", "RE-1");
    set_document_number(own, "RE-1-2");
    repository_->save_document_snapshot(own);
    Json colleagues = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}}};
    repository_->save_document_snapshot(colleagues);
    const auto shown = document_.follow(*repository_);
    ASSERT_TRUE(shown);
    EXPECT_EQ(text_at(*shown, "doc.document_number"), "RE-1-2");
}

TEST_F(EditedDocumentTest, ATypeChangedBackGivesTheStoredDocumentBack)
{
    EditorForm form;
    form.current_doc_type = "OFFER";
    form.doc_number = "AN-1";
    form.edit_mode = true;
    // Id, last number and snapshot id together make the form look like one loaded from the store;
    // with status SENT it also counts as issued.
    form.current_doc_id = form.last_saved_doc_number = "AN-1";
    form.last_saved_snapshot_id = "v1";
    form.status = "SENT";
    form.text_intro = "Wie besprochen";
    form.prepay_rows = {{.description = "Bei Auftrag"}};
    document_.open(form, repository_.get());
    const DocTexts texts("de");
    const auto change = [&](const char* type) { document_.change_type(type, {}, texts, true); };
    change("INVOICE");
    EXPECT_FALSE(document_.is_issued());
    EXPECT_TRUE(document_.form().prepay_rows.empty()) << "a plan is no money received";
    EXPECT_NE(document_.form().text_intro, form.text_intro);
    // This row is typed while the document is an invoice. After the way through OC back to OFFER
    // it must be gone and the planned row "Bei Auftrag" be there again, as the comparison of the
    // whole form shows.
    document_.form().prepay_rows = {{.description = "Erhalten"}};
    change("OC");
    change("OFFER");
    EXPECT_EQ(document_.form(), form);
    EXPECT_TRUE(document_.is_issued() && document_.is_saved());
    // Now something is typed in between. The footer survives the way back, and therefore the
    // result can no longer be the offer that was sent.
    change("INVOICE");
    document_.form().text_footer = "Bis bald";
    document_.mark_changed();
    change("OFFER");
    EXPECT_EQ(document_.form().text_footer, "Bis bald");
    EXPECT_FALSE(document_.is_issued()) << "the one that was sent takes nothing any more";

    // The same round trip with a draft and without mark_changed(): the typed footer alone has to
    // make the document unsaved, while the untouched intro returns to the offer's own.
    form.status = "DRAFT";
    document_.open(form, repository_.get());
    change("INVOICE");
    document_.form().text_footer = "Bis bald";
    change("OFFER");
    EXPECT_EQ(document_.form().text_footer, "Bis bald");
    EXPECT_EQ(document_.form().text_intro, form.text_intro);
    EXPECT_FALSE(document_.is_saved());

    change("INVOICE");
    // The payment text is typed, then adjusted to nothing and back to "Bar". Although the last
    // value came from an adjustment, it must still count as the user's and go along to the offer.
    document_.form().text_payment = "Bar";
    for (const char* text : {"", "Bar"}) // while it was a credit note, and since
        document_.adjust_texts([&](EditorForm& adjusted) {
            adjusted.text_payment = text;
            return true;
        });
    change("OFFER");
    EXPECT_EQ(document_.form().text_payment, "Bar");
}

TEST_F(EditedDocumentTest, ADraftOfferThatBecomesAnInvoiceIsDueAsItSays)
{
    // Starting from 2026-03-01: without terms the offer's own due date 2026-03-15 stays, 30 days
    // in the text give 2026-03-31, and "60 Tage" gives 2026-04-30. Terms that name a number of
    // days go before the date in the form.
    const struct {
        const char* days;
        const char* terms;
        const char* due;
    } cases[] = {{"", "", "2026-03-15"}, {"", "Zahlbar innerhalb 30 Tagen ohne Abzug", "2026-03-31"},
        {"60 Tage", "", "2026-04-30"}};
    for (const auto& [days, terms, due] : cases) {
        EditorForm offer;
        offer.current_doc_type = "OFFER";
        offer.current_doc_id = offer.last_saved_snapshot_id = "AN-1";
        offer.doc_date = "2026-03-01";
        offer.due_date = "2026-03-15";
        offer.terms_payment_days = days;
        offer.payment_terms_text = terms;
        document_.open(offer, repository_.get());
        // The second round starts from the form that the first one has restored, so anything left
        // over from the first change would show as a different due date or form.
        for (const bool again : {false, true}) {
            document_.change_type("INVOICE", {}, DocTexts("de"), true);
            EXPECT_EQ(document_.form().due_date, due) << days << terms << again;
            document_.change_type("OFFER", {}, DocTexts("de"), true);
            EXPECT_EQ(document_.form(), offer);
            EXPECT_TRUE(document_.is_saved());
        }
    }
}

// Its day and its payments are those of the invoice that it corrects.
TEST_F(EditedDocumentTest, ACorrectionThatBecomesAConfirmationHasItsOwnDay)
{
    // The stored invoice supplies the service date and the one payment that the correction is
    // expected to take over.
    Json corrected = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
        {"doc", {{"document_number", "RE-1"}}}, {"invoice", {{"service_date", "2026-01-05"}}},
        {"prepayments", {{{"amount_gross", 119}, {"invoice_reference", "AR-1"}}}}};
    repository_->save_document_snapshot(corrected, {.changes_status = true});
    const auto as_new = new_form("INVOICE", true);
    document_.begin(as_new);
    // A reference into the document, so it shows the form as it is after each type change. What is
    // needed for comparison later is therefore copied into correction.
    auto& form = document_.form();
    form.invoice_variant = "CORRECTION_INVOICE";
    form.invoice_preceding_number = "RE-1";
    document_.follow_named_invoice(*repository_, {});
    form.settled_before = {{"paid", 50.0}}; // a save knows
    const auto correction = form;
    // These stop the test when nothing was taken over, because the comparisons further down would
    // then prove nothing.
    ASSERT_EQ(correction.service_date, "2026-01-05");
    ASSERT_EQ(correction.prepay_rows.size(), 1U);

    const auto change = [&](const char* type) { document_.change_type(type, {}, DocTexts("de"), true); };
    change("OC");
    EXPECT_EQ(form.service_date, as_new.service_date);
    EXPECT_TRUE(form.prepay_rows.empty());
    change("INVOICE");
    EXPECT_EQ(form, correction);

    // This time the document is saved before it turns back into an invoice. The named invoice is
    // followed again, and its day and payment have to be back; only these two are compared.
    change("OC");
    form.doc_number = "AB-1";
    save();
    change("INVOICE");
    document_.follow_named_invoice(*repository_, {});
    EXPECT_EQ(form.service_date, correction.service_date);
    EXPECT_EQ(form.prepay_rows, correction.prepay_rows);
}

TEST_F(EditedDocumentTest, ATypeChangedBackBringsNoMoneyOfAnotherCustomer)
{
    EditorForm form;
    form.current_doc_type = "OC";
    form.prepay_rows = {{.description = "Anzahlung"}};
    document_.begin(form);
    PartyForms meier, schulze;
    fill_buyer(meier, {.customer_number = "1", .name = "Meier"});
    fill_buyer(schulze, {.customer_number = "2", .name = "Schulze"});
    const DocTexts texts("de");
    document_.change_type("INVOICE", meier, texts, true);
    // The customer changes while the document is an invoice. The payment set aside from the
    // confirmation was Meier's, so it must not reappear when the type goes back under Schulze.
    document_.change_customer(meier, schulze, Files::go);
    document_.change_type("OC", schulze, texts, true);
    EXPECT_TRUE(document_.form().prepay_rows.empty());

    // The counterpart with one customer throughout: the offer shows no payment, but the
    // confirmation gets its own back.
    document_.begin(form);
    document_.change_type("OFFER", meier, texts, true);
    EXPECT_TRUE(document_.form().prepay_rows.empty()) << "what was received is no plan";
    document_.change_type("OC", meier, texts, true);
    EXPECT_EQ(document_.form().prepay_rows, form.prepay_rows);
}

// A correction has the tax status of the invoice that it corrects, any other document the company's of today.
TEST_F(EditedDocumentTest, PositionsFollowTheTaxStatusThatGoesWithTheType)
{
    for (const bool was_small_business : {true, false}) {
        EditorForm form;
        form.invoice_variant = "CORRECTION_INVOICE";
        form.invoice_preceding_number = "RE-1";
        form.small_business = was_small_business;
        // Relies on a new form having one position already, since front() needs a list that is not
        // empty.
        auto& position = form.positions.front();
        position.description = "Anstrich";
        if (was_small_business)
            apply_smallbusiness_defaults(form);
        else
            position.tax_rate = 7.0;
        document_.begin(form);
        PartyForms today;
        // Today's status is the opposite of the corrected invoice's, so both directions are
        // covered by the loop.
        today.company.small_business = !was_small_business;
        const DocTexts texts("de");
        document_.change_type("OFFER", today, texts, true);
        // A position without tax gives no hint of its regular rate, so the rate is left empty
        // instead of guessed. In the other direction the small business defaults are applied by
        // the caller after the type change.
        if (was_small_business)
            EXPECT_EQ(document_.form().positions.front().tax_rate, std::nullopt)
                << "the user has to say which";
        else
            EXPECT_TRUE(apply_smallbusiness_defaults(document_.form())); // as the window does it
        document_.change_type("INVOICE", today, texts, true);
        EXPECT_EQ(document_.form(), form) << was_small_business;
    }
}

TEST_F(EditedDocumentTest, ACancellationTakesOverWhatItCancels)
{
    // Stores an issued invoice that is either taxed at 19 percent with category S or untaxed with
    // category E, alike in everything else but the number.
    const auto issue = [&](const char* number, bool small_business) {
        Json invoice = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}, {"document_date", "2026-01-07"}}},
            {"invoice", {{"service_date", "2026-01-05"}}},
            {"seller", {{"name", "Nord GmbH"}, {"small_business", small_business}}},
            {"prepayments", {{{"description", "Anzahlung"}, {"amount_gross", 11.9}}}},
            {"lines",
                {{{"description", "Anstrich"}, {"unit_price", 100}, {"tax_rate", small_business ? 0 : 19},
                    {"vat_category", small_business ? "E" : "S"}}}}};
        repository_->save_document_snapshot(invoice);
    };
    issue("RE-1", false);
    issue("RE-2", true);
    EditorForm form;
    form.positions.front().description = "Anstrich";
    form.positions.front().tax_rate = 0.0; // the company is a small business today
    document_.begin(form);
    // Sets variant and number as a user would and then follows. The company passed in is a small
    // business each time, so any other status must come from the named invoice.
    const auto follow = [&](const char* variant, const char* number) {
        document_.form().invoice_variant = variant;
        document_.form().invoice_preceding_number = number;
        return document_.follow_named_invoice(*repository_, {.small_business = true});
    };
    EXPECT_TRUE(follow("CANCELLATION_INVOICE", "RE-1"));
    const auto& now = document_.form();
    EXPECT_EQ(now.small_business, false);
    EXPECT_EQ(now.positions.front().tax_rate, 19.0);
    EXPECT_EQ(now.service_date, "2026-01-05");
    ASSERT_EQ(now.prepay_rows.size(), 1U);
    // Naming the same invoice again is no change: follow() gives false and the payments that were
    // removed are not filled in a second time.
    document_.form().prepay_rows.clear();
    EXPECT_FALSE(follow("CANCELLATION_INVOICE", "RE-1"));
    EXPECT_TRUE(now.prepay_rows.empty()) << "removed by the user";
    follow("CREDIT_NOTE", "RE-2");
    EXPECT_EQ(now.small_business, true);
    // Without a named invoice its values go too: the status becomes open again and the day returns
    // to the empty one that the form began with.
    follow("STANDARD", "");
    EXPECT_EQ(now.small_business, std::nullopt);
    EXPECT_EQ(now.service_date, "");

    // A new form brings a day of its own. It gives way to the invoice's day once a number is named
    // and returns with STANDARD, but the typed 2026-01-20 stays even when RE-1 says 2026-01-05.
    const auto as_new = new_form("INVOICE", true);
    document_.begin(as_new);
    follow("CREDIT_NOTE", "");
    EXPECT_EQ(now.service_date, as_new.service_date);
    follow("CREDIT_NOTE", "RE-2");
    EXPECT_EQ(now.service_date, "2026-01-05") << "nobody has typed today's";
    follow("STANDARD", "");
    EXPECT_EQ(now.service_date, as_new.service_date);
    document_.form().service_date = "2026-01-20";
    follow("CREDIT_NOTE", "RE-1");
    EXPECT_EQ(now.service_date, "2026-01-20");
}

}
