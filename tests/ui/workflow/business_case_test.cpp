/*
 * Plays whole jobs through the sales code without any window. A filled form is built into a
 * snapshot, saved in a temporary database and read back; the stored snapshot is then opened as a
 * form again, converted into the next document or rendered as a letter. The tests compare amounts,
 * links and statuses along that path, and check that a later document leaves the earlier ones as
 * they were. The order of saving matters, because a conversion reads its source from the database.
 */
#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/document/snapshot_model.h"
#include "sales/facts/issuing_facts.h"
#include "sales/files/artifact_store.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/snapshot_builder.h"
#include "sales/related/series.h"
#include "sales/steps/follow_up.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::ui {

using sales::EditorForm;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

namespace {

// The price is net and the rate fixed at 19 %, so one piece at 100 comes to 119 gross.
sales::PositionRow position(double quantity, double price)
{
    sales::PositionRow row;
    row.description = "Esstisch";
    row.quantity = quantity;
    row.unit_price = price;
    row.tax_rate = 19.0;
    return row;
}

// One job from the offer to the last paper, as the editor saves and opens it.
class BusinessCase : public testing::Test {
protected:
    BusinessCase()
    {
        parties_.buyer.name = "Sandkamp";
        parties_.company.name = "Tischlerei Lang";
        parties_.company.iban = "DE02120300000000202051";
    }

    // Builds the snapshot from the form, stores it and returns what the database then holds, so
    // that the tests compare the stored document and not the one in memory.
    Json save(const EditorForm& form)
    {
        const sales::FormSource source(form, parties_, [] { return Json::object(); });
        const auto& type = form.current_doc_type;
        auto build = sales::SnapshotService(source).build_snapshot_from_ui(type);
        EXPECT_EQ(build.error, "");
        // The number has to be in the snapshot before it is saved, as the document is looked up by
        // it afterwards.
        sales::set_document_number(build.snapshot, form.doc_number);
        if (!form.workflow_link_context.empty())
            set_path(build.snapshot, "meta.workflow_link_context", form.workflow_link_context);
        // The form's last snapshot id is passed on only for a number already stored. A form opened
        // from RE-1 and saved as ST-1 thus starts a new document instead of claiming to follow a
        // version of RE-1.
        const bool is_known = repository_.document_exists(type, form.doc_number);
        repository_.save_document_snapshot(
            build.snapshot, {type, is_known ? form.last_saved_snapshot_id : std::string()});
        return stored(type, form.doc_number);
    }

    // A missing document gives null, so that a comparison fails instead of an empty optional being
    // read.
    Json stored(const std::string& type, const std::string& number) const
    {
        return repository_.load_document(type, number).value_or(Json());
    }

    EditorForm opened(const Json& snapshot) const
    {
        const auto load = sales::load_form(snapshot);
        EXPECT_EQ(load.error, "");
        return load.form;
    }

    // Takes the form by value: number and status are set on the copy, and the caller can save the
    // same form again under another number.
    Json save_as(EditorForm form, const std::string& number, const std::string& status = "FINAL")
    {
        form.doc_number = number;
        form.status = status;
        return save(form);
    }

    // Does what the editor does for a follow-up: reads the source from the database, makes sure
    // its status allows the step, and opens the result. The new form has to come back as a draft
    // without a number, so the caller must save it under one of its own.
    EditorForm converted(const sales::FollowUp& follow_up) const
    {
        const auto source = stored(follow_up.source_type, follow_up.source_id);
        EXPECT_EQ(sales::conversion_refusal(follow_up, text_at(source, "meta.status")), std::nullopt);
        auto form = opened(sales::build_follow_up(source, follow_up));
        EXPECT_EQ(form.doc_number, "");
        EXPECT_EQ(form.status, "DRAFT");
        return form;
    }

    // The letter is built as JSON, which lets the tests read titles and totals without rendering a
    // PDF.
    static Json letter_of(const Json& invoice)
    {
        return pdf::build_letter(pdf::prepare_for_rendering(invoice, "INVOICE"), pdf::LetterKind::invoice,
            pdf::LetterLanguage("de"));
    }

    // Must stay the first member: it sets up the temporary folders before the repository is
    // created, and goes last.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
    sales::PartyForms parties_;
};

}

TEST_F(BusinessCase, AnOfferBecomesAConfirmationBecomesAnInvoice)
{
    EditorForm form;
    form.current_doc_type = "OFFER";
    form.doc_date = "2026-01-05";
    form.valid_until = "2026-02-05";
    form.positions = {position(10, 120)};
    // 10 × 120 is 1200, and the line's own 10 % brings that to 1080. The document's 5 % is taken
    // from the reduced sum, not from 1200.
    form.positions[0].line_allowances = Json::array({{{"percent", 10}}});
    form.allowances = Json::array({{{"percent", 5}, {"tax_rate", 19}}});
    const auto offer = save_as(form, "AN-1");
    EXPECT_EQ(number_at(offer, "amounts.total_gross"), 1220.94); // 1080 − 54, and 19 %

    const auto confirmation = save_as(converted({"OFFER", "AN-1", "OC"}), "CO-1", "CONFIRMED");
    const auto invoice = save_as(converted({"OC", "CO-1", "INVOICE"}), "RE-1");
    // Compared in full after both conversions, so even a changed status or link inside an earlier
    // snapshot would show.
    EXPECT_EQ(stored("OFFER", "AN-1"), offer);
    EXPECT_EQ(stored("OC", "CO-1"), confirmation);
    for (const auto& document : {confirmation, invoice}) {
        EXPECT_EQ(document["amounts"], offer["amounts"]);
        EXPECT_EQ(text_at(document, "doc.thread_id"), text_at(offer, "doc.thread_id"));
        EXPECT_NE(text_at(document, "meta.snapshot_id"), text_at(offer, "meta.snapshot_id"));
    }
    // The term runs from today and not from the offer's date in January, so the conversion must
    // have dated the invoice anew.
    EXPECT_EQ(text_at(invoice, "invoice.due_date"), to_iso(add_days(today(), 14)));
    EXPECT_THAT(letter_of(invoice).dump(), Not(HasSubstr("Zur Rechnung"))) << "there is none before it";

    struct {
        const char* type;
        const char* number;
        size_t links;
    } documents[] = {{"OFFER", "AN-1", 2}, {"OC", "CO-1", 2}, {"INVOICE", "RE-1", 2}};
    for (const auto& [type, number, links] : documents) {
        // Two links each means that the offer is tied to the invoice as well, not just to the
        // confirmation made from it.
        EXPECT_THAT(repository_.list_document_links(type, number), SizeIs(links)) << number;
        const auto rows = repository_.list_documents(type);
        ASSERT_THAT(rows, SizeIs(1));
        EXPECT_EQ(rows[0].id, number);
        EXPECT_EQ(rows[0].gross, 1220.94);
    }
}

TEST_F(BusinessCase, TheFinalInvoiceAsksForWhatIsLeft)
{
    EditorForm form;
    form.invoice_variant = "DOWN_PAYMENT";
    form.positions = {position(1, 1000)};
    const auto partial = save_as(form, "RE-1");
    EXPECT_EQ(text_at(partial, "invoice.type_code"), "326");

    form.invoice_variant = "FINAL_INVOICE";
    form.positions = {position(1, 3000)};
    // The earlier invoice is entered as net amount and rate in German notation: 1.000,00 at 19 %
    // is 1190 gross.
    form.prepay_rows.emplace_back().invoice_reference = "RE-1";
    form.prepay_rows[0].tax_rate = "19";
    form.prepay_rows[0].amount_net = "1.000,00";
    const auto invoice = save_as(form, "RE-2");
    // The stored total stays at the full 3000 × 1.19 = 3570. Only the letter's last total takes
    // off the 1190 and asks for 2380.
    EXPECT_EQ(number_at(invoice, "amounts.total_gross"), 3570.0);
    const auto letter = letter_of(invoice);
    EXPECT_EQ(letter["title"], "Schlussrechnung RE-2");
    EXPECT_EQ(letter["totals"].back()["amount"], "2.380,00");
}

TEST_F(BusinessCase, AChangedOrderStillHasItsDownPayment)
{
    EditorForm form;
    form.current_doc_type = "OC";
    form.positions = {position(1, 3000)};
    const auto order = save_as(form, "CO-1", "CONFIRMED");
    auto down_payment = converted({"OC", "CO-1", "INVOICE"});
    down_payment.invoice_variant = "DOWN_PAYMENT";
    down_payment.positions = {position(1, 1000)};
    save_as(down_payment, "AR-1");

    // The changed order is a new document made from the old one's template, while the down payment
    // AR-1 was made from CO-1. It must be found by way of CO-2 all the same.
    save_as(opened(sales::SalesRepository::build_template_from_snapshot(order)), "CO-2", "CONFIRMED");
    auto last = converted({"OC", "CO-2", "INVOICE"});
    for (const auto* variant : {"STANDARD", "FINAL_INVOICE"}) {
        last.invoice_variant = variant;
        // The variant serves as the document number too, so each round saves a draft of its own.
        // Both must name AR-1 with its gross amount, 1000 × 1.19 = 1190.
        EXPECT_THAT(sales::facts_before_issuing(repository_, save_as(last, variant, "DRAFT")),
            Contains(HasSubstr("nicht abgezogen werden: AR-1 (1.190,00 EUR)")))
            << variant;
    }
    // Once a standard invoice has been issued for the order, the next draft no longer mentions the
    // down payment. An empty list of facts would pass as well.
    last.invoice_variant = "STANDARD";
    save_as(last, "RE-1");
    EXPECT_THAT(sales::facts_before_issuing(repository_, save_as(last, "RE-2", "DRAFT")),
        Each(Not(HasSubstr("AR-1"))))
        << "it is billed each month";
}

TEST_F(BusinessCase, ACancellationLeavesTheInvoiceAsItIs)
{
    EditorForm form;
    form.positions = {position(2, 50)};
    const auto invoice = save_as(form, "RE-1");
    const auto pdf = data_.scratch() / "RE-1.pdf";
    test::write_text(pdf, "%PDF");
    const auto version = text_at(invoice, "meta.snapshot_id");
    // The PDF is registered for this snapshot's id, which is why the new papers below must not
    // find one under theirs.
    ASSERT_TRUE(sales::register_artifact(version, sales::KIND_PDF, "INVOICE", pdf).ok);

    struct {
        const char* variant;
        const char* number;
        const char* title;
    } papers[] = {
        {"CANCELLATION_INVOICE", "ST-1", "Stornorechnung ST-1"}, {"CREDIT_NOTE", "GU-1", "Gutschrift GU-1"}};
    for (const auto& [variant, number, title] : papers) {
        auto paper = opened(invoice);
        paper.invoice_variant = variant;
        paper.invoice_preceding_number = "RE-1";
        const auto document = save_as(paper, number);
        EXPECT_EQ(text_at(document, "invoice.type_code"), "381");
        EXPECT_EQ(text_at(document, "invoice.preceding_number"), "RE-1");
        // The amounts are taken over with their sign: type code 381 marks the paper as a credit,
        // not a negative total.
        EXPECT_EQ(document["amounts"], invoice["amounts"]);
        EXPECT_FALSE(sales::get_artifact(text_at(document, "meta.snapshot_id"), sales::KIND_PDF));
        const auto letter = letter_of(document);
        EXPECT_EQ(letter["title"], title);
        EXPECT_THAT(letter.dump(), HasSubstr("Zur Rechnung"));
        EXPECT_THAT(list_at(letter, "payment.rows"), IsEmpty()) << "nobody should pay a credit note";
    }
    EXPECT_EQ(stored("INVOICE", "RE-1"), invoice);
    EXPECT_TRUE(sales::get_artifact(version, sales::KIND_PDF));
}

TEST_F(BusinessCase, CopiesStandForThemselves)
{
    EditorForm form;
    form.current_doc_type = "OC";
    form.positions = {position(1, 100)};
    save_as(form, "CO-1", "CONFIRMED");
    const auto invoice = save_as(converted({"OC", "CO-1", "INVOICE"}), "RE-1");

    // A duplicate is stored at once under a number of its own, whereas the template further down
    // is only a form until it is saved.
    const auto copy_id = repository_.duplicate_document("RE-1");
    ASSERT_TRUE(copy_id);
    const auto copy = stored("INVOICE", *copy_id);
    EXPECT_EQ(text_at(copy, "document_number"), *copy_id);
    EXPECT_EQ(text_at(copy, "meta.status"), "DRAFT");

    auto next = opened(sales::SalesRepository::build_template_from_snapshot(invoice));
    EXPECT_EQ(next.doc_number, "") << "the editor generates one only for an empty field";
    EXPECT_EQ(next.current_doc_id, "");
    next.positions[0].quantity = 2;
    const auto second = save_as(next, "RE-2", "DRAFT");
    EXPECT_EQ(number_at(second, "amounts.total_gross"), 238.0);

    EXPECT_EQ(stored("INVOICE", "RE-1"), invoice);
    // The three are RE-1, its duplicate and RE-2.
    EXPECT_THAT(repository_.list_invoices_for_archive(), SizeIs(3));
    EXPECT_THAT(repository_.list_document_links("OC", "CO-1"), SizeIs(1)) << "only RE-1 was made from it";
}

TEST_F(BusinessCase, ASeriesDraftsAnInvoiceForEachPeriod)
{
    EditorForm form;
    form.doc_date = "2026-01-31";
    form.positions = {position(1, 90)};
    const auto source = save_as(form, "RE-1");

    // Opens the same database file as the repository, so the series sees the invoices saved
    // through it. The store has to outlive the series object that uses it.
    const database::SQLiteStore store(repository_.db_path());
    sales::Series all_series(store);
    const auto series
        = all_series.upsert_series_template({{"source_doc_type", "INVOICE"}, {"source_doc_id", "RE-1"},
            {"interval_unit", "month"}, {"interval_value", 1}, {"next_due_date", "2026-02-28"}});
    for (const char* number : {"RE-2", "RE-3"}) {
        // The due date is read again in each round, because registering a run moves it on to the
        // next period.
        const auto due = text_at(*all_series.get_series_template(series), "next_due_date");
        ASSERT_THAT(all_series.list_due_series_templates(5, due), SizeIs(1));
        auto next = opened(sales::SalesRepository::build_template_from_snapshot(source));
        next.doc_date = due;
        const auto drafted = save_as(next, number, "DRAFT");
        EXPECT_EQ(number_at(drafted, "amounts.total_gross"), 107.1);
        // Saving the draft alone doesn't advance the series. Until the run is registered, the same
        // period would still be listed as due.
        all_series.register_series_run(
            series, {.status = "created", .created_doc_type = "INVOICE", .created_doc_id = number});
        EXPECT_THAT(all_series.list_due_series_templates(5, due), IsEmpty())
            << "one document for each period";
    }
    EXPECT_THAT(repository_.list_invoices_for_archive(), SizeIs(3));
    EXPECT_EQ(stored("INVOICE", "RE-1"), source);
}

}
