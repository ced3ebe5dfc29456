/*
 * Builds the JSON that a template lays out as a letter. One LetterSource carries the document, its
 * language and the facts derived from it through the functions that add head, texts, table or
 * dunning claims, payment and terms. The amounts are checked before anything is added, so an
 * unreadable one stops the letter at the start. The helpers below prepare free texts and labels.
 */
#include "pdf/letter/letter.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/formats.h"
#include "pdf/letter/letter_parts.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/worth/preceding.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// What is to be paid follows from these: none may silently count as nothing.
void require_readable_amounts(const Json& document)
{
    // The results are dropped: decimal_at is called because it throws for text that is no number.
    // A missing amount passes and reads as zero.
    for (const auto* key : {"total_gross", "payable", "amount_due"})
        decimal_at(object_at(document, "amounts"), key);
    for (const auto& row : list_at(document, "prepayments"))
        for (const auto* key : {"amount_net", "amount_tax", "amount_gross", "amount", "tax_rate"})
            decimal_at(row, key);
}

}

LetterKind letter_kind(std::string_view doc_type)
{
    if (doc_type == sales::DocumentType::OFFER)
        return LetterKind::offer;
    if (doc_type == sales::DocumentType::OC)
        return LetterKind::order_confirmation;
    // An unknown type is treated as an invoice.
    return doc_type == "DUNNING" ? LetterKind::dunning : LetterKind::invoice;
}

Json build_letter(const Json& document, LetterKind kind, const LetterLanguage& language)
{
    LetterSource source{document, kind, language, sales::resolve_invoice_kind(document),
        sales::document_currency(document), text_place(document, kind)};
    require_readable_amounts(document);
    const auto total = decimal_at(document, "amounts.total_gross");
    // Set after construction, because cancels() and credits() are asked of the source itself, and
    // before the parts are added, which receive the source as const. A credit that is no
    // cancellation turns its sign only if the total is negative.
    source.turns_sign
        = source.cancels() ? sales::counts_turned(document, total) : source.credits() && total.is_negative();

    auto letter = Json::object();
    letter["currency_symbol"] = currency_symbol(source.currency);
    letter["turns_sign"] = source.turns_sign;
    add_letter_head(letter, source);
    add_letter_texts(letter, source);
    if (kind == LetterKind::dunning)
        add_dunning_claims(letter, source);
    else
        add_letter_table(letter, source);
    add_letter_payment(letter, source);
    add_letter_terms(letter, source);
    return letter;
}

// The steps run from the inside out: line ends are unified, the text is fitted against the
// defaults, dates are written in the letter's language, and discounts are put into words last.
std::string LetterSource::text(std::string_view path) const
{
    const auto stored = replace_all(trimmed_at(document, path), "\r\n", "\n");
    return with_discounts_in_words(
        language.with_dates(defaults.fitting(stored, place, language, place)), language, currency);
}

Json paragraphs(const std::string& text)
{
    auto result = Json::array();
    std::string current;
    size_t blank_lines = 0;
    const auto finish = [&] {
        // The exchange empties `current`, so several blank lines in a row add no empty paragraphs.
        if (!current.empty())
            result.push_back(std::exchange(current, {}));
    };
    for (const auto& part : split(replace_all(text, "\r\n", "\n"), "\n")) {
        const auto line = trimmed(part);
        if (line.empty()) {
            finish();
            ++blank_lines;
            continue;
        }
        // More than one blank line leaves room for a signature.
        if (blank_lines > 1 && !result.empty())
            current.assign(blank_lines - 1, '\n');
        else if (!current.empty())
            current += '\n';
        blank_lines = 0;
        current += line;
        // A first line that ends with a comma is a salutation and stands alone even without a
        // blank line: "Hello,\nthank you" gives two paragraphs.
        if (result.empty() && current == line && line.ends_with(','))
            finish();
    }
    // The last paragraph has no blank line after it to end it.
    finish();
    return result;
}

std::string with_percent(const std::string& label, const Json& item, const LetterLanguage& language)
{
    const auto percent = decimal_at(item, "percent");
    // A label that already names a percentage is kept, so that none is printed twice.
    if (percent.is_zero() || label.find('%') != std::string::npos)
        return label;
    return fmt::format("{} {}", label, language.percent(percent));
}

}
