/*
 * Chooses the words before and after the table of a reminder. dunning_texts takes the stored text
 * of the stage unless it is missing or merely one of the program's own, and else asks the
 * catalogue in the letter's language. The built-in texts serve twice: they go along with that
 * catalogue lookup, and is_shipped compares stored texts with them.
 */
#include "finance/dunning/letter_texts.h"

#include "foundation/doc_texts.h"
#include "foundation/json_access.h"
#include "foundation/settings_store.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

constexpr const char* CLOSING_KEY = "DUNNING_CLOSING_DEFAULT";

struct BuiltIn {
    const char* german;
    const char* english;
};

// One entry for each of the stages 1 to 3, in that order, as dunning_texts uses the stage less 1
// as its index.
constexpr BuiltIn INTROS[] = {
    {"Sicherlich ist es Ihrer Aufmerksamkeit entgangen, dass die nachstehende Rechnung noch nicht beglichen "
     "wurde.\nWir bitten Sie, den offenen Betrag fristgerecht zu überweisen.",
        "This is a friendly reminder that the invoice listed below is still outstanding.\n"
        "Please transfer the open amount by the stated deadline."},
    {"Bisher konnten wir keinen Zahlungseingang feststellen.\n"
     "Bitte begleichen Sie den ausgewiesenen Gesamtbetrag zeitnah.",
        "We have not yet received the payment.\nPlease settle the total due as soon as possible."},
    {"Trotz vorheriger Erinnerung ist die Forderung noch offen.\n"
     "Wir fordern Sie hiermit letztmalig zur Zahlung auf.",
        "Despite prior reminders, the claim is still outstanding.\nWe request immediate payment."},
};
constexpr BuiltIn CLOSING{
    "Vielen Dank für die zeitnahe Erledigung.", "Thank you for your prompt settlement."};

std::string intro_key(int stage)
{
    return "DUNNING_INTRO_STAGE" + std::to_string(stage) + "_DEFAULT";
}

std::string shipped(const DocTexts& texts, const std::string& key, const BuiltIn& built_in)
{
    // Any language but "en" is paired with the German text.
    return texts.t(key, texts.language() == "en" ? built_in.english : built_in.german);
}

// Earlier versions stored what they had shown, so that a stored text need not be the user's.
bool is_shipped(std::string_view text, const std::string& key, const BuiltIn& built_in)
{
    // Both languages are compared, whatever the letter's is: a stored German standard text must
    // not end up in an English letter. Space around a text makes no difference.
    const auto same = [wanted = trimmed(text)](std::string_view other) { return trimmed(other) == wanted; };
    return same(built_in.german) || same(built_in.english) || same(DocTexts("de").t(key))
        || same(DocTexts("en").t(key));
}

}

DunningTexts dunning_texts(const Json& settings, int stage, std::string_view language)
{
    // Keeps the index into INTROS valid; stage 4 gets the texts of stage 3.
    stage = std::clamp(stage, 1, 3);
    const auto& stored = get_path(settings, "dunning.defaults");
    const DocTexts texts(language);
    const auto choose = [&](const char* name, const std::string& key, const BuiltIn& built_in) {
        const auto& own = get(stored, name + std::to_string(stage));
        // What counts is that the value is a string, not that it says something: a user who has
        // emptied the text gets a letter without it. A missing value is no string and leads to the
        // program's text.
        return own.is_string() && !is_shipped(as_text(own), key, built_in) ? as_text(own)
                                                                           : shipped(texts, key, built_in);
    };
    // The closing is stored for each stage, as in "dunning_closing_text_stage2", but the program
    // has a single one for all of them.
    return {choose("dunning_intro_text_stage", intro_key(stage), INTROS[stage - 1]),
        choose("dunning_closing_text_stage", CLOSING_KEY, CLOSING)};
}

}
