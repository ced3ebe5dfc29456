/*
 * Checks what the clean-up functions delete, what they spare and what number they report, and how
 * a full reset moves the program's data aside. Each test lays out files in a temporary data
 * folder, runs one function or several in turn, and compares the return value with what is left on
 * disk. Backups get the closest look, because a copy made before a restore may hold the only
 * record of lost changes.
 */
#include "upkeep/cleanup.h"

#include "database/audit.h"
#include "database/change_journal.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/upkeep/admin.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/settings/settings_store.h"
#include "foundation/time.h"
#include "support/app_data.h"
#include "upkeep/reset.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::upkeep {

using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace fs = std::filesystem;

class Cleanup : public testing::Test {
protected:
    // Lists only the folder itself, not what lies deeper. The order is left open by the standard
    // library, so callers compare without regard to it.
    static std::vector<std::string> names_in(const fs::path& folder)
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder))
            names.push_back(entry.path().filename().string());
        return names;
    }

    test::TemporaryAppData data_;
};

TEST_F(Cleanup, KeepsTheNewestBackupsAndWhatRestoresHaveReplaced)
{
    // With one to keep, the backup of 5 January stays and those of the 4th and 2nd go, which makes
    // two. Copies made before a restore are spared, as is a file with a name of its own. The one
    // dated 2222 is spared too, and does not take the place of the newest.
    const auto folder = get_db_backup_dir();
    for (const char* name : {"orvedo_backup_20260105_120000.db", "orvedo_backup_20260104_120000.db",
             "orvedo_backup_20260103_120000_pre_restore.db", "orvedo_backup_20260102_120000.db",
             "orvedo_backup_20260101_120000_pre_restore.db", "Steuer 2025.db",
             "orvedo_backup_22220101_120000.db"})
        test::write_text(folder / name, "x");
    EXPECT_EQ(cleanup_old_backups(1), 0) << "there is no database to rely on";

    database::ensure_schema(get_db_path());
    EXPECT_EQ(cleanup_old_backups(1), 2);
    EXPECT_THAT(names_in(folder),
        UnorderedElementsAre("orvedo_backup_20260105_120000.db",
            "orvedo_backup_20260103_120000_pre_restore.db", "orvedo_backup_20260101_120000_pre_restore.db",
            "Steuer 2025.db", "orvedo_backup_22220101_120000.db"));
    // A negative number counts as none to keep, so the backup of 5 January goes as well. The
    // spared files stay even then.
    EXPECT_EQ(cleanup_old_backups(-1), 1);
    EXPECT_THAT(names_in(folder),
        UnorderedElementsAre("orvedo_backup_20260103_120000_pre_restore.db",
            "orvedo_backup_20260101_120000_pre_restore.db", "Steuer 2025.db",
            "orvedo_backup_22220101_120000.db"));
}

TEST_F(Cleanup, KeepsOnlyWhatARestoreHasReallyReplaced)
{
    database::ensure_schema(get_db_path());
    // Writes one change to both the journal and the audit trail. The connection closes at the end
    // of each call, before a backup or restore touches the file.
    const auto change_customer = [](const char* number) {
        auto db = database::open_connection(get_db_path(), database::Access::write);
        database::append_change_journal_entry(db, "customers", number, "UPSERT");
        database::append_audit_event(db, {.action = "customer_updated", .entity_id = number});
    };
    change_customer("10001");
    // Goes to the scratch folder, so what cleanup_old_backups counts below was not put into the
    // backup folder by this call. It holds the change to 10001 but not the one to 10002.
    const auto older = database::create_backup({}, data_.scratch()).backup_path;
    change_customer("10002");
    test::write_text(data_.scratch() / "letter.db", "x");
    EXPECT_FALSE(database::restore_db(data_.scratch() / "letter.db").ok);
    // The failed restore has left a copy behind but replaced nothing, so the copy may go even
    // though it was made before a restore.
    EXPECT_EQ(cleanup_old_backups(0), 1);
    EXPECT_TRUE(database::restore_db(older).ok);
    EXPECT_EQ(cleanup_old_backups(0), 0) << "nothing else knows the last change";

    // This backup equals the current database, and restoring it loses no entry in journal or
    // trail. The copy is kept all the same.
    const auto latest = database::create_backup({}, data_.scratch()).backup_path;
    EXPECT_TRUE(database::restore_db(latest).ok);
    EXPECT_EQ(cleanup_old_backups(0), 0)
        << "bank statements and reminders leave no trace in trail and journal";
}

TEST_F(Cleanup, SparesWhatTheActiveBundleNeeds)
{
    const auto bundles = get_xr_bundle_root();
    for (const char* name : {"alt", "neu"}) {
        fs::create_directories(bundles / name);
        test::write_text(get_xr_autogen_root(name) / "model.json", "{}");
    }
    test::write_text(bundles / "cache" / "x.zip", "x");
    // Makes "neu" the active bundle, so only the generated files of "alt" may go.
    write_current_bundle_id(bundles, "neu");
    EXPECT_EQ(cleanup_autogen(), 1);
    EXPECT_THAT(names_in(get_xr_autogen_root()), UnorderedElementsAre("neu"));
    EXPECT_EQ(cleanup_bundle_cache(), 1);
    // A second run finds nothing left and reports 0.
    EXPECT_EQ(cleanup_bundle_cache(), 0);
}

TEST_F(Cleanup, DeletesLogsAndEmptiesThoseInUse)
{
    test::write_text(get_logs_root() / "app.log", "Zeile");
    test::write_text(get_logs_root() / "pdfa" / "reports" / "report.xml", "x");
    // Counts both files, the report that is deleted and app.log, which stays in place with a size
    // of 0.
    EXPECT_EQ(cleanup_logs(), 2);
    EXPECT_EQ(fs::file_size(get_logs_root() / "app.log"), 0u);
}

TEST_F(Cleanup, AResetMovesEverythingIntoOneFolder)
{
    const auto root = get_appdata_root();
    database::ensure_schema(get_db_path());
    test::write_text(root / "config" / "settings.json", "{}");
    test::write_text(root / "data" / "logs" / "app.log", "x");
    const auto result = hard_reset();
    ASSERT_TRUE(result.ok) << result.error;
    // The new folder is all that is left at the top level. The database is found in it under its
    // former path, while the logs are not taken along.
    EXPECT_THAT(names_in(root), UnorderedElementsAre(result.kept_in.filename().string()));
    EXPECT_TRUE(fs::exists(result.kept_in / "data" / "sqlite" / "orvedo.db"));
    EXPECT_FALSE(fs::exists(result.kept_in / "data" / "logs"));
}

TEST_F(Cleanup, AResetThatFailsHalfwayChangesNothing)
{
    const auto root = get_appdata_root();
    database::ensure_schema(get_db_path());
    test::write_text(root / "exports" / "Mai.zip", "x");
    // What stands in the way of "exports", whichever second it is.
    const auto now = file_stamp();
    // The stamp ends in two digits for the second. They are cut off and replaced by 00 to 59, so
    // the folder that the reset will use already has a filled "exports" in it, which the move
    // cannot replace.
    for (int second = 0; second < 60; ++second)
        test::write_text(
            root / fmt::format("reset_{}{:02}", now.substr(0, now.size() - 2), second) / "exports" / "x",
            "x");
    const auto result = hard_reset();
    EXPECT_FALSE(result.ok);
    // Both are back in their places, so whatever was moved before the failure has been returned.
    EXPECT_TRUE(fs::exists(get_db_path()));
    EXPECT_TRUE(fs::exists(root / "exports" / "Mai.zip"));
}

TEST_F(Cleanup, AResetRefusesToTakeTheTeamsDatabaseAway)
{
    const auto shared = get_data_dir() / "team.db";
    test::write_text(shared, "x");
    // Points the settings to a database inside the data folder, which a reset would otherwise move
    // away together with everything else. The refusal has to name the file.
    SettingsStore(get_config_path()).set_shared_db_settings(false, shared.string(), 5);
    EXPECT_THAT(hard_reset().error, HasSubstr("team.db"));
    EXPECT_TRUE(fs::exists(shared));
}

}
