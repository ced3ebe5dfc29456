/*
 * Checks the German hints that facts_before_issuing gives when an invoice may bill work that
 * another one has billed already. TwinFacts stores and issues invoices for a piano lesson in a
 * temporary database, then asks for the hints on a further form without saving that form.
 * SeriesTwins adds a series in the same database and registers drafts as its runs. The tests look
 * for phrases in the joined hints, and an empty string means there were none.
 */
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/facts/issuing_facts.h"
#include "sales/related/series.h"
#include "sales/steps/change_status.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Two invoices for the same work.
class TwinFacts : public testing::Test {
protected:
    static std::string in_days(int days) { return to_iso(add_days(today(), days)); }

    // Of a lesson that was given today.
    static EditorForm lesson(const std::string& number, double price = 40)
    {
        auto form = test::simple_invoice();
        form.doc_number = number;
        form.doc_date = form.service_date = in_days(0);
        form.due_date = in_days(14);
        form.positions = {test::position("Klavierstunde", 1, price, 0, "Z")};
        return form;
    }
    void save(const EditorForm& form)
    {
        auto document = test::snapshot_of(form, parties_);
        repository_.save_document_snapshot(document, {.based_on = ""});
    }
    void issue(const EditorForm& form)
    {
        // The draft has to be stored first, as change_status finds it by its number and moves it
        // from DRAFT to FINAL.
        save(form);
        change_status(repository_, {"INVOICE", form.doc_number, "DRAFT", "FINAL", {}});
    }
    std::string facts(const EditorForm& form) const
    {
        return join(facts_before_issuing(repository_, test::snapshot_of(form, parties_)), "\n");
    }

    // Members are built in this order and destroyed in reverse, so the temporary data is in place
    // before the repository opens and outlives it.
    test::TemporaryAppData data_;
    SalesRepository repository_;
    PartyForms parties_ = test::two_parties();
};

TEST_F(TwinFacts, WorkThatWasTypedTwiceIsNamedOnceForEachCustomerAndPrice)
{
    issue(lesson("RE-1"));
    EXPECT_THAT(facts(lesson("RE-2")), HasSubstr("mit der Rechnung RE-1 schon berechnet"));
    auto from_order = lesson("RE-2");
    from_order.source_oc = "AB-1";
    EXPECT_THAT(facts(from_order), HasSubstr("mit der Rechnung RE-1 schon berechnet"));
    issue(lesson("RE-2"));
    // Two issued invoices that are alike count as habit, so a third gets no hint. At the price of
    // 50 the two at 40 do not count, and the single RE-3 is named.
    EXPECT_EQ(facts(lesson("RE-3")), "") << "the family has several pupils";
    issue(lesson("RE-3", 50));
    EXPECT_THAT(facts(lesson("RE-4", 50)), HasSubstr("RE-3 schon berechnet"));

    auto cancellation = lesson("ST-1");
    cancellation.invoice_variant = "CANCELLATION_INVOICE";
    cancellation.invoice_preceding_number = "RE-1";
    // Cancelling RE-1 leaves RE-2 as the one invoice at 40, so the hint comes back and names it.
    // The cancellation holds the same lesson but is not counted.
    issue(cancellation);
    EXPECT_THAT(facts(lesson("RE-4")), HasSubstr("RE-2 schon berechnet")) << "RE-1 was wrong";
}

TEST_F(TwinFacts, WorkIsOftenAlike)
{
    issue(lesson("RE-1"));
    // An unchanged RE-2 would get the hint, as the test before shows. Each way alters one
    // circumstance, and that alone must silence it.
    const std::pair<const char*, std::function<void(EditorForm&)>> ways[] = {
        {"the next day", [](EditorForm& form) { form.service_date = in_days(1); }},
        {"for the brother", [](EditorForm& form) { form.positions[0].notes = "Ben"; }},
        {"the brother in the text", [](EditorForm& form) { form.text_intro = "Unterricht für Ben"; }},
        {"in another flat", [](EditorForm& form) { form.del_street = "Gartenweg"; }},
        {"on another order", [](EditorForm& form) { form.po_ref = "4711"; }},
        {"sold in the shop", [](EditorForm& form) { form.payment_method = "10 - Barzahlung"; }},
        {"paid at once", [](EditorForm& form) { test::prepay(form, "40", ""); }},
        {"one more instalment", [](EditorForm& form) { form.due_date = in_days(44); }},
        {"a down payment", [](EditorForm& form) { form.invoice_variant = "DOWN_PAYMENT"; }},
    };
    for (const auto& [what, change] : ways) {
        auto form = lesson("RE-2");
        change(form);
        EXPECT_THAT(facts(form), Not(HasSubstr("schon berechnet"))) << what;
    }
}

class SeriesTwins : public TwinFacts {
protected:
    static EditorForm of_day(const std::string& number, const char* day)
    {
        auto form = lesson(number);
        form.doc_date = form.service_date = form.due_date = day;
        return form;
    }
    void start(const std::string& marked, const char* unit, const char* day)
    {
        // Later calls of drafted use id_, so start has to come first, and starting again switches
        // to the new series.
        id_ = series_.upsert_series_template(
            {{"source_doc_id", marked}, {"start_date", day}, {"interval_unit", unit}});
    }
    EditorForm drafted(const std::string& number, const char* day)
    {
        series_.register_series_run(
            id_, {.status = "created", .created_doc_type = "INVOICE", .created_doc_id = number});
        save(of_day(number, day));
        return of_day(number, day);
    }

    // store_ needs the path of the base class's repository_ and series_ needs store_, so their
    // order must stay.
    const database::SQLiteStore store_{repository_.db_path()};
    Series series_{store_};
    long long id_ = 0;
};

TEST_F(SeriesTwins, ASeriesMayBeginOnTheDayOfTheInvoiceThatWasMarkedForIt)
{
    start("RE-1", "month", "2026-03-02");
    save(of_day("RE-1", "2026-03-02"));
    auto first = drafted("RE-1-01", "2026-03-05");
    const auto second = drafted("RE-1-02", "2026-04-02");
    EXPECT_THAT(facts(first), Not(HasSubstr("Serie"))) << "the other one is a draft";
    change_status(repository_, {"INVOICE", "RE-1", "DRAFT", "FINAL", {}});
    EXPECT_THAT(facts(first),
        AllOf(HasSubstr("für diese Zeit schon die Rechnung RE-1 ausgestellt"), HasSubstr("im Dashboard")));
    EXPECT_THAT(facts(second), Not(HasSubstr("Serie"))) << "the next month";
    // Just the service date moves to February while the document date stays on 5 March, so it is
    // the service date that decides.
    first.service_date = "2026-02-27";
    EXPECT_THAT(facts(first), Not(HasSubstr("Serie"))) << "the month before";
}

TEST_F(SeriesTwins, TheInvoiceThatWasMarkedIsNoDraftToDelete)
{
    start("RE-1", "month", "2026-03-02");
    save(of_day("RE-1", "2026-03-02"));
    drafted("RE-1-01", "2026-03-02");
    change_status(repository_, {"INVOICE", "RE-1-01", "DRAFT", "FINAL", {}});
    EXPECT_THAT(facts(of_day("RE-1", "2026-03-02")), HasSubstr("Sie ist die Vorlage der Serie"));
}

TEST_F(SeriesTwins, ASeriesMakesUpForItsPauseAndBillsItOnlyWhenItsTimeIsNamed)
{
    // The hint is expected where both drafts and both service dates fall on one day. 1 and 28
    // February share a month, and 2 and 8 March share a week from Monday to Sunday, yet neither
    // pair is named. A service date in an earlier period also silences it.
    struct {
        const char* what;
        const char* unit;
        const char* drafted;
        const char* next_drafted;
        const char* next_service;
        bool is_named;
    } cases[] = {
        {"the pause", "month", "2026-05-04", "2026-05-04", "2026-05-04", true},
        {"a month that was forgotten", "month", "2026-05-04", "2026-05-04", "2026-04-04", false},
        {"one day late, and the next one on time", "month", "2026-02-01", "2026-02-28", "2026-02-28", false},
        {"the same by the week", "week", "2026-03-02", "2026-03-08", "2026-03-08", false},
        {"two weeks at once", "week", "2026-03-09", "2026-03-09", "2026-03-02", false},
    };
    int count = 0;
    for (const auto& [what, unit, day, next_day, next_service, is_named] : cases) {
        // Each case gets its own numbers and series, such as RE-1-01 and RE-1-02 for the first, so
        // that cases sharing one database do not meet.
        const auto marked = fmt::format("RE-{}", ++count);
        start(marked, unit, "2026-01-31");
        drafted(marked + "-01", day);
        change_status(repository_, {"INVOICE", marked + "-01", "DRAFT", "FINAL", {}});
        auto next = drafted(marked + "-02", next_day);
        next.service_date = next_service;
        EXPECT_EQ(facts(next).find("Aus derselben Serie") != std::string::npos, is_named) << what;
    }
}

}
