/*
 * Brings the words and names of bank transactions into one spelling, so that they can be compared
 * as plain text. Directions, currencies and target types are trimmed and put in capitals, then
 * older or foreign words are replaced; a word that is not known passes through and is not refused.
 * Names become small plain letters, so both sides of a comparison have to go through the same
 * function.
 */
#include "finance/bank/bank_terms.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

std::string in_capitals(std::string_view text)
{
    return to_upper(trimmed(text));
}

struct TargetType {
    const char* name;
    const char* older_name;
};
// Today's word stands first. A link query has room for two words, so a type can have one older
// word and no more.
constexpr TargetType TARGET_TYPES[]
    = {{TARGET_TYPE_OUTGOING_INVOICE, "INVOICE"}, {TARGET_TYPE_INCOMING_DOC, "INCOMING"}};

}

// An empty direction stays empty and is neither credit nor debit.
std::string normalize_bank_tx_direction(std::string_view direction)
{
    const auto word = in_capitals(direction);
    return word == "CRDT" ? "CREDIT" : word == "DBIT" ? "DEBIT" : word;
}

bool is_credit_bank_tx_direction(std::string_view direction)
{
    return normalize_bank_tx_direction(direction) == "CREDIT";
}

bool is_debit_bank_tx_direction(std::string_view direction)
{
    return normalize_bank_tx_direction(direction) == "DEBIT";
}

std::string currency_or_euro(std::string_view text)
{
    if (text == "EUR") // long lists are nearly all in it
        return "EUR";
    auto code = in_capitals(text);
    return code.empty() ? "EUR" : code;
}

// Keeps single blanks between words, where bank_match_letters drops them.
std::string normalize_bank_match_text(std::string_view text)
{
    return collapse_blanks(in_plain_letters(to_lower(text)));
}

std::string bank_match_letters(std::string_view text)
{
    return letters_and_digits(in_plain_letters(to_lower(text)));
}

// Splits before it strips, or the words would run together: "Meyer & K. Bau" gives "meyer" and
// "bau", as "&" leaves nothing and "K." one letter.
std::vector<std::string> bank_match_words(std::string_view text)
{
    std::string apart(text);
    std::ranges::replace_if(
        apart, [](char byte) { return !is_word_byte(byte); }, ' ');
    std::vector<std::string> words;
    for (const auto& word : split(collapse_blanks(apart), " "))
        if (auto letters = bank_match_letters(word); letters.size() > 1)
            words.push_back(std::move(letters));
    return words;
}

// Only strips and capitalises, without checking length or check digits: "de12 3456-78" becomes
// "DE12345678".
std::string normalize_bank_match_iban(std::string_view iban)
{
    std::u32string kept;
    for (const char32_t character : to_code_points(to_upper(iban)))
        if (is_letter_or_digit(character))
            kept += character;
    return from_code_points(kept);
}

std::string normalize_bank_link_target_type(std::string_view target_type)
{
    const auto word = to_upper(trimmed(target_type));
    // A link without a type counts as one to an outgoing invoice.
    if (word.empty())
        return TARGET_TYPE_OUTGOING_INVOICE;
    for (const auto& type : TARGET_TYPES)
        if (word == type.older_name)
            return type.name;
    return word;
}

// Has one entry for a type that is not in the table, so callers must not count on a second.
std::vector<std::string> get_bank_link_target_type_aliases(std::string_view target_type)
{
    const auto name = normalize_bank_link_target_type(target_type);
    for (const auto& type : TARGET_TYPES)
        if (name == type.name)
            return {type.name, type.older_name};
    return {name};
}

bool is_incoming_bank_link_target_type(std::string_view target_type)
{
    return normalize_bank_link_target_type(target_type) == TARGET_TYPE_INCOMING_DOC;
}

bool is_outgoing_bank_link_target_type(std::string_view target_type)
{
    return normalize_bank_link_target_type(target_type) == TARGET_TYPE_OUTGOING_INVOICE;
}

}
