/*
 * Fills the letter's introduction and the paragraphs below its table, leaving out texts that do
 * not belong on that kind of letter.
 */
#include "pdf/letter/letter_parts.h"
#include "sales/worth/payment_means.h"

namespace orvedo::pdf {

namespace {

// What stands below the table, in this order.
constexpr std::string_view CLOSING_TEXTS[] = {"texts.offer_specific", "texts.oc_variances",
    "terms.warranty_text", "texts.notes", "texts.payment_text", "texts.footer_text"};

Json closing(const LetterSource& source)
{
    auto result = Json::array();
    // The notice of cancellation comes before the document's own texts, and only when cancelling
    // is the reason why nothing is owed.
    if (source.cancels() && sales::nothing_to_pay(source.document) == "PAYMENT_CANCELLED")
        result.push_back(source.t("PAYMENT_CANCELLED"));
    const bool payment_block_says_it
        = source.kind == LetterKind::invoice || source.kind == LetterKind::dunning;
    for (const auto path : CLOSING_TEXTS) {
        if (path == "texts.payment_text" && payment_block_says_it)
            continue;
        // Of the listed texts a dunning letter keeps the footer alone.
        if (path != "texts.footer_text" && source.kind == LetterKind::dunning)
            continue;
        for (auto& paragraph : paragraphs(source.text(path)))
            result.push_back(std::move(paragraph));
    }
    return result;
}

}

void add_letter_texts(Json& letter, const LetterSource& source)
{
    letter["intro"] = paragraphs(source.text("texts.intro_text"));
    letter["closing"] = closing(source);
}

}
