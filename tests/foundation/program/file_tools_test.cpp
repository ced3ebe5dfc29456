/*
 * Checks the file helpers: comparing digests, measuring folders, packing and unpacking archives,
 * switching the active bundle and setting the base folder. The tests build a small tree in a
 * scratch folder and compare counts, sizes or return values. Missing files and folders are tried
 * along the way, and those calls answer with false or zero instead of throwing.
 */
#include "foundation/files/archive.h"
#include "foundation/files/file_integrity.h"
#include "foundation/files/folder_size.h"
#include "foundation/files/zip_folder.h"
#include "foundation/paths.h"
#include "foundation/program/base_dir.h"
#include "foundation/program/bundle_alias.h"
#include "foundation/program/bundle_pointer.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

namespace fs = std::filesystem;

class FileTools : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    // Only the path is set here. The folder comes into being with the first file written into it.
    fs::path folder = app_data.scratch() / "files";
};

TEST_F(FileTools, AFileIsKnownByItsDigest)
{
    test::write_text(folder / "a.txt", "abc");
    struct {
        const char* algorithm;
        const char* digest;
        // The digest may be written in capitals, but it has to belong to the named algorithm: the
        // SHA-1 digest is refused as MD5.
        bool same;
    } cases[] = {
        {"sha256", "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD", true},
        {"sha1", "a9993e364706816aba3e25717850c26c9cd0d89d", true},
        {"md5", "900150983cd24fb0d6963f7d28e17f72", true},
        {"md5", "a9993e364706816aba3e25717850c26c9cd0d89d", false},
        {"sha512", "", false},
    };
    for (const auto& [algorithm, digest, same] : cases)
        EXPECT_EQ(verify_file_integrity(folder / "a.txt", digest, algorithm), same) << algorithm;
    EXPECT_FALSE(verify_file_integrity(folder / "missing.txt", cases[0].digest));
}

TEST_F(FileTools, CountsWhatAFolderHolds)
{
    test::write_text(folder / "a.txt", std::string(1024 * 1024, 'x'));
    test::write_text(folder / "deep/er/b.txt", std::string(512 * 1024, 'x'));
    const auto size = get_directory_size(folder);
    // 1024 KiB and 512 KiB make exactly 1.5 MB, a value a double holds without rounding, so it can
    // be compared directly.
    EXPECT_EQ(size.size_mb, 1.5);
    EXPECT_EQ(size.file_count, 2);
    // "deep" and "deep/er" are counted, the measured folder itself is not.
    EXPECT_EQ(size.dir_count, 2);
    EXPECT_EQ(get_directory_size(folder / "missing").file_count, 0);
    EXPECT_EQ(get_file_size_mb(folder / "deep/er/b.txt"), 0.5);
    EXPECT_EQ(get_file_size_mb(folder / "missing"), 0.0);
}

TEST_F(FileTools, PacksTheFilesThatMatch)
{
    for (const char* name : {"a.xml", "docs/b.xml", "deep/docs/c.xml", "docs/d.txt"})
        test::write_text(folder / name, name);
    // The archive lies in the folder it packs, so from the second run on it is among the files
    // found there.
    const auto zip = folder / "all.zip";
    const auto packed = [&](const std::vector<std::string>& patterns) {
        const auto out = app_data.scratch() / "out";
        // Files left from an earlier run would be counted again.
        remove_tree(out);
        EXPECT_TRUE(create_zip_archive(folder, zip, patterns));
        EXPECT_TRUE(safe_extract_zip(zip, out));
        return get_directory_size(out).file_count;
    };
    EXPECT_EQ(packed({}), 4);
    EXPECT_EQ(packed({}), 4) << "without the archive of the first run";
    EXPECT_EQ(packed({"*.xml"}), 3);
    EXPECT_EQ(packed({"docs/*.xml"}), 2);
    EXPECT_FALSE(create_zip_archive(folder / "missing", zip));
}

TEST_F(FileTools, ANewActiveBundleTakesThePlaceOfTheOldFolder)
{
    test::write_text(folder / "current/old.txt", "old");
    fs::create_directories(folder / "xrechnung-3.0.2");
    // A missing bundle, or "current" as its own target, is refused before anything is removed, so
    // the old folder is still there.
    EXPECT_FALSE(set_dir_alias_current(folder, "missing"));
    EXPECT_FALSE(set_dir_alias_current(folder, "current"));
    EXPECT_TRUE(fs::exists(folder / "current/old.txt"));
    // The choice is recorded in the pointer, and the real folder named "current" is removed with
    // its content.
    EXPECT_TRUE(set_dir_alias_current(folder, "xrechnung-3.0.2"));
    EXPECT_EQ(read_current_bundle_id(folder), "xrechnung-3.0.2");
    EXPECT_FALSE(fs::exists(folder / "current"));
}

TEST_F(FileTools, TheBaseFolderCanBeSet)
{
    EXPECT_EQ(get_base_dir(), get_project_root());
    set_base_dir(folder);
    EXPECT_EQ(get_base_dir(), folder);
    // The base folder is kept beyond this test, so it is cleared for others in the same process.
    set_base_dir({});
}

}
}
