#pragma once

#include <array>
#include <string>
#include <string_view>

// What the forms for customers, vendors and the own company offer in their lists.
namespace orvedo::ui {

inline constexpr std::array LEGAL_FORMS{"", "GmbH", "AG", "e.K.", "GbR", "KG", "OHG",
    "UG (haftungsbeschränkt)", "SE", "Einzelunternehmen", "Freiberufler", "PartG", "PartG mbB"};

// The help behind a field's "?"; empty for a field without.
std::string info_text(std::string_view key);

}
