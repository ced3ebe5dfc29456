#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"
#include "foundation/settings/doc_texts.h"

#include <string>
#include <string_view>

namespace orvedo::pdf {

// How a letter writes: its words and its figures. Numbers never part from their units, and a minus is a
// minus.
class LetterLanguage {
public:
    explicit LetterLanguage(std::string_view language) : texts_(language) { }

    const std::string& code() const { return texts_.language(); }
    const DocTexts& texts() const { return texts_; }
    std::string t(std::string_view key, std::string_view fallback = {}) const
    {
        return texts_.t(key, fallback);
    }

    // A date as people type it or as it is stored; other text comes back as it is.
    std::string date(const std::string& text) const;
    std::string period(const std::string& from, const std::string& to) const;
    // A text of the user with every 2026-01-31 written as the letter's other dates.
    std::string with_dates(const std::string& text) const;
    std::string amount(const Decimal& amount) const; // 1.234,50
    std::string money(const Decimal& amount, std::string_view currency) const; // 1.234,50 € or €1,234.50
    std::string number(const Decimal& number, int least_decimals = 0) const; // as many decimals as it has
    std::string percent(const Decimal& rate) const; // 19 % or 19%
    std::string country(const std::string& code) const; // by its ISO code

private:
    DocTexts texts_;
};

// The language that a document names for its letter; German without one.
std::string written_language(const Json& document);

// An amount of a document; 0 where it has none. Throws sales::MalformedSnapshot, which names the field, for a
// text that is no number: a letter must not say 0 for it.
Decimal decimal_at(const Json& record, std::string_view path);

}
