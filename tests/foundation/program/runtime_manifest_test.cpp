/*
 * Checks what a first start leaves on disk: the application's folders and a manifest describing
 * paths, active bundle and policy checks. The tests begin with an empty temporary root, or with a
 * file in its place to force a failure.
 */
#include "foundation/program/runtime_manifest.h"

#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/program/startup.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class FirstStartTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
};

TEST_F(FirstStartTest, CreatesTheFolders)
{
    EXPECT_TRUE(init_paths());
    for (const char* folder :
        {"data/sqlite", "data/sales/snapshots", "data/document_attachments", "exports", "config"})
        EXPECT_TRUE(std::filesystem::is_directory(app_data.root() / folder)) << folder;
    // The logs folder is not part of this setup, so a start without anything to log leaves none
    // behind.
    EXPECT_FALSE(std::filesystem::exists(get_logs_root()));
}

TEST_F(FirstStartTest, ReportsFoldersThatCannotBeMade)
{
    // With a file where the root should be, no folder can be made below it. Both calls report this
    // through their result.
    test::write_text(app_data.root(), "a file in the way");
    EXPECT_FALSE(init_paths());
    EXPECT_FALSE(write_runtime_manifest());
}

TEST_F(FirstStartTest, DescribesTheStartInTheRuntimeManifest)
{
    const auto path = write_runtime_manifest();
    ASSERT_TRUE(path);
    const auto manifest = read_json_file(*path).value;
    EXPECT_EQ(manifest["paths"]["db_path"], get_db_path().string());
    // No bundle has been chosen, which is written as null.
    EXPECT_EQ(manifest["active_context"]["bundle_id"], nullptr);
    EXPECT_EQ(manifest["policies_check"]["runtime_appdata_only"], true);
    EXPECT_TRUE(manifest["policies_check"]["violations"].empty());
}

}
}
