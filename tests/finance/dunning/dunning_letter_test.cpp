/*
 * Checks that each printed dunning letter is kept as a separate copy, and how the language of a
 * letter is settled when several places name one.
 */
#include "finance/dunning/dunning_letter.h"

#include "support/app_data.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::finance;

TEST(DunningLetter, KeepsACopyForEveryLetter)
{
    const orvedo::test::TemporaryAppData data;
    const auto pdf = data.scratch() / "mahnung.pdf";
    orvedo::test::write_text(pdf, "%PDF");
    // The missing invoice number gets a substitute. The id contains path separators, which must
    // not reach the file name; it becomes RE_1 below.
    const auto letter
        = read_dunning_letter({{"dunning", {{"stage_level", 2}}}, {"invoice", {{"id", "../RE/1"}}}});
    EXPECT_EQ(letter.number, "Unbekannt");
    EXPECT_EQ(letter.stage, 2);

    const auto first = keep_dunning_copy(pdf, letter);
    const auto second = keep_dunning_copy(pdf, letter);
    EXPECT_NE(first, second);
    EXPECT_EQ(first.parent_path().filename(), "dunning_letters");
    EXPECT_TRUE(first.filename().string().starts_with("dunning_RE_1_stage_2_")) << first;
    EXPECT_EQ(orvedo::test::read_text(second), "%PDF");
}

TEST(DunningLetter, TheHeadersLanguageFillsOnlyAnEmptyOne)
{
    // A doc that is no object has to be replaced by one before the language can be set.
    Json fresh = {{"doc", "no record"}};
    set_dunning_language(fresh, "en");
    EXPECT_EQ(fresh["settings"]["pdf_lang"], "en");
    EXPECT_EQ(fresh["doc"]["language"], "en");

    Json german = {{"doc", {{"language", "de"}}}};
    set_dunning_language(german, "en");
    EXPECT_EQ(german["doc"]["language"], "de");
    EXPECT_EQ(german["settings"]["pdf_lang"], "de");
    // The language in the settings outranks both the document's and the one passed in.
    Json english = {{"settings", {{"pdf_lang", "en"}}}, {"doc", {{"language", "de"}}}};
    set_dunning_language(english, "de");
    EXPECT_EQ(english["settings"]["pdf_lang"], "en");
}
