#include "foundation/paths.h"

#include "foundation/file_uri.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class PathsTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
};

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

TEST_F(PathsTest, OtherAccountsCannotLookIntoTheData)
{
    std::filesystem::create_directories(app_data.root()); // by an older version
    ensure_app_dirs();
    EXPECT_EQ(std::filesystem::status(app_data.root()).permissions(), std::filesystem::perms::owner_all);
}

TEST(FileUri, LeadsBackToItsPath)
{
    const std::pair<const char*, const char*> cases[]
        = {{"/home/a/Söhne & Co.png", "file:///home/a/S%C3%B6hne%20%26%20Co.png"},
            {"C:/a/b.png", "file:///C:/a/b.png"}, {"//server/share/a", "file:////server/share/a"}};
    for (const auto& [path, uri] : cases) {
        EXPECT_EQ(to_file_uri(path), uri);
        EXPECT_EQ(path_from_file_uri(uri), path);
    }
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

}
}
