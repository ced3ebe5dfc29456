/*
 * Checks how draft_from_series turns a recurring invoice template into the next draft, and how the
 * series keeps track of what has been billed. The fixture stores one final invoice and a series
 * due today; a test then drafts, issues or deletes documents and reads the next due date back. A
 * draft made with DueCheck::required uses up the period that is due, so later calls in the same
 * test mostly waive the check. The repository and the series work on one database file, through
 * connections of their own.
 */
#include "sales/steps/series_draft.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "parties/customers.h"
#include "sales/document/snapshot_model.h"
#include "sales/facts/replaced_series.h"
#include "sales/files/team_checkout_journal.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace orvedo::sales {

using Outcome = SeriesDraft::Outcome;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

class SeriesDrafting : public testing::Test {
protected:
    // The source gets a prepayment with a date of its own, so that a draft can be shown to drop
    // both. The series starts today, which makes its first period due at once.
    SeriesDrafting()
    {
        auto source = test::sample_invoice();
        source["prepayments"] = {{{"amount", 100}, {"date", "2026-03-01"}}};
        set_status(source, "FINAL");
        repository_.save_document_snapshot(source);
        series_id_ = series_.upsert_series_template({{"source_doc_id", "RE-2026-0148"},
            {"source_doc_number", "RE-2026-0148"}, {"start_date", to_iso(today())}, {"auto_open", true}});
    }

    // Issues an invoice that names another one as its predecessor. It is saved once as it comes
    // and then as FINAL, with the snapshot id it carries after the first save, because a change of
    // status has to say which version it builds on. The intro text is one that must not reach a
    // later draft.
    void issue(const char* number, const char* variant, double price, const char* names = "RE-2026-0148")
    {
        auto paper = test::sample_invoice();
        paper["doc"]["document_number"] = paper["invoice"]["number"] = number;
        paper["invoice"].update({{"invoice_variant", variant}, {"preceding_number", names}});
        paper["lines"] = {{{"name", "Wartung"}, {"quantity", 1}, {"unit_price", price}, {"tax_rate", 19}}};
        paper["amounts"] = {{"total_gross", price * 1.19}};
        paper["texts"]["intro_text"] = "Unsere Rechnung war falsch.";
        repository_.save_document_snapshot(paper, {.based_on = ""});
        set_status(paper, "FINAL");
        repository_.save_document_snapshot(paper, {{}, text_at(paper, "meta.snapshot_id"), true});
    }
    std::string next_due() const
    {
        return text_at(*series_.get_series_template(series_id_), "next_due_date");
    }

    SeriesDraft draft(DueCheck check = DueCheck::required)
    {
        return draft_from_series(repository_, store_, series_id_, check);
    }

    // The order of these members matters: store_ takes its path from repository_, series_ works on
    // store_, and destruction runs the other way round.
    test::TemporaryAppData data_;
    SalesRepository repository_;
    database::SQLiteStore store_{repository_.db_path()};
    Series series_{store_};
    long long series_id_ = 0;
};

TEST_F(SeriesDrafting, TheDraftIsANewDocumentOfToday)
{
    const auto made = draft();
    ASSERT_EQ(made.outcome, Outcome::created) << made.message;
    EXPECT_EQ(made.doc_id, "RE-2026-0148-01");
    EXPECT_TRUE(made.wants_opening);
    const auto stored = *repository_.load_document("INVOICE", made.doc_id);
    EXPECT_EQ(text_at(stored, "meta.status"), "DRAFT");
    EXPECT_EQ(text_at(stored, "doc.document_date"), to_iso(today()));
    // The term is counted from today; the due date of the source is not carried over.
    EXPECT_EQ(text_at(stored, "invoice.due_date"), to_iso(add_days(today(), 14)));
    EXPECT_THAT(list_at(stored, "lines"), SizeIs(4));
    EXPECT_EQ(number_at(stored, "amounts.total_gross"), 4782.14);
    EXPECT_THAT(text_at(stored, "texts.intro_text"), HasSubstr("Öhlenschläger"));
    // Searching the whole serialized document finds a leftover date in whatever field it hides.
    EXPECT_EQ(stored.dump().find("2026-03"), std::string::npos) << "no date of the source";
    EXPECT_THAT(list_at(stored, "prepayments"), SizeIs(0));
}

TEST_F(SeriesDrafting, IsDatedAsACopyWhereItsSourceNamesNoDay)
{
    // This setting applies to invoices whose source agrees on no term: the first case falls due
    // after 7 days. "sofort" is no number of days and leaves the due date empty, and an offer
    // takes 30 days in spite of the setting.
    store_.set_settings({{"due_days", "7"}});
    const struct {
        const char *type, *agreed, *place;
        std::string day;
    } cases[] = {{"INVOICE", "", "invoice.due_date", to_iso(add_days(today(), 7))},
        {"INVOICE", "sofort", "invoice.due_date", ""},
        {"OFFER", "", "offer.valid_until", to_iso(add_days(today(), 30))}};
    for (const auto& [type, agreed, place, day] : cases) {
        // The term is part of the id, as in INVOICE-sofort, so that the two invoice cases do not
        // share a source.
        const auto id = fmt::format("{}-{}", type, agreed);
        Json source = {{"doc_id", id}, {"meta", {{"doc_type", type}}},
            {"doc", {{"document_date", "2026-03-12"}}}, {"terms", {{"payment", {{"days", agreed}}}}}};
        repository_.save_document_snapshot(source, {.based_on = ""});
        series_id_ = series_.upsert_series_template({{"source_doc_type", type}, {"source_doc_id", id}});
        // No start date was given, so the check is waived to get a draft whatever the due date is.
        const auto stored = repository_.load_document(type, draft(DueCheck::waived).doc_id);
        EXPECT_EQ(text_at(stored.value(), place), day) << id;
    }
}

TEST_F(SeriesDrafting, EachPeriodIsBilledOnce)
{
    ASSERT_TRUE(draft().created());
    // The call before has moved the due date on, so a second one on the same day makes nothing.
    EXPECT_EQ(draft().outcome, Outcome::not_due);
    EXPECT_EQ(draft(DueCheck::waived).doc_id, "RE-2026-0148-02");

    auto again = *series_.get_series_template(series_id_);
    // Puts the due date back by hand onto the period that -01 has billed. The date alone would
    // allow a draft; the recorded run has to prevent it.
    again["next_due_date"] = to_iso(today());
    series_.upsert_series_template(again);
    EXPECT_EQ(draft().outcome, Outcome::already_drafted);
    EXPECT_FALSE(repository_.document_exists("INVOICE", "RE-2026-0148-03")) << "no document without its run";
}

// The office drafts the same period meanwhile.
TEST_F(SeriesDrafting, EndsWithAMarkInATeamCheckout)
{
    SalesRepository checkout({.db_path = repository_.db_path(),
        .auth = database::AuthContext{.user_id = "1", .role = "editor"},
        .checkout_journal = std::make_shared<TeamCheckoutJournal>(data_.scratch() / "checkout_state.json")});
    // Both marked drafts use up a stage, so the office goes on with 03 and not with 01.
    for (const char* number : {"RE-2026-0148-01-M", "RE-2026-0148-02-M"})
        EXPECT_EQ(draft_from_series(checkout, store_, series_id_, DueCheck::waived).doc_id, number);
    EXPECT_EQ(draft(DueCheck::waived).doc_id, "RE-2026-0148-03") << "back at the office";
}

// Its copy is all that a restored backup leaves of a draft.
TEST_F(SeriesDrafting, CountsWhatABackupDoesNotKnow)
{
    // None of these is a run: the source itself, the source with a mark but no stage, and a stage
    // of another invoice.
    for (const char* foreign : {"RE-2026-0148", "RE-2026-0148-M", "RE-2026-0149-01"})
        series_.count_as_run("INVOICE", foreign);
    EXPECT_EQ(next_due(), to_iso(today()));
    auto due = next_due();
    for (const char* number : {"RE-2026-0148-01", "RE-2026-0148-02-M"}) {
        series_.count_as_run("INVOICE", number);
        // std::exchange returns the due date of the round before and keeps the present one for the
        // next round, so each number has to move the date further.
        EXPECT_GT(next_due(), std::exchange(due, next_due())) << number;
    }
    // Counting is idempotent: a number that is already a run must not move the date a second time.
    series_.count_as_run("INVOICE", "RE-2026-0148-02-M");
    EXPECT_EQ(next_due(), due) << "once";
}

TEST_F(SeriesDrafting, GoesOnWithWhatStandsOfItsInvoice)
{
    // The correction stands in for the source: 99 plus 19 % tax gives the 117.81 expected below.
    issue("KR-1", "CORRECTION_INVOICE", 99);
    const auto corrected = draft();
    EXPECT_EQ(corrected.doubts, "");
    EXPECT_THAT(corrected.message, HasSubstr("erstellt wie die Korrekturrechnung KR-1."));
    const auto stored = *repository_.load_document("INVOICE", corrected.doc_id);
    EXPECT_EQ(number_at(stored, "amounts.total_gross"), 117.81);
    EXPECT_EQ(text_at(stored, "invoice.invoice_variant"), "STANDARD") << "it corrects nothing";
    // The lines come from the correction, but not its intro text, which speaks of a mistake that
    // the new draft has nothing to do with.
    EXPECT_THAT(text_at(stored, "texts.intro_text"), HasSubstr("Öhlenschläger"));

    // A negative price cannot be the full new bill, so the draft comes with a doubt that names
    // KR-2.
    issue("KR-2", "CORRECTION_INVOICE", -9, "KR-1");
    EXPECT_THAT(draft(DueCheck::waived).doubts, HasSubstr("KR-2"));

    // With the correction cancelled there is nothing left to copy from KR-1, and the message has
    // to offer the first invoice instead.
    issue("ST-1", "CANCELLATION_INVOICE", 99, "KR-1");
    const auto cancelled = draft(DueCheck::waived);
    EXPECT_EQ(cancelled.outcome, Outcome::failed);
    EXPECT_THAT(
        cancelled.message, AllOf(HasSubstr("KR-1 ist storniert"), HasSubstr("Wählen Sie RE-2026-0148 aus")));
}

TEST_F(SeriesDrafting, TellsThatTheLastOneHadAnotherSum)
{
    // Issues a draft with the given total, as if the user had changed the price before sending it.
    const auto finish = [&](const std::string& number, double total) {
        auto paper = *repository_.load_document("INVOICE", number);
        set_path(paper, "amounts.total_gross", total);
        set_status(paper, "FINAL");
        repository_.save_document_snapshot(paper, {{}, text_at(paper, "meta.snapshot_id"), true});
    };
    const auto february = draft().doc_id;
    const auto march = draft(DueCheck::waived);
    // February is still a draft here, so there is no issued sum to compare with.
    EXPECT_THAT(march.message, Not(HasSubstr("zuletzt")));
    finish(february, 5000);
    // The comparison skips March, an untouched draft, and goes back to February's 5,000.00, which
    // differs from the template's 4,782.14.
    const auto april = draft(DueCheck::waived);
    EXPECT_THAT(april.message, HasSubstr("Summe wie in der Vorlage: 4.782,14 EUR, zuletzt: 5.000,00 EUR"))
        << "nobody has touched March's";
    finish(april.doc_id, 4782.14);
    EXPECT_THAT(draft(DueCheck::waived).message, Not(HasSubstr("zuletzt"))) << "the former price again";
}

TEST_F(SeriesDrafting, NamesACustomerWhoWasDeleted)
{
    parties::Customers customers(store_);
    customers.upsert_customer({.customer_number = "10482", .name = "Heimatverein Süderklint e. V."});
    // The customer number links invoice and customer. As long as the customer exists the draft
    // raises no doubt; this call also uses up today's period.
    EXPECT_EQ(draft().doubts, "");
    customers.delete_customer("10482");
    EXPECT_THAT(draft(DueCheck::waived).doubts, HasSubstr("Heimatverein"));
}

// A draft is deleted to make it anew, or by mistake: nobody would notice the gap.
TEST_F(SeriesDrafting, WhoseDraftIsDeletedIsDueAgainForThatDay)
{
    // The same source updates the fixture's series instead of adding one, so series_id_ stays
    // valid.
    series_.upsert_series_template({{"source_doc_id", "RE-2026-0148"}, {"source_doc_number", "RE-2026-0148"},
        {"start_date", "2026-01-31"}});
    for (const char* number : {"RE-2026-0148-01", "RE-2026-0148-02", "RE-2026-0148-03"})
        EXPECT_EQ(draft(DueCheck::waived).doc_id, number);
    // February has no 31st, and the day stays at 28 from then on: after three runs the next is due
    // on 28 April, not on the 30th.
    EXPECT_EQ(next_due(), "2026-04-28");

    // Only asks what a deletion would lead to; the draft is still there for the loop below.
    EXPECT_EQ(due_again_without(repository_, "INVOICE", "RE-2026-0148-02"), parse_date("2026-02-28"));
    // The due date goes to the earliest gap. Deleting 02 opens 28 February, deleting the later 03
    // leaves it there, and deleting 01 takes it back to 31 January.
    for (const auto& [number, due] : {std::pair("RE-2026-0148-02", "2026-02-28"),
             {"RE-2026-0148-03", "2026-02-28"}, {"RE-2026-0148-01", "2026-01-31"}}) {
        delete_draft(repository_, "INVOICE", number);
        EXPECT_EQ(next_due(), due) << number;
    }
    EXPECT_EQ(number_at(*series_.get_series_template(series_id_), "runs_done"), 0);
}

TEST_F(SeriesDrafting, ADraftMadeAnewLeavesTheLaterOnesDone)
{
    const auto first = draft().doc_id;
    draft(DueCheck::waived);
    const auto due = next_due();
    delete_draft(repository_, "INVOICE", first);
    // The deletion has made today due again, so this works without waiving the check. Afterwards
    // the date jumps past the second draft, which still stands, to where it was before.
    EXPECT_TRUE(draft().created());
    EXPECT_EQ(next_due(), due);
}

TEST_F(SeriesDrafting, ARenumberedDraftIsBilledOnce)
{
    const auto made = draft();
    auto renumbered = *repository_.load_document("INVOICE", made.doc_id);
    // The number is kept in three places, and all have to change for the document to count as
    // renumbered.
    for (const auto* path : {"doc_id", "doc.document_number", "invoice.number"})
        set_path(renumbered, path, "RE-2026-0200");
    // Without an id and with an empty based_on it is saved as a new document beside the old one.
    set_path(renumbered, "meta.snapshot_id", "");
    repository_.save_document_snapshot(renumbered, {.based_on = ""});
    EXPECT_FALSE(due_again_without(repository_, "INVOICE", made.doc_id))
        << "nobody is told that it is due again";
    // Both documents now stand for one run. Removing the first leaves the period billed; it is due
    // again after the second has gone too.
    delete_draft(repository_, "INVOICE", made.doc_id);
    EXPECT_GT(next_due(), to_iso(today()));
    delete_draft(repository_, "INVOICE", "RE-2026-0200");
    EXPECT_EQ(next_due(), to_iso(today()));
}

TEST_F(SeriesDrafting, EndsWhereAnotherTakesItsPlace)
{
    const auto is_replaced_by = [&](const std::string& number) {
        return find_replaced_series(repository_, series_, "INVOICE", number).has_value();
    };
    EXPECT_TRUE(is_replaced_by(draft().doc_id));
    auto other = test::sample_invoice();
    set_document_number(other, "RE-2");
    for (const double total : {4782.14, 4300.0, 4999.0}) { // two of a kind, a cheaper one, a new price
        set_path(other, "amounts.total_gross", total);
        repository_.save_document_snapshot(other);
        // Just the higher price for the same buyer counts as a replacement; an equal or lower sum
        // may be an invoice beside the series.
        EXPECT_EQ(is_replaced_by("RE-2"), total == 4999.0);
    }
    // The total is still 4999.0 from the last round, so the other buyer is the reason for the
    // different answer.
    other["buyer"] = {{"name", "Schulze"}, {"customer_number", "K-9"}};
    repository_.save_document_snapshot(other);
    EXPECT_FALSE(is_replaced_by("RE-2"));
}

TEST_F(SeriesDrafting, EndsThoughItsCustomerGotHisFirstNumberSince)
{
    parties::Customers customers(store_);
    parties::Customer customer{
        .name = "F. Harms", .street = "Deichweg", .postcode = "25899", .city = "Emden"};
    // Stores an invoice with the customer's data as they are at the time of the call and returns
    // the source of the series it replaces, or an empty string.
    const auto replaced_by = [&](const std::string& number, double total) {
        auto paper = test::sample_invoice();
        paper["buyer"] = {{"name", customer.name}, {"customer_number", customer.customer_number},
            {"street", customer.street}, {"postcode", customer.postcode}, {"city", customer.city}};
        set_document_number(paper, number);
        set_path(paper, "amounts.total_gross", total);
        repository_.save_document_snapshot(paper, {.based_on = ""});
        const auto series = find_replaced_series(repository_, series_, "INVOICE", number);
        return series ? text_at(*series, "source_doc_id") : "";
    };
    EXPECT_EQ(replaced_by("RE-8", 50), "");
    series_.upsert_series_template({{"source_doc_id", "RE-8"}, {"start_date", to_iso(today())}});
    // K-8 is the first number under this name and address, so the invoice without a number is
    // taken to be his. With K-9 there are two such customers, and the numbers have to keep them
    // apart.
    for (const auto& [number, former] : {std::pair("K-8", "RE-8"), {"K-9", ""}}) { // and his daughter
        customer.customer_number = number;
        customers.upsert_customer(customer);
        EXPECT_EQ(replaced_by(fmt::format("RE-{}", number), 60), former) << number;
    }
}

TEST_F(SeriesDrafting, AMissingSourceIsNotedAndMovesNothingOn)
{
    const auto lost
        = series_.upsert_series_template({{"source_doc_id", "RE-9"}, {"template_label", "Wartung"}});
    const auto made = draft_from_series(repository_, store_, lost);
    EXPECT_EQ(made.outcome, Outcome::failed);
    EXPECT_THAT(made.message, HasSubstr("Wartung"));
    EXPECT_EQ(text_at(*series_.get_series_last_run(lost), "status"), "failed");
    // A failed run is recorded but does not use up the period, so the series is tried again once
    // its source can be found.
    EXPECT_EQ(text_at(*series_.get_series_template(lost), "next_due_date"), to_iso(today()));
}

}
