#include "sales/document/legal_name.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

// As names end in them, without dots. Who has one of them has said what he is. Other forms, such as
// "Freiberufler", belong behind no name.
constexpr std::string_view FORMS_IN_NAMES[]
    = {"gmbh", "ggmbh", "mbh", "ag", "kg", "kgaa", "ohg", "ug", "se", "ek", "ekfm", "ekfr", "gbr", "egbr",
        "partg", "partgmbb", "eg", "ev", "ltd", "haftung", "aktiengesellschaft", "kommanditgesellschaft",
        "handelsgesellschaft", "partnerschaft", "kaufmann", "kauffrau"};

bool names_legal_form(const std::string& name)
{
    std::string word;
    const auto is_form = [&] { return std::ranges::count(FORMS_IN_NAMES, word) > 0; };
    for (const char letter : replace_all(to_lower(name), "e. k", "ek")) {
        if (is_word_byte(letter))
            word += letter;
        else if (letter != '.') {
            if (is_form())
                return true;
            word.clear();
        }
    }
    return is_form();
}

}

std::string legal_name(const Json& company)
{
    const auto name = trimmed_at(company, "name");
    const auto form = trimmed_at(company, "legal_form");
    const bool is_registered
        = !trimmed(first_text(company, {"register", "hr_no", "legal_registration_id"})).empty();
    return name.empty() || !is_registered || names_legal_form(name) || !names_legal_form(form)
        ? name
        : name + " " + form;
}

void write_legal_name(Json& document)
{
    if (const auto name = legal_name(object_at(document, "seller")); !name.empty())
        set_path(document, "seller.name", name);
}

}
