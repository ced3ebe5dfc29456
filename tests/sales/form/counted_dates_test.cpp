/*
 * Plays an editor session against CountedDates, which is built from a form as it was opened and
 * then told of changes. A test edits the form and calls follow, or take_terms after a preset, and
 * the due date, the validity date and the wording of the payment terms are adjusted in the form
 * itself. The object remembers what it saw, so each scenario needs its own, and the order of edits
 * and calls matters. Days are counted from today.
 */
#include "sales/form/counted_dates.h"

#include "sales/rules/payment_term.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

std::string in_days(int days)
{
    return to_iso(add_days(today(), days));
}

EditorForm invoice(int date, int due, const std::string& terms = {})
{
    EditorForm form;
    form.doc_date = in_days(date);
    form.due_date = form.valid_until = in_days(due);
    form.payment_terms_text = terms;
    return form;
}

}

TEST(CountedDates, LeaveAsManyDaysAsBefore)
{
    // The first five rows fit one rule: the days between the old date and the due date are counted
    // from the new date, but from no earlier than the old date or today, whichever comes first. So
    // −11 to 3 is 14 days, and dated back to −20 it starts at −11 and ends at 3 again. A span of
    // 31 days moves along, one of 32 stays, and so does a due date before the document's date.
    const struct {
        int date, due; // as the document was opened
        int later; // its new date
        int then_due;
        const char* why;
    } cases[] = {
        {-11, 3, 0, 14, "a draft that has waited"},
        {-11, 3, -20, 3, "dated back: he gets it no earlier"},
        {0, 14, -20, 14, "the same of a new one"},
        {30, 44, 0, 14, "written for next month, and sent today"},
        {30, 44, -5, 14, "and dated back"},
        {0, 31, 1, 32, "a month"},
        {0, 32, 1, 32, "a day that was agreed on"},
        {0, -1, 5, -1, "a fault that is told before it leaves the house"},
    };
    for (const auto& [date, due, later, then_due, why] : cases) {
        auto form = invoice(date, due);
        const auto before = form;
        CountedDates dates(form);
        // Follow runs on unfinished input too, as it would while somebody types. The number of
        // days must outlast these texts, or the full date that comes next would be counted from a
        // wrong start.
        for (const auto* half_typed : {"", "2", "1.2.20", "2026-02-3"}) {
            form.doc_date = half_typed;
            dates.follow(form);
        }
        form.doc_date = in_days(later);
        dates.follow(form);
        EXPECT_EQ(form.due_date, in_days(then_due)) << why;
        EXPECT_EQ(form.valid_until, in_days(then_due)) << why;
        // With the old date back, the whole form must equal the one it started from, so nothing
        // may drift by going there and back.
        form.doc_date = before.doc_date;
        dates.follow(form);
        EXPECT_EQ(form, before) << why;
    }
}

TEST(CountedDates, LeaveWhatSomebodyHasTyped)
{
    auto form = invoice(0, 14);
    CountedDates dates(form);
    form.due_date = in_days(20);
    // The typed due date is followed before the document's date changes, and from then on it is
    // fixed. valid_until was not touched and still moves with the date: 14 + 10 = 24.
    dates.follow(form);
    form.doc_date = in_days(10);
    dates.follow(form);
    EXPECT_EQ(form.due_date, in_days(20));
    EXPECT_EQ(form.valid_until, in_days(24));
}

TEST(CountedDates, FollowTheTermThatIsTypedIntoAnInvoice)
{
    // The form is taken by value, so each call starts afresh. A typed_due of 0 means that nobody
    // typed a due date. Without one the term of 30 days counts from the new date: 5 + 30 = 35. An
    // offer ignores the term and keeps its 14 days: 5 + 14 = 19.
    const auto due = [](EditorForm form, int typed_due) {
        CountedDates dates(form);
        if (typed_due > 0)
            form.due_date = in_days(typed_due);
        for (const auto* half_typed : {"3", "30", "30 T", "30 Tage"}) {
            form.terms_payment_days = half_typed;
            dates.follow(form);
        }
        form.doc_date = in_days(5);
        dates.follow(form);
        return form.due_date;
    };
    EXPECT_EQ(due(invoice(0, 14), 0), in_days(35));
    EXPECT_EQ(due(invoice(0, 14), 20), in_days(20)) << "typed";
    auto offer = invoice(0, 14);
    offer.current_doc_type = "OFFER";
    EXPECT_EQ(due(offer, 0), in_days(19)) << "it speaks of the invoice to come";
}

TEST(CountedDates, AreTheUsualOnesAgainWithoutATerm)
{
    const auto without_term = [](EditorForm form, std::initializer_list<const char*> typed) {
        CountedDates dates(form);
        for (const auto* half_typed : typed) {
            form.terms_payment_days = half_typed;
            dates.follow(form);
        }
        return form.due_date;
    };
    // The 10 days found on opening come back when the term is emptied. A form opened with a term
    // has no such days to return to, so the last counted 3 stay unless usual_due_days gives a
    // number. Without a due date at the start, none is there at the end.
    EXPECT_EQ(without_term(invoice(0, 10), {"3", "30", "3", ""}), in_days(10));
    auto saved = invoice(0, 30);
    saved.terms_payment_days = "30";
    EXPECT_EQ(without_term(saved, {"3", ""}), in_days(3)) << "nobody knows them";
    saved.usual_due_days = 14;
    EXPECT_EQ(without_term(saved, {"3", ""}), in_days(14));
    auto undated = invoice(0, 14);
    undated.due_date.clear();
    EXPECT_EQ(without_term(undated, {"3", ""}), "");

    auto form = invoice(0, 14);
    CountedDates dates(form);
    // Both rounds share one CountedDates, so the second shows that the 14 days are still known
    // after a preset had set 7.
    for (const auto& [terms, due] : {std::pair("Zahlbar innerhalb 7 Tagen ohne Abzug", 7), {"", 14}}) {
        form.payment_terms_text = terms;
        dates.take_terms(form);
        EXPECT_EQ(form.due_date, in_days(due)) << "the one preset, then another";
    }
}

TEST(CountedDates, AreNamedInTheTermsUntilSomebodyChangesThem)
{
    const auto named_when_due_in = [](EditorForm form, int days) {
        CountedDates dates(form);
        // A due date on the document's own day and one before it are passed on the way. The
        // wording must still be recognised as the counted one afterwards.
        for (const auto due : {0, -1, days}) { // typed and corrected
            form.due_date = in_days(due);
            dates.follow(form);
        }
        return form.payment_terms_text;
    };
    const std::string discount = "#SKONTO#TAGE=7#PROZENT=2.00#\n";
    // Just the sentence that names the days is exchanged; the line with the cash discount stays. A
    // text that names 10 days while the due date is 14 days away does not match and is left alone.
    EXPECT_EQ(named_when_due_in(invoice(0, 14, discount + net_terms(14)), 30), discount + net_terms(30));
    EXPECT_EQ(named_when_due_in(invoice(0, 14, net_terms(10)), 30), net_terms(10)) << "typed";
    auto offer = invoice(0, 14, net_terms(14));
    offer.current_doc_type = "OFFER";
    EXPECT_EQ(named_when_due_in(offer, 30), net_terms(14)) << "it speaks of the invoice to come";
    auto copy = invoice(0, 14, net_terms(14));
    copy.doc_date = copy.due_date = "";
    EXPECT_EQ(named_when_due_in(copy, 30), net_terms(30));

    // 60 days are beyond the 31 that move by themselves, but here the terms name them, so the due
    // date goes along: 10 + 60 = 70.
    auto form = invoice(0, 60, net_terms(60));
    CountedDates dates(form);
    form.doc_date = in_days(10);
    dates.follow(form);
    EXPECT_EQ(form.due_date, in_days(70)) << "a term, however long";

    // The preset's text names 14 days. After take_terms and follow it must name the 60 that lie
    // between day 10 and day 70.
    form.payment_terms_text = net_terms(14);
    dates.take_terms(form);
    dates.follow(form);
    EXPECT_EQ(form.payment_terms_text, net_terms(60)) << "from a preset";
}

}
