#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace orvedo::finance {

// What a payment and a document are compared by.
struct MatchSide {
    double amount = 0.0; // the sign does not matter
    std::string currency;
    std::string iban; // normalised; empty when unknown
    std::string name;
};

struct MatchScore {
    int score = 0; // 0 to 100
    std::vector<std::string> reasons; // "AMOUNT_EXACT", "INVOICE_NO_EXACT", …
    std::vector<std::string> conflicts;
    std::vector<std::string> fields; // "amount", "invoice_number", "iban", "name"
};

// The reasons in words: "Betrag stimmt, Rechnungsnummer genannt".
std::string match_reasons_text(const std::vector<std::string>& reasons);

// One contains the other: "MUELLER" and "Müller GmbH".
bool is_similar_name(std::string_view a, std::string_view b);

MatchScore score_match(const MatchSide& payment, const MatchSide& document, bool names_number);

}
