#include "pdf/letter/letter.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/formats.h"
#include "pdf/letter/letter_parts.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// What stands below the table, in this order.
constexpr std::string_view CLOSING_TEXTS[] = {"texts.offer_specific", "texts.oc_variances",
    "terms.delivery_terms", "terms.warranty_text", "texts.notes", "texts.payment_text", "texts.footer_text"};

Json closing_paragraphs(const LetterSource& source)
{
    auto result = Json::array();
    const bool payment_block_says_it
        = source.kind == LetterKind::invoice || source.kind == LetterKind::dunning;
    for (const auto path : CLOSING_TEXTS) {
        if (path == "texts.payment_text" && payment_block_says_it)
            continue;
        if (path != "texts.footer_text" && source.kind == LetterKind::dunning)
            continue;
        for (auto& paragraph : paragraphs(text_at(source.document, path)))
            result.push_back(std::move(paragraph));
    }
    return result;
}

std::string currency_of(const Json& document)
{
    const auto currency = to_upper(trimmed(first_text(document, {"doc.currency", "amounts.currency"})));
    return currency.empty() ? "EUR" : currency;
}

}

Json build_letter(const Json& document, LetterKind kind, const LetterLanguage& language)
{
    const LetterSource source{
        document, kind, language, sales::resolve_invoice_kind(document), currency_of(document)};
    auto letter = Json::object();
    letter["currency_symbol"] = currency_symbol(source.currency);
    add_letter_head(letter, source);
    letter["intro"] = paragraphs(text_at(document, "texts.intro_text"));
    if (kind == LetterKind::dunning)
        add_dunning_claims(letter, source);
    else
        add_letter_table(letter, source);
    add_letter_payment(letter, source);
    letter["closing"] = closing_paragraphs(source);
    return letter;
}

Json paragraphs(const std::string& text)
{
    auto result = Json::array();
    std::string current;
    size_t blank_lines = 0;
    const auto finish = [&] {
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
        if (result.empty() && current == line && line.ends_with(','))
            finish();
    }
    finish();
    return result;
}

std::string with_percent(const std::string& label, const Json& item, const LetterLanguage& language)
{
    const auto percent = decimal_at(item, "percent");
    if (percent.is_zero() || label.find('%') != std::string::npos)
        return label;
    return fmt::format("{} {}", label, language.percent(percent));
}

}
