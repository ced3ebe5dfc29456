#include "foundation/paths.h"

#include "foundation/binding_context.h"
#include "foundation/json_file.h"
#include "foundation/mode_paths.h"
#include "foundation/runtime_manifest.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class PathsTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;

    ~PathsTest() override { publish_active_context({}); }
};

TEST_F(PathsTest, AFirstStartCreatesTheFolders)
{
    EXPECT_TRUE(init_paths());
    for (const char* folder :
        {"data/sqlite", "data/sales/snapshots", "data/document_attachments", "exports", "config"})
        EXPECT_TRUE(std::filesystem::is_directory(app_data.root() / folder)) << folder;
    EXPECT_FALSE(std::filesystem::exists(get_logs_root()));
}

TEST_F(PathsTest, ReportsFoldersThatCannotBeMade)
{
    test::write_text(app_data.root(), "a file in the way");
    EXPECT_FALSE(init_paths());
    EXPECT_FALSE(write_runtime_manifest());
}

TEST_F(PathsTest, WithoutTheVariableDataLiesInTheHomeFolder)
{
    platform::unset_environment(APPDATA_ENV);
    EXPECT_EQ(get_appdata_root(), platform::local_data_folder() / "Orvedo");
}

TEST_F(PathsTest, PdfFoldersFollowTheDocumentType)
{
    EXPECT_EQ(get_pdfs_dir("invoice"), app_data.root() / "exports/pdfs/invoices");
    EXPECT_EQ(get_pdfs_dir("OC"), app_data.root() / "exports/pdfs/order_confirmations");
    EXPECT_EQ(get_pdfs_dir("Credit"), app_data.root() / "exports/pdfs/credit");
}

TEST_F(PathsTest, FindsItsResourcesBesideTheProgram)
{
    EXPECT_EQ(get_build_manifest_path(), get_project_root() / "resources/build_manifest.json");
    EXPECT_TRUE(read_build_manifest());
    for (const char* language : {"de", "en-GB", "fr", ""})
        EXPECT_TRUE(std::filesystem::exists(get_help_index_path(language))) << language;
    EXPECT_EQ(get_help_index_path(" EN").parent_path().filename(), "en");
    EXPECT_EQ(get_help_index_path("fr").parent_path().filename(), "de");
}

TEST_F(PathsTest, DescribesTheStartInTheRuntimeManifest)
{
    const auto path = write_runtime_manifest();
    ASSERT_TRUE(path);
    const auto manifest = read_json_file(*path).value;
    EXPECT_EQ(manifest["paths"]["db_path"], get_db_path().string());
    EXPECT_EQ(manifest["active_context"]["bundle_id"], nullptr);
    EXPECT_EQ(manifest["policies_check"]["runtime_appdata_only"], true);
    EXPECT_TRUE(manifest["policies_check"]["violations"].empty());
}

TEST_F(PathsTest, TheConfiguredModeDecidesUntilSomethingIsBound)
{
    const auto shared = app_data.scratch() / "team" / "shared.db";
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
    EXPECT_EQ(get_artifacts_root(), shared.parent_path() / "artifacts");
    EXPECT_EQ(get_document_attachments_root(), app_data.root() / "data/document_attachments");
}

TEST_F(PathsTest, TheBindingInForceWins)
{
    const auto database = app_data.scratch() / "team.db";
    publish_active_context({.operating_mode = SHARED_TEAM,
        .db_path = database,
        .artifacts_root = app_data.scratch() / "artifacts"});
    EXPECT_EQ(get_artifact_db_path(), database);
    EXPECT_EQ(get_artifacts_root(), app_data.scratch() / "artifacts");
    EXPECT_EQ(get_document_attachments_root(), app_data.scratch() / "document_attachments");
}

TEST_F(PathsTest, AForeignDatabaseIdCannotLeadOutOfTheCheckoutFolder)
{
    const auto base = app_data.root() / "data/team_checkout";
    EXPECT_EQ(get_team_checkout_root("../../config").parent_path(), base);
    EXPECT_EQ(get_team_checkout_root(" ").filename(), "unknown");
    EXPECT_EQ(get_failclosed_db_path("..."), base / "blocked_runtime/unbound/failclosed_runtime.db");
    EXPECT_EQ(get_failclosed_db_path("a/b:c").parent_path().filename(), "a_b_c");
}

}
}
