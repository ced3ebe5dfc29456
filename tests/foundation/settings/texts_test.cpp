/*
 * Checks the texts for documents and for the user interface in German and English. Both look up a
 * key in the current language and fall back to a given text or to the key itself. The language is
 * shared state that outlives a test, so tests that switch it set German again at the end.
 */
#include "foundation/settings/doc_texts.h"
#include "foundation/settings/ui_texts.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

TEST(DocTexts, SpeakGermanOrEnglish)
{
    // Capitals do not matter in a language code, and one that is not offered gives German.
    const DocTexts german("fr"), english("EN");
    EXPECT_EQ(german.t("LABEL_LOGO_MISSING"), "[Logo fehlt]");
    EXPECT_EQ(english.t("LABEL_LOGO_MISSING"), "[Logo missing]");
    EXPECT_EQ(english.t("NO_SUCH_KEY", "Ersatz"), "Ersatz");
    EXPECT_EQ(english.t("NO_SUCH_KEY"), "NO_SUCH_KEY");
}

TEST(DocTexts, EachDocumentTypeHasItsOwnDefaults)
{
    const DocTexts texts;
    EXPECT_EQ(texts.get_default_intro("offer"), texts.t("INTRO_OFFER_DEFAULT"));
    EXPECT_EQ(texts.get_default_intro("OFFER", true), texts.t("INTRO_OFFER_SPEC_DEFAULT"));
    EXPECT_EQ(texts.get_default_intro("CREDIT_NOTE"), texts.t("INTRO_DEFAULT"));
    EXPECT_EQ(texts.get_default_payment("oc"), texts.t("PAYMENT_OC_DEFAULT"));
}

TEST(DocTexts, ADocumentInProductionKeepsItsLanguage)
{
    // Switching the language must put a new object in place rather than change this one, or a
    // half-written document would mix languages.
    const auto texts = current_doc_texts();
    load_locale("en");
    EXPECT_EQ(texts->language(), "de");
    EXPECT_EQ(current_doc_texts()->language(), "en");
    load_locale("de");
}

TEST(UiTexts, FillPlaceholdersOrLeaveTheTextAlone)
{
    // Filling is all or nothing: {total} has no value, so even the known {count} stays as it is.
    // Doubled braces become single ones only when the text is filled, and an unpaired brace leaves
    // it untouched.
    struct {
        const char* text;
        const char* expected;
    } cases[] = {{"{count} von {total}", "{count} von {total}"}, {"{count} {{neu}}", "3 {neu}"},
        {"{count", "{count"}, {"a } b", "a } b"}, {"kein Platzhalter", "kein Platzhalter"}};
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(ui_texts::t("no.such.key", text, {{"count", "3"}}), expected);
    EXPECT_EQ(ui_texts::t("common.workflow_series_due_message", {}, {{"count", "3"}}),
        "Es sind 3 Serienrechnungen fällig.");
}

TEST(UiTexts, FollowTheLanguageAndFallBack)
{
    EXPECT_EQ(ui_texts::t("dialog_titles"), "dialog_titles");
    ui_texts::set_ui_language("fr");
    EXPECT_EQ(ui_texts::get_common_text("btn_close"), "Schließen");
    ui_texts::set_ui_language("EN");
    EXPECT_EQ(ui_texts::get_common_text("btn_close"), "Close");
    ui_texts::set_ui_language("de");
}

}
}
