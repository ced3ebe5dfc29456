#pragma once

#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// What the forms for customers, vendors and the own company offer in their lists.
namespace orvedo::ui {

inline constexpr std::array COUNTRY_CODES{"DE", "AT", "CH", "FR", "IT", "NL", "BE", "LU", "PL", "CZ", "DK",
    "SE", "NO", "FI", "ES", "PT", "GB", "US"};
inline constexpr std::array LEGAL_FORMS{"", "GmbH", "AG", "e.K.", "GbR", "KG", "OHG",
    "UG (haftungsbeschränkt)", "SE", "Einzelunternehmen", "Freiberufler", "PartG", "PartG mbB"};
inline constexpr std::array GLOBAL_ID_SCHEMES{"", "0204", "0088", "0060", "0177", "9956"};

// Entries that switch a drop-down between the short and the full list.
inline constexpr const char* EAS_TOGGLE_MORE = "… vollständige Liste anzeigen";
inline constexpr const char* EAS_TOGGLE_LESS = "… kurze Liste anzeigen";

struct EasChoices {
    std::map<std::string, std::string> labels; // code to "EM - Electronic mail"
    std::vector<std::string> short_list;
    std::vector<std::string> full_list;
};
// The kinds of electronic addresses that an e-invoice may name.
const EasChoices& eas_choices();

// The code in a drop-down's entry: "0204" of "0204 - Leitweg-ID".
std::string extract_scheme_code(std::string_view value);

// The help behind a field's "?"; empty for a field without.
std::string info_text(std::string_view key);

}
