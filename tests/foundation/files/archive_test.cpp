/*
 * Packs small archives into a scratch folder, extracts them into a folder beside it and checks the
 * returned status, the message and what is left on disk. The fixture's target folder lives as long
 * as one test, so later steps meet what earlier ones left there, while packing again replaces the
 * archive. The check of entry names runs alone, without a disk. Removing a tree and cleaning up
 * old files are tried on the same target folder.
 */
#include "foundation/files/archive.h"

#include "support/app_data.h"
#include "support/small_disk.h"

#include <gtest/gtest.h>
#include <zip.h>

namespace orvedo {
namespace {

namespace fs = std::filesystem;

class ArchiveTest : public testing::Test {
protected:
    // Must stay the first member: the two paths below are initialised from its scratch folder, in
    // the order of declaration.
    test::TemporaryAppData app_data;
    fs::path zip_path = app_data.scratch() / "in.zip";
    fs::path target = app_data.scratch() / "out";

    void pack(const std::vector<std::pair<std::string, std::string>>& files)
    {
        zip_t* zip = zip_open(zip_path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
        // libzip only keeps pointers to these buffers and reads them in zip_close, so the texts
        // must live until then. The callers' temporaries do, as they last to the end of the call.
        for (const auto& [name, text] : files)
            zip_file_add(
                zip, name.c_str(), zip_source_buffer(zip, text.data(), text.size(), 0), ZIP_FL_ENC_UTF_8);
        ASSERT_EQ(zip_close(zip), 0);
    }
    size_t files() const
    {
        size_t count = 0;
        // Throws when the target does not exist, so a count of 0 also shows that the folder itself
        // is there. Folders are not counted.
        for (const auto& entry : fs::recursive_directory_iterator(target))
            count += entry.is_regular_file();
        return count;
    }
};

TEST_F(ArchiveTest, ExtractsWantedFilesReadOnly)
{
    pack({{"a/FILE.XML", "<x/>"}, {"readme.TXT", "text"}, {"a/b.c.xml", "<y/>"}});
    // The filter ignores case and looks at the last extension: FILE.XML and b.c.xml pass,
    // readme.TXT does not, which leaves two files.
    EXPECT_TRUE(safe_extract_zip(zip_path, target, {.extensions = {".xml"}}));
    EXPECT_EQ(test::read_text(target / "a/FILE.XML"), "<x/>");
    EXPECT_EQ(files(), 2u);
    EXPECT_EQ(fs::status(target / "a/b.c.xml").permissions() & fs::perms::owner_write, fs::perms::none);
    EXPECT_TRUE(safe_extract_zip(zip_path, target)) << "read-only files of an earlier run are replaced";
}

TEST_F(ArchiveTest, NothingStaysOfARefusedArchive)
{
    using Status = UnzipResult::Status;
    // Has to come before the first pack, while there is no archive yet.
    EXPECT_EQ(safe_extract_zip(zip_path, target).status, Status::missing);
    // The first entry is harmless, so the final count of 0 also covers files that precede the
    // refused one.
    pack({{"docs/a.txt", "a"}, {"docs/../../x.txt", "x"}});
    const auto refused = safe_extract_zip(zip_path, target);
    EXPECT_EQ(refused.status, Status::unsafe_name);
    EXPECT_EQ(refused.message, "Unsicherer Pfad erkannt: docs/../../x.txt");
    // Together 1,048,577 bytes, one more than 1024 * 1024.
    pack({{"small.txt", "a"}, {"large.txt", std::string(1024 * 1024, 'x')}});
    EXPECT_EQ(safe_extract_zip(zip_path, target, {.megabytes = 1}).status, Status::too_large);
    EXPECT_EQ(safe_extract_zip(zip_path, target, {.entries = 1}).status, Status::too_many_entries);
    // Both names have nine characters, so a limit of 10 is exceeded only because the target folder
    // counts as well.
    EXPECT_EQ(safe_extract_zip(zip_path, target, {.longest_path = 10}).status, Status::path_too_long);
    test::write_text(zip_path, "no archive");
    EXPECT_EQ(safe_extract_zip(zip_path, target).status, Status::damaged);
    EXPECT_EQ(files(), 0u);
}

TEST_F(ArchiveTest, NothingStaysOfAnArchiveForWhichTheDiskIsTooSmall)
{
    pack({{"a.txt", "a"}, {"b.txt", std::string(2 << 20, 'x')}});
    test::on_small_disk(target, 1, [&] {
        const auto refused = safe_extract_zip(zip_path, target);
        EXPECT_EQ(refused.status, UnzipResult::Status::not_written);
        EXPECT_EQ(refused.message, "Auf dem Laufwerk ist kein Platz mehr.\n" + target.string());
        EXPECT_EQ(files(), 0u);
    });
}

TEST_F(ArchiveTest, RefusesLinks)
{
    pack({{"a/link", "/etc/passwd"}});
    zip_t* zip = zip_open(zip_path.c_str(), 0, nullptr);
    // The upper 16 bits hold the Unix mode; 0120000 marks a symbolic link, whose content is the
    // path it points to.
    zip_file_set_external_attributes(zip, 0, 0, ZIP_OPSYS_UNIX, 0120777u << 16);
    ASSERT_EQ(zip_close(zip), 0);
    EXPECT_EQ(safe_extract_zip(zip_path, target).status, UnzipResult::Status::link);
}

TEST_F(ArchiveTest, RemovesWhatItExtractedButNothingBehindALink)
{
    const auto elsewhere = app_data.scratch() / "elsewhere";
    test::write_text(elsewhere / "kept.txt", "kept");
    pack({{"a/b/c.txt", "c"}});
    ASSERT_TRUE(safe_extract_zip(zip_path, target));
    fs::create_directory_symlink(elsewhere, target / "a/link");
    fs::create_symlink(elsewhere / "missing", target / "a/dangling");
    // Without write and search permission on the folder, an ordinary user cannot delete c.txt, so
    // remove_tree has to deal with permissions first.
    fs::permissions(target / "a/b", fs::perms::owner_read);
    remove_tree(target);
    EXPECT_FALSE(fs::exists(target));
    EXPECT_EQ(test::read_text(elsewhere / "kept.txt"), "kept");
    // Removing a tree that is already gone must not throw.
    remove_tree(target);
}

TEST_F(ArchiveTest, LeavesOutWhatSystemsPutIntoArchives)
{
    pack({{"a/.DS_Store", "x"}, {"__MACOSX/a/._x.xsd", "x"}, {"a/x..y.xsd", "<x/>"}});
    EXPECT_TRUE(safe_extract_zip(zip_path, target));
    EXPECT_EQ(files(), 1u);
    EXPECT_EQ(test::read_text(target / "a/x..y.xsd"), "<x/>");
}

TEST(SafeEntryName, StaysBelowTheFolder)
{
    for (const char* name : {"a/b.c.txt", ".config/b.txt", "a//./b", "Ordner/ä.xml", "file..txt"})
        EXPECT_TRUE(is_safe_entry_name(name)) << name;
    // Backslashes and drive letters count although the tests may run where they are ordinary
    // characters. A blank after the two dots does not hide them, and a name that leaves nothing
    // below the folder is refused too.
    for (const char* name : {"C:x.txt", "/etc/x", "\\x", "..\\x", "a/../b", "a/.. /b", "", "./"})
        EXPECT_FALSE(is_safe_entry_name(name)) << name;
}

TEST_F(ArchiveTest, CleansUpOnlyOldFiles)
{
    using namespace std::chrono_literals;
    test::write_text(target / "sub/old.txt", "");
    test::write_text(target / "new.txt", "");
    // The ages of 25 and 23 hours lie on either side of the limit. Only the older file goes, and
    // its emptied folder stays.
    fs::last_write_time(target / "sub/old.txt", fs::file_time_type::clock::now() - 25h);
    fs::last_write_time(target / "new.txt", fs::file_time_type::clock::now() - 23h);
    EXPECT_EQ(cleanup_temp_files(target), 1);
    EXPECT_TRUE(fs::exists(target / "sub"));
    EXPECT_EQ(cleanup_temp_files(app_data.scratch() / "absent"), 0);
}

}
}
