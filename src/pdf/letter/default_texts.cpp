#include "pdf/letter/default_texts.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "sales/document/invoice_kind.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

constexpr std::string_view SALUTATION = "salutation"; // the first paragraph of every introduction

// What a special invoice says where others thank for an order.
struct KindTexts {
    std::string_view variant;
    std::string_view intro;
    std::string_view closing; // empty: nothing
};

constexpr KindTexts KIND_TEXTS[] = {
    {"STANDARD", "INTRO_DEFAULT", "FOOT_THANKS_INVOICE"},
    {"DOWN_PAYMENT", "INTRO_DOWN_PAYMENT", "CLOSING_DOWN_PAYMENT"},
    {"FINAL_INVOICE", "INTRO_FINAL_INVOICE", "FOOT_THANKS_INVOICE"},
    {"CORRECTION_INVOICE", "INTRO_CORRECTION", "FOOT_THANKS_INVOICE"},
    {"CANCELLATION_INVOICE", "INTRO_CANCELLATION", ""},
    {"CREDIT_NOTE", "INTRO_CREDIT_NOTE", ""},
};

constexpr std::string_view OTHER_TEXTS[]
    = {SALUTATION, "INTRO_OFFER_DEFAULT", "INTRO_OFFER_SPEC_DEFAULT", "INTRO_OC_DEFAULT", "PAYMENT_DEFAULT",
        "PAYMENT_OFFER_DEFAULT", "PAYMENT_OFFER_DEFAULT_NO_DATE", "PAYMENT_OC_DEFAULT", "FOOT_THANKS",
        "FOOT_THANKS_OFFER", "FOOT_THANKS_OC", "HINT_REVERSE_CHARGE_DEFAULT", "HINT_EXPORT_DEFAULT"};

const KindTexts& texts_of(const TextPlace& place)
{
    const auto found = std::ranges::find(KIND_TEXTS, place.variant, &KindTexts::variant);
    return found == std::end(KIND_TEXTS) ? KIND_TEXTS[0] : *found;
}

std::string_view fitting_key(std::string_view key, const TextPlace& place)
{
    if (key.starts_with("PAYMENT_OFFER_DEFAULT") && place.kind == LetterKind::offer)
        return place.has_end_date ? "PAYMENT_OFFER_DEFAULT" : "PAYMENT_OFFER_DEFAULT_NO_DATE";
    if (place.kind != LetterKind::invoice)
        return key;
    if (std::ranges::count(KIND_TEXTS, key, &KindTexts::intro) > 0)
        return texts_of(place).intro;
    const bool is_general_thanks = key == "FOOT_THANKS" || key == "FOOT_THANKS_OC";
    const bool is_special = &texts_of(place) != &KIND_TEXTS[0];
    if (std::ranges::count(KIND_TEXTS, key, &KindTexts::closing) > 0 || (is_general_thanks && is_special))
        return texts_of(place).closing;
    return key;
}

// "RE-7 vom 12.03.2026"
std::string corrected_invoice(const TextPlace& place, const LetterLanguage& language)
{
    const auto date = language.date(place.preceding_date);
    return place.preceding_number.empty() || date.empty()
        ? place.preceding_number
        : fmt::format("{} {} {}", place.preceding_number, language.t("DATED"), date);
}

std::string paragraph_of(std::string_view key, const TextPlace& place, const LetterLanguage& language)
{
    if (key.empty())
        return {};
    if (key == SALUTATION) {
        const auto intro = paragraphs(language.t("INTRO_DEFAULT"));
        return intro.size() > 1 ? as_text(intro.front()) : std::string();
    }
    const auto invoice = corrected_invoice(place, language);
    const auto text
        = invoice.empty() ? language.t(fmt::format("{}_PLAIN", key), language.t(key)) : language.t(key);
    const auto parts = paragraphs(text);
    return parts.empty() ? std::string() : replace_all(as_text(parts.back()), "{invoice}", invoice);
}

// Only where it stands as whole lines.
void replace_lines(std::string& text, const std::string& from, const std::string& to)
{
    const auto at = from.empty() || from == to ? text.npos : text.find(from);
    const auto end = at + from.size();
    if (at == text.npos || (at > 0 && text[at - 1] != '\n') || (end < text.size() && text[end] != '\n'))
        return;
    const auto next = std::min(text.find_first_not_of('\n', end), text.size());
    text.replace(at, (to.empty() ? next : end) - at, to);
}

}

TextPlace text_place(const Json& document, LetterKind kind)
{
    TextPlace place{
        kind, {}, {}, {}, !first_text(document, {"doc.valid_until", "offer.valid_until"}).empty()};
    if (kind != LetterKind::invoice)
        return place;
    const auto invoice = sales::resolve_invoice_kind(document);
    const bool is_credit = invoice.is_credit_note && invoice.variant != "CANCELLATION_INVOICE";
    place.variant = is_credit ? "CREDIT_NOTE" : invoice.variant;
    place.preceding_number = trimmed_at(document, "invoice.preceding_number");
    place.preceding_date = trimmed_at(document, "invoice.preceding_date");
    return place;
}

TextPlace text_place(const sales::EditorForm& form)
{
    return text_place(
        {{"doc", {{"valid_until", trimmed(form.valid_until)}}},
            {"invoice",
                {{"invoice_variant", form.invoice_variant}, {"storno_mode", form.invoice_storno_mode},
                    {"preceding_number", form.invoice_preceding_number},
                    {"preceding_date", form.invoice_preceding_date}}}},
        letter_kind(form.current_doc_type));
}

bool DefaultTexts::has(std::string_view key, std::string_view paragraph) const
{
    return std::ranges::any_of(std::initializer_list{&german_, &english_},
        [&](const auto* language) { return paragraph_of(key, {}, *language) == paragraph; });
}

std::string DefaultTexts::fitting(
    std::string text, const TextPlace& place, const LetterLanguage& language, const TextPlace& before) const
{
    if (trimmed(text).empty())
        return text;
    const auto fit_text = [&](std::string_view key) {
        const auto to = paragraph_of(fitting_key(key, place), place, language);
        for (const auto* from : {&german_, &english_})
            for (const auto* former : {&before, &place})
                replace_lines(text, paragraph_of(key, *former, *from), to);
    };
    for (const auto& kind : KIND_TEXTS) {
        fit_text(kind.intro);
        fit_text(kind.closing);
    }
    std::ranges::for_each(OTHER_TEXTS, fit_text);
    return text;
}

bool DefaultTexts::fit(sales::EditorForm& form, const TextPlace& before, std::string_view code) const
{
    const auto place = text_place(form);
    const auto& language = code == english_.code() ? english_ : german_;
    bool changed = false;
    const auto put = [&](std::string& area, std::string text) {
        changed |= area != text;
        area = std::move(text);
    };
    for (const auto area :
        {&sales::EditorForm::text_intro, &sales::EditorForm::text_payment, &sales::EditorForm::text_footer,
            &sales::EditorForm::text_reversecharge, &sales::EditorForm::text_exportnote})
        put(form.*area, fitting(form.*area, place, language, before));
    // A kind without thanks had taken them away.
    if (place != before && trimmed(form.text_footer).empty() && texts_of(before).closing.empty()
        && form.text_intro.find(paragraph_of(texts_of(place).intro, place, language)) != std::string::npos)
        put(form.text_footer, paragraph_of(texts_of(place).closing, place, language));
    return changed;
}

}
