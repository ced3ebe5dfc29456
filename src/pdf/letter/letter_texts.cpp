#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "sales/document/preceding.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// What a special invoice says where others thank for an order.
struct KindTexts {
    std::string_view variant;
    std::string_view intro;
    std::string_view closing; // empty: nothing
};

constexpr KindTexts KIND_TEXTS[] = {
    {"DOWN_PAYMENT", "INTRO_DOWN_PAYMENT", "CLOSING_DOWN_PAYMENT"},
    {"FINAL_INVOICE", "INTRO_FINAL_INVOICE", "FOOT_THANKS_INVOICE"},
    {"CORRECTION_INVOICE", "INTRO_CORRECTION", "FOOT_THANKS_INVOICE"},
    {"CANCELLATION_INVOICE", "INTRO_CANCELLATION", ""},
    {"CREDIT_NOTE", "INTRO_CREDIT_NOTE", ""},
};

constexpr std::string_view DEFAULT_THANKS[] = {"FOOT_THANKS_INVOICE", "FOOT_THANKS_OC", "FOOT_THANKS"};

// What stands below the table, in this order.
constexpr std::string_view CLOSING_TEXTS[] = {"texts.offer_specific", "texts.oc_variances",
    "terms.warranty_text", "texts.notes", "texts.payment_text", "texts.footer_text"};

const KindTexts* texts_of_kind(const LetterSource& source)
{
    if (source.kind != LetterKind::invoice)
        return nullptr;
    const std::string_view variant
        = source.credits() ? "CREDIT_NOTE" : std::string_view(source.invoice.variant);
    const auto found = std::ranges::find(KIND_TEXTS, variant, &KindTexts::variant);
    return found == std::end(KIND_TEXTS) ? nullptr : found;
}

// "RE-7 vom 12.03.2026"
std::string corrected_invoice(const LetterSource& source)
{
    const auto number = trimmed_at(source.document, "invoice.preceding_number");
    const auto date = source.language.date(trimmed_at(source.document, "invoice.preceding_date"));
    return number.empty() || date.empty() ? number : fmt::format("{} {} {}", number, source.t("DATED"), date);
}

std::string intro_of_kind(std::string_view key, const LetterSource& source)
{
    const auto invoice = corrected_invoice(source);
    const auto text = invoice.empty() ? source.t(fmt::format("{}_PLAIN", key), source.t(key)) : source.t(key);
    return replace_all(text, "{invoice}", invoice);
}

Json intro(const LetterSource& source)
{
    auto result = paragraphs(source.text("texts.intro_text"));
    if (const auto* texts = texts_of_kind(source))
        for (auto& paragraph : result)
            if (source.defaults.has("INTRO_DEFAULT", as_text(paragraph)))
                paragraph = intro_of_kind(texts->intro, source);
    return result;
}

// The paragraph, or what fits this letter in place of a default one.
std::string fitting(const std::string& paragraph, const LetterSource& source)
{
    const auto* texts = texts_of_kind(source);
    const auto is_default = [&](std::string_view key) { return source.defaults.has(key, paragraph); };
    if (texts && std::ranges::any_of(DEFAULT_THANKS, is_default))
        return texts->closing.empty() ? std::string() : source.t(texts->closing);
    const bool has_date = !first_text(source.document, {"doc.valid_until", "offer.valid_until"}).empty();
    if (source.kind == LetterKind::offer && !has_date && is_default("PAYMENT_OFFER_DEFAULT"))
        return source.t("PAYMENT_OFFER_DEFAULT_NO_DATE");
    return paragraph;
}

Json closing(const LetterSource& source)
{
    auto result = Json::array();
    // Whoever loses a credit may have to pay.
    if (source.cancels()
        && text_at(source.document, sales::PrecedingEffect::PATH) != sales::PrecedingEffect::RESTORES)
        result.push_back(source.t("CLOSING_CANCELLATION"));
    const bool payment_block_says_it
        = source.kind == LetterKind::invoice || source.kind == LetterKind::dunning;
    for (const auto path : CLOSING_TEXTS) {
        if (path == "texts.payment_text" && payment_block_says_it)
            continue;
        if (path != "texts.footer_text" && source.kind == LetterKind::dunning)
            continue;
        for (const auto& paragraph : paragraphs(source.text(path)))
            if (auto text = fitting(as_text(paragraph), source); !text.empty())
                result.push_back(std::move(text));
    }
    return result;
}

}

void add_letter_texts(Json& letter, const LetterSource& source)
{
    letter["intro"] = intro(source);
    letter["closing"] = closing(source);
}

}
