/*
 * Checks that dunning_texts() uses the stored intro only where it differs from the shipped German
 * default, and otherwise takes the shipped text in the language asked for.
 */
#include "finance/dunning/letter_texts.h"

#include "foundation/doc_texts.h"
#include "foundation/settings_store.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::finance {
namespace {

TEST(DunningTexts, OnlyTheUsersOwnWordsReplaceTheShippedOnes)
{
    const test::TemporaryAppData data;
    const auto german = DocTexts("de").t("DUNNING_INTRO_STAGE1_DEFAULT");
    const auto english = DocTexts("en").t("DUNNING_INTRO_STAGE1_DEFAULT");
    auto settings = default_settings();
    // A reference into settings, so each assignment below is seen by the next call.
    auto& stored = settings["dunning"]["defaults"]["dunning_intro_text_stage1"];

    EXPECT_EQ(dunning_texts(settings, 1, "en").intro, english) << "a new settings file holds German texts";
    // Without any settings, stage 0 gets the text of stage 1.
    EXPECT_EQ(dunning_texts(Json::object(), 0, "de").intro, german);
    stored = german;
    EXPECT_EQ(dunning_texts(settings, 1, "en").intro, english);
    stored = "Bitte zahlen.";
    EXPECT_EQ(dunning_texts(settings, 1, "en").intro, "Bitte zahlen.");
    stored = "";
    EXPECT_EQ(dunning_texts(settings, 1, "de").intro, "") << "emptied by the user";
}

}
}
