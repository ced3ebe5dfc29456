/*
 * Checks which mode, database and folders the path getters answer, first from the configuration
 * file and then from a published binding. Each row of the first test rewrites that file and asks
 * the getters straight after, so they must follow the file as it stands now. A published context
 * takes the place of the configured values. The last test feeds hostile ids to the checkout paths,
 * which must stay below their own folder.
 */
#include "foundation/settings/mode_paths.h"

#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class ModePathsTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;

    // The context is published outside the fixture and would outlast the test, so an empty one is
    // put back for the next.
    ~ModePathsTest() override { publish_active_context({}); }
};

TEST_F(ModePathsTest, TheConfiguredModeDecidesUntilSomethingIsBound)
{
    const auto shared = app_data.scratch() / "team" / "shared.db";
    // The operating mode and the storage mode may differ. TEAM_SERVICE_MODE holds even when
    // disabled and without a database, while artifacts stay local. A shared mode needs both the
    // switch and a path, or it falls back to LOCAL_SINGLE. An unknown mode becomes
    // SHARED_SINGLE_WRITER.
    struct {
        const char* enabled;
        std::string db_path;
        const char* mode;
        const char* operating_mode;
        const char* storage_mode;
    } cases[] = {
        {"false", "", "team_service_mode", "TEAM_SERVICE_MODE", "LOCAL_SINGLE"},
        {"false", shared, "SHARED_TEAM", "LOCAL_SINGLE", "LOCAL_SINGLE"},
        {"true", "", "SHARED_TEAM", "LOCAL_SINGLE", "LOCAL_SINGLE"},
        {"true", shared, "TEAM_CHECKOUT_MODE", "TEAM_CHECKOUT_MODE", "LOCAL_SINGLE"},
        {"1", shared, " shared_team ", "SHARED_TEAM", "SHARED_TEAM"},
        {"true", shared, "misspelt", "SHARED_SINGLE_WRITER", "SHARED_SINGLE_WRITER"},
    };
    for (const auto& expected : cases) {
        test::write_text(get_config_path(),
            std::string(R"({"shared_db": {"enabled": )") + expected.enabled + R"(, "db_path": ")"
                + expected.db_path + R"(", "mode": ")" + expected.mode + "\"}}");
        EXPECT_EQ(get_operating_mode(), expected.operating_mode) << expected.mode;
        EXPECT_EQ(get_artifact_storage_mode(), expected.storage_mode) << expected.mode;
        const bool live = std::string(expected.storage_mode) != "LOCAL_SINGLE";
        EXPECT_EQ(get_artifact_db_path(), live ? shared : get_db_path()) << expected.mode;
    }
    // The file of the last row is still in force here, so artifacts lie beside its shared.db,
    // while attachments stay in the local data folder.
    EXPECT_EQ(get_artifacts_root(), shared.parent_path() / "artifacts");
    EXPECT_EQ(get_document_attachments_root(), app_data.root() / "data/document_attachments");
}

TEST_F(ModePathsTest, TheBindingInForceWins)
{
    const auto database = app_data.scratch() / "team.db";
    publish_active_context({.operating_mode = SHARED_TEAM,
        .db_path = database,
        .artifacts_root = app_data.scratch() / "artifacts"});
    EXPECT_EQ(get_artifact_db_path(), database);
    EXPECT_EQ(get_artifacts_root(), app_data.scratch() / "artifacts");
    EXPECT_EQ(get_document_attachments_root(), app_data.scratch() / "document_attachments");

    std::filesystem::remove_all(app_data.scratch());
    // Called for their side effects alone: asking for a folder must not create it.
    get_artifacts_root();
    get_document_attachments_root();
    EXPECT_FALSE(std::filesystem::exists(app_data.scratch())) << "it would keep a share from coming back";
}

TEST_F(ModePathsTest, AForeignDatabaseIdCannotLeadOutOfTheCheckoutFolder)
{
    const auto base = app_data.root() / "data/team_checkout";
    // The id shrinks to a single segment, so its parent is still the base folder. An id with
    // nothing usable in it becomes "unknown", or "unbound" for the fail-closed database.
    EXPECT_EQ(get_team_checkout_root("../../config").parent_path(), base);
    EXPECT_EQ(get_team_checkout_root(" ").filename(), "unknown");
    EXPECT_EQ(get_failclosed_db_path("..."), base / "blocked_runtime/unbound/failclosed_runtime.db");
    EXPECT_EQ(get_failclosed_db_path("a/b:c").parent_path().filename(), "a_b_c");
}

}
}
