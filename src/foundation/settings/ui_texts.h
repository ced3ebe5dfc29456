#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

// Texts of the screen, by key paths such as "dialog_titles.numbering_config".
namespace orvedo::ui_texts {

using Values = std::initializer_list<std::pair<std::string_view, std::string>>;

// The text of the key path, else the fallback, else the key path itself. The values fill "{name}"; a text
// whose placeholders cannot all be filled stays as it is.
std::string t(std::string_view key, std::string_view fallback = {}, Values values = {});

// "de" or "en"; anything else changes nothing.
void set_ui_language(std::string_view language);

// Called by nothing yet: the program asks `t`.
std::string get_dialog_title(std::string_view dialog_key);
std::string get_common_text(std::string_view text_key);
std::string get_tab_title(std::string_view tab_key);
std::string get_ui_language();
void reload_translations();

}
