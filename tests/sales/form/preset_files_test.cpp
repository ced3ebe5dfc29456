/*
 * Checks what fills a form from outside: named preset files, rows read back from a positions
 * preset, default texts and the export folder. Each rule is tested by what it must leave alone as
 * much as by what it changes.
 */
#include "sales/form/preset_files.h"

#include "foundation/settings/doc_texts.h"
#include "sales/form/form_rules.h"
#include "sales/form/form_texts.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(PresetFolder, KeepsPresetsUnderTheirNames)
{
    const test::TemporaryAppData data;
    const PresetFolder folder(data.scratch() / "presets");
    EXPECT_THAT(folder.names(), ::testing::IsEmpty());
    folder.write("Küche & Bad", {{"doc_type", "OFFER"}});
    // A name that begins with an underscore can be written but is not listed.
    folder.write("_intern", Json::object());
    EXPECT_THAT(folder.names(), ::testing::ElementsAre("Küche & Bad"));
    EXPECT_EQ(folder.find(" KÜCHE & BAD "), "Küche & Bad");
    EXPECT_EQ(folder.read("Küche & Bad").value["doc_type"], "OFFER");

    // The file really exists one level above the folder, so "missing" shows that the name was
    // refused.
    test::write_text(data.scratch() / "geheim.json", "{}");
    EXPECT_EQ(folder.read("../geheim").status, JsonFile::Status::missing);
    for (const auto* name : {"../geheim", "a/b", "", " ", "C:x"})
        EXPECT_THROW(folder.write(name, Json::object()), std::invalid_argument) << name;
}

TEST(PositionsPreset, ReadsRowsOfBothLayoutsWithoutTheirPeriod)
{
    PositionRow row;
    row.description = "Tisch";
    auto billed = row;
    billed.period_start = "2026-01-01";
    billed.period_end = "2026-01-31";
    const auto preset = positions_preset(std::vector{billed});
    // The preset was made from the row with a period, yet equals the one without.
    EXPECT_EQ(rows_of_preset(preset)->front(), row);
    EXPECT_EQ(rows_of_preset({{"items", preset["positions"]}})->front(), row);
    // An empty list gives no value at all, not an empty vector.
    EXPECT_FALSE(rows_of_preset({{"positions", Json::array()}}));
}

TEST(FormTexts, DefaultsReplaceOnlyWhatMayBeReplaced)
{
    const DocTexts texts("de");
    EditorForm form;
    form.text_intro = "Von Hand";
    form.text_notes = "Notiz";
    load_default_texts(form, texts, Texts::fill_empty);
    EXPECT_EQ(form.text_intro, "Von Hand");
    EXPECT_EQ(form.text_payment, texts.get_default_payment("INVOICE"));
    EXPECT_EQ(form.text_reversecharge, "");
    // With true even a typed intro gives way to the default, but notes stay; with false all four
    // texts are emptied.
    apply_text_policy(form, texts, true);
    EXPECT_EQ(form.text_intro, texts.get_default_intro("INVOICE"));
    EXPECT_EQ(form.text_notes, "Notiz");
    apply_text_policy(form, texts, false);
    EXPECT_EQ(form.text_intro + form.text_payment + form.text_footer + form.text_notes, "");
}

TEST(ExportFolder, IsTheFirstThatCanBeUsed)
{
    const test::TemporaryAppData data;
    test::write_text(data.scratch() / "file", "");
    const auto folder = (data.scratch() / "Rechnungen" / "2025").string();
    // The empty entry is skipped, the second would need a folder inside a regular file, and the
    // third can still be created.
    EXPECT_EQ(resolve_default_export_dir({"", (data.scratch() / "file" / "x").string(), folder}), folder);
}

}
