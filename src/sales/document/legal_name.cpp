/*
 * Completes company names with their legal form before a document goes out. names_legal_form tests
 * a text for such a form, legal_name uses it on both the name and the separate form field, and
 * payee_name falls back on legal_name where no different account holder is given. write_legal_name
 * stores both results in the document.
 */
#include "sales/document/legal_name.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

// As names end in them, without dots. Who has one of them has said what he is. Other forms, such as
// "Freiberufler", belong behind no name.
constexpr std::string_view FORMS_IN_NAMES[] = {"gmbh", "ggmbh", "mbh", "ag", "kg", "kgaa", "ohg", "ug", "se",
    "ek", "ekfm", "ekfr", "gbr", "egbr", "partg", "partgmbb", "mbb", "eg", "ev", "ltd", "limited", "haftung",
    "haftungsbeschränkt", "aktiengesellschaft", "kommanditgesellschaft", "handelsgesellschaft",
    "partnerschaft", "partnerschaftsgesellschaft", "eingetragener", "eingetragene"};

}

bool names_legal_form(const std::string& written)
{
    const auto name = collapse_blanks(written); // the no-break ones, too
    // "e. V." and "G. m. b. H.", but not the initials of "E. V. Berger".
    static const std::regex SPACED(R"((.* )?(e\. [VGKvgk]|m\. b\. H|E\. [VGK]\.?$).*)");
    if (matches(name, SPACED))
        return true;
    std::string word;
    const auto is_form = [&] { return std::ranges::count(FORMS_IN_NAMES, word) > 0; };
    // Dots are dropped without ending the word, so "e.V." is compared as "ev". Only whole words
    // count: "Agentur" does not match "ag".
    for (const char letter : to_lower(name)) {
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

std::string legal_name(const Json& company)
{
    const auto name = trimmed_at(company, "name");
    const auto form = trimmed_at(company, "legal_form");
    const bool is_registered
        = !trimmed(first_text(company, {"register", "hr_no", "legal_registration_id"})).empty();
    // A registered "Holz" with the form "GmbH" becomes "Holz GmbH"; with "Freiberufler" it stays
    // "Holz".
    return name.empty() || !is_registered || names_legal_form(name) || !names_legal_form(form)
        ? name
        : name + " " + form;
}

std::string payee_name(const Json& document)
{
    const auto& seller = object_at(document, "seller");
    const auto holder = trimmed(first_text(document,
        {"payment.bank.account_holder", "payment.bank.accountholder", "seller.bank_account_holder"}));
    return holder.empty() || holder == trimmed_at(seller, "name") ? legal_name(seller) : holder;
}

void write_legal_name(Json& document)
{
    // The payee must be found before seller.name changes: a holder "Holz" equals the entered name
    // and becomes "Holz GmbH", but would no longer match afterwards.
    const auto payee = payee_name(document);
    if (const auto name = legal_name(object_at(document, "seller")); !name.empty())
        set_path(document, "seller.name", name);
    if (!payee.empty())
        set_path(document, "payment.bank.account_holder", payee);
}

}
