/*
 * Adds up points for amount, number, IBAN and name into a score from 0 to 100 for one payment and
 * one document. Along with the points it collects reason codes, matched fields and conflicts, and
 * `match_reasons_text` turns the codes into German words for display. Nothing is kept between
 * calls, so the result depends on the arguments alone.
 */
#include "finance/matching/match_score.h"

#include "finance/bank/bank_terms.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>

namespace orvedo::finance {

std::string match_reasons_text(const std::vector<std::string>& reasons)
{
    constexpr std::pair<std::string_view, const char*> WORDS[] = {
        {"CURRENCY_MISMATCH", "andere Währung"},
        {"AMOUNT_EXACT", "Betrag stimmt"},
        {"AMOUNT_CLOSE", "Betrag fast gleich"},
        {"PARTIAL_PAYMENT", "Teilzahlung"},
        {"INVOICE_NO_EXACT", "Rechnungsnummer genannt"},
        {"IBAN_MATCH", "IBAN stimmt"},
        {"CONFLICT_IBAN", "andere IBAN"},
        {"NAME_SIMILAR", "Name ähnlich"},
    };
    std::vector<std::string> words;
    for (const auto& reason : reasons) {
        // A code without an entry in WORDS is shown as it is, so a new reason in `score_match`
        // needs its words here.
        const auto* known = std::ranges::find(WORDS, reason, [](const auto& entry) { return entry.first; });
        words.push_back(known == std::end(WORDS) ? reason : known->second);
    }
    return join(words, ", ");
}

bool is_similar_name(std::string_view a, std::string_view b)
{
    const auto first = bank_match_letters(a);
    const auto second = bank_match_letters(b);
    // An empty string is contained in every other, so a missing name would resemble all names
    // without the two checks.
    return !first.empty() && !second.empty()
        && (first.find(second) != std::string::npos || second.find(first) != std::string::npos);
}

MatchScore score_match(const MatchSide& payment, const MatchSide& document, bool names_number)
{
    if (payment.currency != document.currency)
        return {0, {"CURRENCY_MISMATCH"}, {"CURRENCY_MISMATCH"}, {}};
    MatchScore result;
    const auto add = [&](int points, const char* reason, const char* field) {
        result.score += points;
        result.reasons.emplace_back(reason);
        result.fields.emplace_back(field);
    };

    // Whole cents keep binary fractions out of the tolerances: 118.99 against 119.00 is 11899
    // against 11900 and still counts as exact.
    const auto paid = std::llround(std::abs(payment.amount) * 100);
    const auto due = std::llround(std::abs(document.amount) * 100);
    const auto difference = std::abs(paid - due);
    if (difference <= 1)
        add(35, "AMOUNT_EXACT", "amount");
    else if (difference <= 5)
        add(20, "AMOUNT_CLOSE", "amount");
    else if (paid < due)
        result.reasons.emplace_back("PARTIAL_PAYMENT");

    // Number and exact amount give 95. Another IBAN takes that down to 55, which just reaches
    // `PROPOSED_FROM`.
    if (names_number)
        add(60, "INVOICE_NO_EXACT", "invoice_number");
    if (!payment.iban.empty() && !document.iban.empty()) {
        if (payment.iban == document.iban)
            add(25, "IBAN_MATCH", "iban");
        else {
            result.score -= 40;
            result.reasons.emplace_back("CONFLICT_IBAN");
            result.conflicts.emplace_back("CONFLICT_IBAN");
        }
    }
    if (is_similar_name(payment.name, document.name))
        add(15, "NAME_SIMILAR", "name");
    // All four matches together would make 135, and an IBAN conflict alone -40.
    result.score = std::clamp(result.score, 0, 100);
    return result;
}

}
