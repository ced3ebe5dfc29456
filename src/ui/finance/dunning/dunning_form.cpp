/*
 * Translates between dunning settings, the texts of the dialog and the terms of a letter.
 * form_for_stage turns the defaults of a stage into texts, and read_form parses such texts back,
 * adds up the claims and names the fields it could not read. Neither keeps any state, so the same
 * input with the same day gives the same result.
 */
#include "ui/finance/dunning/dunning_form.h"

#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

namespace orvedo::ui {

namespace {

using finance::InterestMode;

// An empty field asks for nothing.
std::optional<Decimal> not_negative(std::optional<double> number, const std::string& text)
{
    if (trimmed(text).empty())
        return Decimal();
    // "-5" and unreadable text both end as nullopt, which read_form reports as a wrong field.
    return number && *number >= 0 ? std::optional(Decimal::from_double(*number)) : std::nullopt;
}

}

DunningForm form_for_stage(const finance::DunningSettings& settings, int stage, const std::string& language,
    Date today, const Decimal& paid)
{
    const auto& defaults = settings.of(stage);
    DunningForm form{.stage = stage,
        .deadline = to_german(add_days(today, defaults.deadline_days)),
        .fee = defaults.fee.to_fixed(2),
        .interest = "0.00",
        .intro_text = text_or(defaults.intro_text, finance::default_dunning_intro(stage, language, paid)),
        .closing_text = text_or(defaults.closing_text, finance::default_dunning_closing(language))};
    // Any mode not matched here stays off with "0.00". That includes the amount mode when the
    // settings do not allow it.
    if (settings.interest_mode == InterestMode::annual_rate) {
        form.interest_mode = InterestMode::annual_rate;
        form.interest = settings.interest_rate.to_fixed(2);
    } else if (settings.interest_mode == InterestMode::amount && settings.allow_interest_amount)
        form.interest_mode = InterestMode::amount;
    return form;
}

DunningTerms read_form(
    const DunningForm& form, const Decimal& open_amount, const std::string& due_date, Date today)
{
    DunningTerms result;
    auto& terms = result.terms;
    terms.stage = form.stage;
    terms.interest_mode = form.interest_mode;
    // An intro of blanks leaves the default of terms.intro_text in place, whereas the closing text
    // is assigned even when empty.
    if (const auto intro = trimmed(form.intro_text); !intro.empty())
        terms.intro_text = intro;
    terms.closing_text = trimmed(form.closing_text);
    // On a missing value the target keeps its default and the field name goes into wrong, so
    // callers must check wrong before they use the terms.
    const auto take = [&](const std::optional<Decimal>& value, Decimal& target, const char* field) {
        if (value)
            target = *value;
        else
            result.wrong.insert(field);
    };
    take(not_negative(parse_money(form.fee), form.fee), terms.fee, "fee");
    // An unreadable due date is not reported as wrong; the interest days then stay 0.
    if (const auto due = finance::parse_any_date(due_date))
        result.interest_days = finance::days_overdue(*due, today);
    if (form.interest_mode == InterestMode::amount)
        take(not_negative(parse_money(form.interest), form.interest), terms.interest, "interest");
    else if (form.interest_mode == InterestMode::annual_rate) {
        // The field holds a rate here, and the interest follows from it, the open amount and the
        // days overdue. The rate has to be read first.
        take(not_negative(parse_amount(form.interest), form.interest), terms.interest_rate, "interest");
        terms.interest = finance::default_interest(open_amount, terms.interest_rate, result.interest_days);
    }
    if (const auto deadline = parse_date(trimmed(form.deadline)))
        terms.deadline = *deadline;
    else
        result.wrong.insert("deadline");
    // For example 200.00 open, a fee of 5.00 and interest of 1.50 give 206.50.
    result.total = open_amount + terms.fee + terms.interest;
    return result;
}

}
