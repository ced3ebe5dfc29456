#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/payment_context.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// "14" is a term of payment; whoever writes more than a number means his own words.
std::string payment_days(const LetterSource& source)
{
    const auto days = source.text("terms.payment.days");
    const bool is_number
        = !days.empty() && std::ranges::all_of(days, [](char c) { return c >= '0' && c <= '9'; });
    return is_number ? replace_all(source.t("TERMS_DAYS"), "{days}", days) : days;
}

std::string advance(const LetterSource& source)
{
    const auto percent = decimal_at(source.document, "terms.payment.advance_percent");
    return percent.is_zero() ? std::string() : source.language.percent(percent);
}

// A plain transfer goes without saying where the letter asks for one.
bool is_plain_transfer(const std::string& method)
{
    const auto words = to_upper(method);
    return words.find("ÜBERWEISUNG") != std::string::npos || words.find("TRANSFER") != std::string::npos;
}

}

void add_letter_terms(Json& letter, const LetterSource& source)
{
    LabelledRows rows(source);
    const bool is_invoice = source.kind == LetterKind::invoice;
    const bool has_schedule = !list_at(source.document, "prepayments").empty();
    const auto method = source.text("terms.payment.method");
    // An invoice names the day itself, and its payment block the terms.
    if (!is_invoice || resolve_due_date(source.document).empty())
        rows.add("LABEL_TERMS_DAYS", payment_days(source));
    if (!is_invoice || !is_plain_transfer(method))
        rows.add("LABEL_TERMS_METHOD", is_plain_transfer(method) ? source.t("TERMS_TRANSFER") : method);
    if (!has_schedule)
        rows.add("LABEL_TERMS_ADVANCE", advance(source));
    if (!is_invoice)
        rows.add("LABEL_TERMS", source.text("payment.terms_text"));
    rows.add("LABEL_TERMS_DELIVERY", source.text("terms.delivery_terms"));
    rows.add("LABEL_INCOTERMS", source.text("terms.incoterms_code"));
    const bool corrects = source.cancels() || source.credits();
    letter["terms"] = corrects || source.kind == LetterKind::dunning ? Json::array() : rows.take();
}

}
