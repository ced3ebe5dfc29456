/*
 * Finds the listed code that a typed text means, going from strict to loose: the code, then name
 * or whole entry, then what stands before " - ", and last the words known to `meaning`. The first
 * match in list order wins.
 */
#include "ui/widgets/look/code_list.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

std::string CodeChoice::label() const
{
    return name.empty() || name == code ? code : code + " - " + name;
}

std::optional<std::string> CodeList::code_of(std::string_view text) const
{
    const auto typed = trimmed(text);
    // Empty text means the empty code only where that is allowed.
    if (typed.empty())
        return may_be_empty ? std::optional(std::string()) : std::nullopt;
    const auto find = [&](const std::string& wanted, auto matches) {
        const auto found = std::ranges::find_if(
            choices, [&](const CodeChoice& choice) { return matches(choice, wanted); });
        return found == choices.end() ? std::nullopt : std::optional(found->code);
    };
    const auto is_code = [](const CodeChoice& choice, const std::string& wanted) {
        return equals_ignoring_case(choice.code, wanted);
    };
    const auto is_name = [](const CodeChoice& choice, const std::string& wanted) {
        return equals_ignoring_case(choice.name, wanted) || equals_ignoring_case(choice.label(), wanted);
    };
    // Codes go first, so a text that is one entry's code and another's name means the code.
    if (auto code = find(typed, is_code))
        return code;
    if (auto code = find(typed, is_name))
        return code;
    // An entry whose name was damaged while typing still begins with its code.
    if (auto code = find(trimmed(typed.substr(0, typed.find(" - "))), is_code))
        return code;
    // The code it gives counts only if this list has it.
    return meaning ? find(meaning(typed), is_code) : std::nullopt;
}

bool CodeList::is_begun(std::string_view text) const
{
    const auto typed = fold(trimmed(text));
    const auto begins = [&](const std::string& entry) { return fold(entry).starts_with(typed); };
    // The entry that the text already means is left out, so only a different one counts as begun.
    // The capture looks it up once for all choices.
    return !typed.empty() && std::ranges::any_of(choices, [&, whole = code_of(typed)](const auto& choice) {
        return choice.code != whole && (begins(choice.label()) || begins(choice.name));
    });
}

}
