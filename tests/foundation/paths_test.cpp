/*
 * Checks where data, exports and resources are looked for, how file paths turn into URIs and back,
 * and whether the help pages hang together. Tests of the data folders compare with a temporary
 * root. Those of resources and help read the real files that come with the program, so they also
 * fail when such a file is missing or a link is broken.
 */
#include "foundation/paths.h"

#include "foundation/file_uri.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <regex>
#include <set>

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
    // A type without a folder name of its own gives its lower-case form, here "credit".
    EXPECT_EQ(get_pdfs_dir("Credit"), app_data.root() / "exports/pdfs/credit");
}

TEST_F(PathsTest, OtherAccountsCannotLookIntoTheData)
{
    std::filesystem::create_directories(app_data.root()); // by an older version
    // The folder already exists, so setting permissions only while creating it would not be
    // enough.
    ensure_app_dirs();
    EXPECT_EQ(std::filesystem::status(app_data.root()).permissions(), std::filesystem::perms::owner_all);
}

TEST(FileUri, LeadsBackToItsPath)
{
    // "ö" is two bytes in UTF-8 and becomes %C3%B6. Slashes and the colon of a drive stay as they
    // are, and a server path keeps both of its slashes after the three of the scheme.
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
    // Blanks and case do not matter, and a language without help falls back to German.
    EXPECT_EQ(get_help_index_path(" EN").parent_path().filename(), "en");
    EXPECT_EQ(get_help_index_path("fr").parent_path().filename(), "de");
}

TEST_F(PathsTest, TheHelpHasTheSamePagesInBothLanguagesAndLeadsToAll)
{
    // The first group is the page before "#", the second the place within it. Either may be empty.
    const std::regex link("<a href=\"([^\"#]*)#?([^\"]*)\"");
    // Index 0 holds the German pages and index 1 the English ones, following the bool of the loop.
    std::set<std::string> pages[2];
    for (const bool english : {false, true}) {
        const auto folder = get_help_index_path(english ? "en" : "de").parent_path();
        std::set<std::string> linked{"index.html"};
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            // The iterator stays valid although more names are inserted later, as a set does not
            // move its elements.
            const auto name = pages[english].insert(entry.path().filename().string()).first;
            const auto text = platform::read_file(entry.path()).text;
            for (std::sregex_iterator found(text.begin(), text.end(), link), end; found != end; ++found) {
                // A link such as "#top" names no page and means the one it stands on.
                const auto target = (*found)[1].length() ? (*found)[1].str() : *name;
                // Without a place the searched text is empty and is found at once, so only the
                // existence of the page is checked.
                const auto place = (*found)[2].length() ? "id=\"" + (*found)[2].str() + "\"" : "";
                const auto there = platform::read_file(folder / target);
                EXPECT_TRUE(there.ok() && there.text.find(place) != there.text.npos)
                    << entry.path() << ": " << found->str();
                if (*name == "index.html")
                    linked.insert(target);
            }
        }
        // The start page counts as linked from the outset. Both sets must agree, so a page that
        // the start page does not link to fails here.
        EXPECT_EQ(linked, pages[english]);
    }
    EXPECT_EQ(pages[0], pages[1]);
}

}
}
