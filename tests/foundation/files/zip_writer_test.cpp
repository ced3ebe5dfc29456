/*
 * Writes archives from files and from texts made on demand, then extracts or compares them. Adding
 * an entry only registers it and checks its name and source; the work happens in write. Until that
 * succeeds, the older file at the target must stay as it was, with nothing left beside it.
 */
#include "foundation/files/zip_writer.h"

#include "foundation/files/archive.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

namespace fs = std::filesystem;

class ZipWriterTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    fs::path folder = app_data.scratch() / "packages";
    fs::path target = folder / "Übergabe.zip";

    // Counts the target too, so 1 means that no temporary file was left.
    size_t files_beside_target() const
    {
        return static_cast<size_t>(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
    }
};

TEST_F(ZipWriterTest, WritesFilesAndTextsThatAreMadeInTurn)
{
    test::write_text(app_data.scratch() / "in/b/ä.txt", "file");
    test::write_text(app_data.scratch() / "in/a.txt", "");
    int made = 0;
    ZipWriter zip(target);
    for (const std::string name : {"a.txt", "b/ä.txt"})
        zip.add_file("top/" + name, app_data.scratch() / ("in/" + name));
    // The function is called during write, not here, so made is still 0 before it and 5 after.
    for (int i = 0; i < 5; ++i)
        zip.add_text("top/texts/" + std::to_string(i), [&made, i] {
            ++made;
            return std::string(100'000, static_cast<char>('0' + i));
        });
    EXPECT_EQ(made, 0);
    double last_share = 0;
    EXPECT_TRUE(zip.write({.progress = [&](double share) { last_share = share; }}));
    EXPECT_EQ(last_share, 1.0);
    EXPECT_EQ(made, 5);

    const auto out = app_data.scratch() / "out";
    // Two files and five texts.
    EXPECT_EQ(safe_extract_zip(target, out).files, 7u);
    EXPECT_EQ(test::read_text(out / "top/b/ä.txt"), "file");
    EXPECT_EQ(test::read_text(out / "top/texts/3"), std::string(100'000, '3'));
}

TEST_F(ZipWriterTest, LeavesTheOlderFileWhenCancelledOrFailed)
{
    test::write_text(target, "older");
    {
        ZipWriter zip(target);
        zip.add_text("a", std::string(1'000'000, 'a'));
        // Cancelling is no error: write returns false instead of throwing.
        EXPECT_FALSE(zip.write({.cancelled = [] { return true; }}));
    }
    {
        ZipWriter zip(target);
        zip.add_text("a", "a");
        // An exception from the function that makes the text comes out of write with its own type,
        // not as a ZipError.
        zip.add_text("b", []() -> std::string { throw std::domain_error("no snapshot"); });
        EXPECT_THROW(zip.write(), std::domain_error);
    }
    {
        ZipWriter zip(target);
        EXPECT_THROW(zip.add_file("a", folder / "missing"), ZipError);
        zip.add_text("a", "a");
        // A second entry of the same name is refused at once, without waiting for write.
        EXPECT_THROW(zip.add_text("a", "twice"), ZipError);
    }
    EXPECT_EQ(test::read_text(target), "older");
    EXPECT_EQ(files_beside_target(), 1u);
}

TEST_F(ZipWriterTest, EqualContentGivesEqualBytes)
{
    const auto source = app_data.scratch() / "a.txt";
    std::string archives[2];
    for (auto& archive : archives) {
        test::write_text(source, "a");
        // Comparing addresses tells the first round from the second, and their difference is the
        // index. The rounds thus differ in permissions and by about an hour in time, and neither
        // may reach the archive.
        fs::permissions(source, &archive == archives ? fs::perms::owner_read : fs::perms::owner_all);
        fs::last_write_time(
            source, fs::file_time_type::clock::now() - std::chrono::hours(&archive - archives));
        ZipWriter zip(target, ZipWriter::Times::fixed);
        zip.add_file("a.txt", source);
        zip.write();
        archive = test::read_text(target);
        // After the first round the file is read-only, so an ordinary user could not write it
        // again without removing it.
        fs::remove(source);
    }
    EXPECT_EQ(archives[0], archives[1]);
}

}
}
