/*
 * Keeps the due date and the validity of a form in step with its document date by remembering how
 * many days each was counted from it. The constructor takes these counts from the form as it
 * stands; follow compares the form with what is remembered, moves the days and renews the memory.
 * A day moves only while it still equals what the remembered count gives, so a typed one is left
 * alone. One object therefore belongs to one form.
 */
#include "sales/form/counted_dates.h"

#include "foundation/text.h"
#include "sales/rules/payment_term.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

// Without a date it is of today, as saving will have it.
std::optional<Date> date_of(const EditorForm& form)
{
    const auto typed = trimmed(form.doc_date);
    return typed.empty() ? today() : parse_date(typed);
}

// Nothing while a date is being typed.
std::optional<int> days_until(const std::string& day, const EditorForm& form)
{
    const auto from = date_of(form), until = parse_date(trimmed(day));
    if (!from || !until || *until < *from)
        return std::nullopt;
    return static_cast<int>((std::chrono::sys_days(*until) - std::chrono::sys_days(*from)).count());
}

}

CountedDates::CountedDates(const EditorForm& form)
    : date_(date_of(form).value_or(today())), earliest_(std::min(date_, today())),
      named_days_(days_until(form.due_date, form)), agreed_term_(trimmed(form.terms_payment_days))
{
    const auto term = net_days(form.payment_terms_text);
    const auto counted = [&](const std::string& day) {
        constexpr int MONTH = 31;
        const auto days = days_until(day, form);
        // A missing count compares as less than MONTH and is returned as missing. 30 days are kept
        // as they are, 45 only if the terms or the usual term say 45.
        return days <= MONTH || days == term || days == form.usual_due_days ? days : std::nullopt;
    };
    due_days_ = counted(form.due_date);
    valid_days_ = counted(form.valid_until);
    if (agreed_term_.empty())
        days_without_term_ = due_days_;
    else if (form.usual_due_days > 0)
        days_without_term_ = form.usual_due_days;
    if (!named_days_)
        named_days_ = term;
}

void CountedDates::follow(EditorForm& form)
{
    if (const auto date = date_of(form); date && *date != date_) {
        move(form.due_date, due_days_, *date);
        move(form.valid_until, valid_days_, *date);
        // Only after both moves, which recognise a counted day by the old date.
        date_ = *date;
    }
    if (form.current_doc_type != DocumentType::INVOICE) // an offer says what will be agreed
        return;
    if (const auto term = trimmed(form.terms_payment_days); std::exchange(agreed_term_, term) != term)
        take_term(form, term.empty() ? days_without_term_ : days_to_pay(term, 0));
    const auto days = days_until(form.due_date, form);
    if (!days || days == named_days_)
        return;
    // From 14 to 30 days, the wording of net_terms(14) is replaced by that of net_terms(30). A
    // sentence that somebody has rewritten no longer contains it and stays.
    if (named_days_)
        form.payment_terms_text
            = replace_all(form.payment_terms_text, net_terms(*named_days_), net_terms(*days));
    named_days_ = days;
}

void CountedDates::take_terms(EditorForm& form)
{
    named_days_ = net_days(form.payment_terms_text);
    const auto days = typed_net_days(form.payment_terms_text);
    take_term(form, days || !agreed_term_.empty() ? days : days_without_term_);
}

void CountedDates::take_agreed_terms(EditorForm& form)
{
    named_days_ = net_days(form.payment_terms_text);
    const auto days = days_to_pay(form.terms_payment_days, named_days_);
    if (!days)
        return;
    due_days_ = days;
    form.due_date = to_iso(add_days(date_, *days));
}

void CountedDates::take_term(EditorForm& form, const std::optional<int>& days)
{
    const bool is_counted
        = due_days_ && parse_date(trimmed(form.due_date)) == counted_from(date_, *due_days_);
    if (!days || !is_counted)
        return;
    due_days_ = days;
    form.due_date = to_iso(counted_from(date_, *days));
}

void CountedDates::move(std::string& day, const std::optional<int>& days, Date date) const
{
    if (days && parse_date(trimmed(day)) == counted_from(date_, *days))
        day = to_iso(counted_from(date, *days));
}

Date CountedDates::counted_from(Date date, int days) const
{
    // With earliest_ at 1 March and 14 days, a document dated back to 20 February still gives 15
    // March; one dated 5 March gives 19 March.
    return add_days(std::max(date, earliest_), days);
}

}
