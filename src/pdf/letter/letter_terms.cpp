/*
 * Turns a document's payment and delivery terms into the labelled rows printed on its letter.
 * add_letter_terms picks the rows by the kind of letter and by whether anything is left to pay,
 * while small helpers supply the wording and give an empty text where nothing should be said.
 * with_discounts_in_words stands apart from the rows: it replaces coded discounts inside a text
 * with sentences in the letter's language.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/document_facts.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <fmt/format.h>
#include <regex>

namespace orvedo::pdf {

namespace {

// "14" is a term of payment; whoever writes more than a number means his own words.
std::string payment_days(const LetterSource& source)
{
    const auto days = source.text("terms.payment.days");
    // all_of is true of an empty range, so without the first check a missing term would become a
    // sentence with no number in it.
    const bool is_number
        = !days.empty() && std::ranges::all_of(days, [](char c) { return c >= '0' && c <= '9'; });
    return is_number ? replace_all(source.t("TERMS_DAYS"), "{days}", days) : days;
}

std::string advance(const LetterSource& source)
{
    const auto percent = decimal_at(source.document, "terms.payment.advance_percent");
    return percent.is_zero() ? std::string() : source.language.percent(percent);
}

std::string in_words(const std::smatch& discount, const LetterLanguage& language, const std::string& currency)
{
    // The base amount is an optional part of the marker. When it does not parse, the sentence
    // without an amount is used.
    const auto base = Decimal::parse(discount.str(3));
    auto text
        = replace_all(language.t(base ? "TERMS_DISCOUNT_ON" : "TERMS_DISCOUNT"), "{days}", discount.str(1));
    text = replace_all(
        text, "{percent}", language.percent(Decimal::parse(discount.str(2)).value_or(Decimal())));
    return base ? replace_all(text, "{amount}", language.money(*base, currency)) : text;
}

// A plain transfer goes without saying on an invoice, which asks for it, and is wrong beside a direct debit.
std::string payment_method(const LetterSource& source)
{
    auto method = source.text("terms.payment.method");
    if (!sales::is_plain_transfer(method))
        return method;
    const auto way = sales::payment_way(sales::document_payment_means(source.document));
    return source.kind == LetterKind::invoice || way != sales::PaymentWay::transfer
        ? std::string()
        : source.t("TERMS_TRANSFER");
}

}

std::string with_discounts_in_words(
    std::string text, const LetterLanguage& language, const std::string& currency)
{
    // "#SKONTO#TAGE=14#PROZENT=2.00#" yields 14 days and 2.00 percent, and "BASISBETRAG=500.00#"
    // after it adds the base. Percentages need a dot as decimal sign; a marker with a comma stays
    // in the text as it is.
    static const std::regex DISCOUNT(
        R"(#SKONTO#TAGE=(\d+)#PROZENT=(\d+(?:\.\d+)?)(?:#BASISBETRAG=(-?[\d.]+))?#)");
    std::smatch match;
    // Each pass replaces the first marker left and searches again, so the translated sentences
    // must not contain a marker themselves. The match points into text, which is why the new
    // string is complete before it is assigned.
    while (std::regex_search(text, match, DISCOUNT))
        text = trimmed(trimmed(match.prefix().str()) + "\n" + in_words(match, language, currency) + "\n"
            + trimmed(match.suffix().str()));
    return text;
}

std::string payment_terms(const LetterSource& source)
{
    auto text = source.text("payment.terms_text");
    const auto way = sales::payment_way(sales::document_payment_means(source.document));
    // An empty sentence takes the net terms out altogether, which may leave blank lines; the loop
    // below drops them.
    text = with_net_terms(text, way == sales::PaymentWay::direct_debit ? "" : source.t("TERMS_NET"));
    std::vector<std::string> lines;
    for (const auto& line : split(text, "\n"))
        if (auto words = trimmed(line); !words.empty())
            lines.push_back(std::move(words));
    return join(lines, "\n");
}

void add_letter_terms(Json& letter, const LetterSource& source)
{
    LabelledRows rows(source);
    const bool is_invoice = source.kind == LetterKind::invoice;
    const bool has_schedule = !list_at(source.document, "prepayments").empty();
    // The reason why nothing is owed is empty as long as money is still due.
    const bool is_settled = is_invoice && !sales::nothing_to_pay(source.document).empty();
    // An invoice names the day itself, and its payment block the terms.
    if (!is_settled && (!is_invoice || sales::document_due_date(source.document).empty()))
        rows.add("LABEL_TERMS_DAYS", payment_days(source));
    if (!is_settled)
        rows.add("LABEL_TERMS_METHOD", payment_method(source));
    // A schedule of prepayments takes the place of the single percentage.
    if (!is_invoice && !has_schedule)
        rows.add("LABEL_TERMS_ADVANCE", advance(source));
    if (!is_invoice)
        rows.add("LABEL_TERMS", payment_terms(source));
    rows.add("LABEL_TERMS_DELIVERY", source.text("terms.delivery_terms"));
    rows.add("LABEL_INCOTERMS", source.text("terms.incoterms_code"));
    // Settled cancellations and credits, like dunning letters, get an empty list, and the rows
    // collected above are discarded.
    const bool corrects = is_settled && (source.cancels() || source.credits());
    letter["terms"] = corrects || source.kind == LetterKind::dunning ? Json::array() : rows.take();
}

}
