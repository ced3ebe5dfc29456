/*
 * Drives the settings store against a real file in a temporary data folder and compares its
 * answers with what is on disk. Reads go through the getters, and the tests look at the file
 * itself to see what a write has left. Several tests open two stores on one file, where neither
 * may answer from an outdated copy or write one back. Others start from damaged or unreadable
 * files, which must yield defaults without losing what the user had.
 */
#include "foundation/settings/settings_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_at_path.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class SettingsStoreTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    // Initialised after app_data, because the path has to be asked for once the temporary folder
    // is in place.
    std::filesystem::path path = get_config_path();

    // Reads past any store, so a test sees the file and not what a store remembers.
    Json stored() const { return read_json_file(path).value; }
    // Counts the copies of damaged files that lie beside the settings, recognised by the start of
    // their name.
    size_t files_kept_aside() const
    {
        size_t count = 0;
        for (const auto& entry : std::filesystem::directory_iterator(path.parent_path()))
            count += entry.path().filename().string().starts_with("settings.json.damaged-");
        return count;
    }
};

TEST_F(SettingsStoreTest, ANewFileHoldsTheDefaultsInTheirOrder)
{
    // Constructing the store is enough to write the file, as nothing has been set yet.
    SettingsStore settings(path);
    EXPECT_EQ(test::read_text(path), to_pretty_json(default_settings()));
    EXPECT_EQ(settings.get_setting("datev.extf700.account_length"), 8);
}

TEST_F(SettingsStoreTest, OnlyAnEmptyTextFallsBackToTheGivenDefault)
{
    // The empty text gives way to a default, but false and null are values and come back as they
    // are. The path d.e.f runs into a text at d.e, where nothing can lie below, so the default
    // answers.
    test::write_text(path, R"({"a": "", "b": false, "c": null, "d": {"e": "text"}})");
    SettingsStore settings(path);
    EXPECT_EQ(settings.get_setting("a", "de"), "de");
    EXPECT_EQ(settings.get_setting("a"), "");
    EXPECT_EQ(settings.get_setting("b", true), false);
    EXPECT_EQ(settings.get_setting("c", 5), nullptr);
    EXPECT_EQ(settings.get_setting("d.e.f", "none"), "none");
    // Writing below a text replaces that text with an object: "text" becomes {"f":1}.
    settings.set_setting("d.e.f", 1);
    EXPECT_EQ(stored()["d"].dump(), R"({"e":{"f":1}})");
}

TEST_F(SettingsStoreTest, AnyFileCanHoldSettings)
{
    const auto other = app_data.scratch() / "other" / "settings.json";
    // The file does not exist yet, and loading answers the defaults instead of failing.
    EXPECT_EQ(load_settings_from_path(other), default_settings());
    save_settings_to_path(other, {{"pdf", {{"language", "en"}}}});
    // Saving writes just what it is given. No defaults are mixed in, neither on saving nor on
    // loading again.
    EXPECT_EQ(load_settings_from_path(other).dump(), R"({"pdf":{"language":"en"}})");
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(SettingsStoreTest, TwoStoresKeepEachOthersChanges)
{
    SettingsStore a(path), b(path);
    // Makes the first store read the file before the second one writes. If it later saved that old
    // state as a whole, the tab set in between would be lost.
    a.get_pdf_theme();
    b.set_setting("erechnung.outer_tab", "Eingang");
    a.set_pdf_theme("Corporate");
    EXPECT_EQ(text_at(stored(), "erechnung.outer_tab"), "Eingang");
    EXPECT_EQ(text_at(stored(), "pdf.theme"), "Corporate");
}

TEST_F(SettingsStoreTest, AStoreAnswersWhatAnotherOneHasWritten)
{
    SettingsStore a(path), b(path);
    // This read gives the first store the chance to remember "de", which the next write through
    // the other store makes outdated.
    EXPECT_EQ(a.get(settings::PDF_LANGUAGE), "de");
    b.set(settings::PDF_LANGUAGE, "en");
    b.set_shared_db_settings(true, "/share/team.db", 5, SHARED_TEAM);
    EXPECT_EQ(a.get(settings::PDF_LANGUAGE), "en");
    EXPECT_TRUE(a.get_shared_db_settings().enabled);
}

TEST_F(SettingsStoreTest, ASettingHasATypeAndADefault)
{
    constexpr Setting<int> DAYS{"days", 14};
    constexpr Setting<bool> FLAG{"flag", true};
    // Null and the empty text mean that nothing is set, so both defaults apply. Zero is a value,
    // also when written as the text "0", and reads as false. An empty object is no number, hence
    // 14, yet as a flag it counts as false and not as the default.
    const struct {
        Json stored;
        int days;
        bool flag;
    } cases[] = {{nullptr, 14, true}, {"", 14, true}, {"30", 30, true}, {0, 0, false}, {"0", 0, false},
        {Json::object(), 14, false}};
    for (const auto& [value, days, flag] : cases) {
        EXPECT_EQ(DAYS.read(value), days) << value;
        EXPECT_EQ(FLAG.read(value), flag) << value;
    }
}

TEST_F(SettingsStoreTest, ADamagedFileAnswersDefaultsAndIsKeptBeforeTheNextWrite)
{
    // The first text breaks off in the middle, the second is valid JSON but no object. Both count
    // as damaged.
    for (const char* damaged : {"{\"pdf\": {\"langu", "[1, 2]"}) {
        test::write_text(path, damaged);
        // Taken anew in each turn, since the first turn leaves its own copy in the folder.
        const auto kept_before = files_kept_aside();
        SettingsStore settings(path);
        EXPECT_EQ(settings.get_pdf_language(), "de");
        EXPECT_FALSE(settings.problem().empty());
        EXPECT_EQ(test::read_text(path), damaged) << "reading must not touch the file";
        // The first write has to set the damaged file aside before it puts a new one in its place.
        settings.set_pdf_language("en");
        EXPECT_EQ(files_kept_aside(), kept_before + 1);
        EXPECT_EQ(text_at(stored(), "pdf.language"), "en");
    }
}

TEST_F(SettingsStoreTest, AFileThatCannotBeReadIsNeverReplaced)
{
    std::filesystem::create_directories(path); // a folder in its place reads as an error, also for root
    SettingsStore settings(path);
    EXPECT_EQ(settings.get_pdf_language(), "de");
    // Writing must fail loudly here, because success would mean that something unread had been
    // replaced.
    EXPECT_THROW(settings.set_pdf_language("en"), std::exception);
    EXPECT_TRUE(std::filesystem::is_directory(path));
}

TEST_F(SettingsStoreTest, ReportsTheSharedDatabaseNormalised)
{
    // Minutes of 0 or an unreadable text become 5, negative ones are raised to 1, and 2.7 is cut
    // to 2. A disabled database reports LOCAL_SINGLE whatever mode is stored, and an enabled one
    // with an unknown mode reports SHARED_SINGLE_WRITER.
    struct {
        const char* block;
        bool enabled;
        const char* mode;
        int stale_minutes;
    } cases[] = {
        {R"({"enabled": false, "mode": "TEAM_SERVICE_MODE"})", false, "LOCAL_SINGLE", 5},
        {R"({"enabled": true, "mode": " shared_team ", "stale_minutes": 0})", true, "SHARED_TEAM", 5},
        {R"({"enabled": true, "mode": "other", "stale_minutes": -3})", true, "SHARED_SINGLE_WRITER", 1},
        {R"({"enabled": "yes", "mode": "LOCAL_SINGLE", "stale_minutes": "abc"})", true, "LOCAL_SINGLE", 5},
        {R"({"stale_minutes": 2.7})", false, "LOCAL_SINGLE", 2},
    };
    for (const auto& expected : cases) {
        test::write_text(path, std::string(R"({"shared_db": )") + expected.block + "}");
        const auto settings = SettingsStore(path).get_shared_db_settings();
        EXPECT_EQ(settings.enabled, expected.enabled) << expected.block;
        EXPECT_EQ(settings.mode, expected.mode) << expected.block;
        EXPECT_EQ(settings.stale_minutes, expected.stale_minutes) << expected.block;
    }
}

TEST_F(SettingsStoreTest, ADisabledSharedDatabaseIsStoredAsLocalAndAnUnknownModeKeepsTheCurrentOne)
{
    SettingsStore settings(path);
    // The setter tidies before it stores: the path loses its blanks, 0 minutes become 5 and the
    // mode is written in capitals.
    settings.set_shared_db_settings(true, " /srv/team.db ", 0, "shared_team");
    EXPECT_EQ(stored()["shared_db"].dump(),
        R"({"enabled":true,"db_path":"/srv/team.db","stale_minutes":5,"mode":"SHARED_TEAM"})");
    // Relies on the call before, whose SHARED_TEAM is the current mode that an unknown one leaves
    // in place. Reading such a mode from the file gives SHARED_SINGLE_WRITER instead.
    settings.set_shared_db_settings(true, "/srv/team.db", 3, "nonsense");
    EXPECT_EQ(text_at(stored(), "shared_db.mode"), "SHARED_TEAM");
    settings.set_shared_db_settings(false, "", 3, "TEAM_SERVICE_MODE");
    EXPECT_EQ(text_at(stored(), "shared_db.mode"), "LOCAL_SINGLE");
}

TEST_F(SettingsStoreTest, MergingDefaultsAddsOnlyWhatIsMissing)
{
    // Here datev is a text, although the defaults keep an object under that name. Merging must
    // neither replace it nor descend into it, while pdf keeps its theme and may gain other
    // members.
    test::write_text(path, R"({"datev": "text", "pdf": {"theme": "Corporate"}, "own": 1})");
    SettingsStore settings(path);
    settings.merge_defaults();
    EXPECT_EQ(settings.get_setting("datev"), "text");
    EXPECT_EQ(settings.get_pdf_theme(), "Corporate");
    EXPECT_EQ(settings.get_setting("dunning.defaults.dunning_deadline_days_stage1"), 7);
    EXPECT_EQ(settings.get_setting("own"), 1);
}

TEST_F(SettingsStoreTest, OnboardingCountsOnlyForItsVersion)
{
    SettingsStore settings(path);
    // The completed flag alone does not count: version 0 is not the one that marking as completed
    // stores.
    settings.set_settings({{"onboarding.completed", true}, {"onboarding.version", 0}});
    EXPECT_FALSE(settings.is_onboarding_completed());
    settings.mark_onboarding_completed();
    EXPECT_TRUE(settings.is_onboarding_completed());
    settings.reset_onboarding();
    EXPECT_FALSE(settings.is_onboarding_completed());
}

TEST_F(SettingsStoreTest, RefusesAnUnknownBundleSource)
{
    SettingsStore settings(path);
    EXPECT_THROW(settings.set_bundle_source("internet"), std::invalid_argument);
    // The refused value must not have been stored before the exception left the setter.
    EXPECT_EQ(settings.get_bundle_source(), "auto");
}

}
}
