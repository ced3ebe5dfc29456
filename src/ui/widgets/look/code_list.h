#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::ui {

struct CodeChoice {
    std::string code;
    std::string name;

    std::string label() const; // "EUR - Euro"
};

// The codes that a field takes, and what else means one of them.
struct CodeList {
    std::vector<CodeChoice> choices;
    bool may_be_empty = false;
    size_t usual = 0; // so many at the beginning are shown until a person asks for all; 0: all at once
    // For other words that people use: "bar" is the code of cash.
    std::string (*meaning)(std::string_view) = nullptr;

    // The listed code that a text means, be it the code itself, its name or its entry; nothing for any other.
    std::optional<std::string> code_of(std::string_view text) const;
    // Whether another one begins with it: "A" means "AT", and may become "AU".
    bool is_begun(std::string_view text) const;
};

}
