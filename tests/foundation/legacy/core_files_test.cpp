/*
 * Checks the file-based storage of customers, suppliers, counters and presets, along with the
 * takeover of files from an older place. Most steps write raw text to the path the program uses,
 * call the reading or writing function, and compare what is then returned or on disk. The
 * temporary data folder is in place before each test body, so the tests share no stored records.
 */
#include "foundation/legacy/core_files.h"

#include "foundation/json_file.h"
#include "foundation/legacy/presets.h"
#include "foundation/paths.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <sstream>

namespace orvedo {
namespace {

class LegacyCoreTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
};

TEST_F(LegacyCoreTest, ReadsCustomersFromEveryShape)
{
    // The third shape has an empty "customers" list, so the records must come from "kunden". The
    // fourth starts with a byte order mark, which has to be skipped.
    for (const char* text : {R"([{"name": "A"}])", R"({"customers": [{"name": "A"}]})",
             R"({"customers": [], "kunden": [{"name": "A"}]})", "\xEF\xBB\xBF[{\"name\": \"A\"}]"}) {
        test::write_text(get_customers_path(), text);
        ASSERT_EQ(read_customers().size(), 1u) << text;
        EXPECT_EQ(read_customers()[0]["name"], "A") << text;
    }
    // Whatever shape was read, writing leaves a single one: an object with the list under
    // "customers".
    write_customers(read_customers());
    EXPECT_EQ(read_json_file(get_customers_path()).value.dump(), R"({"customers":[{"name":"A"}]})");
}

TEST_F(LegacyCoreTest, TheProfileFileHoldsExactlyWhatIsWritten)
{
    test::write_text(
        get_suppliers_path(), R"({"suppliers": [{"profile_name": "Alt"}, {"profile_name": "Weg"}]})");
    // "Weg" disappears because the file is replaced rather than merged. " ALT " equals "Alt" once
    // blanks and case are ignored, so the later record takes the place of the first. Records
    // without a profile name are not duplicates of each other and both stay.
    write_suppliers({{{"profile_name", "Alt"}}, {{"name", "ohne 1"}}, {{"name", "ohne 2"}},
        {{"profile_name", " ALT "}, {"name", "neu"}}});
    EXPECT_EQ(read_json_file(get_suppliers_path()).value.dump(),
        R"({"suppliers":[{"profile_name":" ALT ","name":"neu"},{"name":"ohne 1"},{"name":"ohne 2"}]})");
}

TEST_F(LegacyCoreTest, PrintsWhereThingsAre)
{
    std::ostringstream out;
    print_structure_info(out);
    EXPECT_TRUE(out.str().starts_with("=== Orvedo Ordnerstruktur ===\n"));
    EXPECT_NE(
        out.str().find("Kunden:            " + get_customers_path().string() + "\n"), std::string::npos);
}

TEST_F(LegacyCoreTest, DamagedProfilesAreKeptAsideBeforeTheNextWrite)
{
    // The text breaks off inside a key. Reading yields an empty list, and the write that follows
    // would destroy the remains if they were not kept under another name.
    test::write_text(get_suppliers_path(), R"({"firmen": [{"profile_na)");
    EXPECT_TRUE(read_suppliers().empty());
    write_suppliers({{{"profile_name", "Neu"}}});
    size_t kept = 0;
    for (const auto& entry : std::filesystem::directory_iterator(get_data_dir()))
        kept += entry.path().filename().string().starts_with("firms.json.damaged-");
    // Reading and writing both meet the damaged file, yet exactly one copy may result.
    EXPECT_EQ(kept, 1u);
}

TEST_F(LegacyCoreTest, TakesOverFilesBesideTheProgramOnce)
{
    const auto old_counters = platform::executable_path().parent_path() / "counters.json";
    test::write_text(old_counters, R"({"2026-01-K1": 7})");
    EXPECT_GT(migrate_older_layout(), 0);
    // The counter moves on from 7 to 8 after the takeover. A second takeover that copied the old
    // file again would set it back, and numbers would repeat.
    write_counters({{"2026-01-K1", 8}});
    migrate_older_layout();
    EXPECT_EQ(read_counters()["2026-01-K1"], 8);
    // This file lies outside the temporary folder and would be taken over by later tests.
    std::filesystem::remove(old_counters);
}

TEST_F(LegacyCoreTest, APresetSurvivesSavingWhatWasLoaded)
{
    const PresetManager presets(get_preset_dir(PresetKind::offer));
    // The form uses other places than a loaded preset: "dates.doc_date" becomes "offer.date" and
    // "payment.iban" becomes "payment.bank.iban". The tax procedure is not given and is filled in.
    const Json form{{"doc_type", "offer"}, {"dates", {{"doc_date", "2026-01-31"}}},
        {"payment", {{"iban", "DE1"}}}, {"items", {{{"description", "Stunde"}}}}};
    ASSERT_TRUE(presets.save_preset("Büro Müller", form));
    const auto loaded = presets.load_preset("Büro Müller");
    EXPECT_EQ(loaded["offer"]["date"], "2026-01-31");
    EXPECT_EQ(loaded["payment"]["bank"]["iban"], "DE1");
    EXPECT_EQ(loaded["tax"]["procedure"], "STANDARD");
    EXPECT_EQ(loaded["items"], form["items"]);
    EXPECT_FALSE(loaded.contains("attachments"));
    // Saving the loaded form again must change nothing, so the conversion has to accept its own
    // result. The leading underscore keeps this preset out of the list but not from being loaded
    // by name.
    ASSERT_TRUE(presets.save_preset("_kopie", loaded));
    EXPECT_EQ(presets.load_preset("_kopie"), loaded);
    EXPECT_EQ(presets.list_presets(), std::vector<std::string>{"Büro Müller"});
}

TEST_F(LegacyCoreTest, ABadPresetIsEmptyAndABadNameRefused)
{
    const PresetManager presets;
    // The text is valid JSON but not an object, and is treated like an absent preset.
    test::write_text(get_preset_dir(PresetKind::invoice) / "bad.json", "[1]");
    EXPECT_EQ(presets.load_preset("bad"), Json::object());
    EXPECT_EQ(presets.load_preset("absent"), Json::object());
    // A name with path parts would lead out of the preset folder.
    EXPECT_FALSE(presets.save_preset("../../config/settings", Json::object()));
}

}
}
