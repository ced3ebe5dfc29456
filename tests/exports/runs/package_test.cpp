/*
 * Checks that an export package comes out the same as a ZIP file and as a folder, and that a
 * failed one leaves no trace. The parameterized tests run once per form; unpacked brings both to a
 * folder on disk, so the same expectations fit. A package is filled through add_text, add_file and
 * add_listing and appears under its target with finish. The order of the additions matters,
 * because a listing covers what was added before it.
 */
#include "exports/runs/package.h"

#include "foundation/files/archive.h"
#include "foundation/hash.h"
#include "foundation/text.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::exports {

using testing::ElementsAre;
using testing::IsEmpty;

namespace fs = std::filesystem;

class PackageTest : public testing::TestWithParam<Package::Form> {
protected:
    PackageTest() { fs::create_directories(folder_); }

    bool is_zip() const { return GetParam() == Package::Form::zip; }
    fs::path target() const { return folder_ / (is_zip() ? "Paket.zip" : "Paket"); }
    // The content as it lies on a disk.
    fs::path unpacked(const fs::path& package)
    {
        if (!is_zip())
            return package;
        // Every call extracts into the same scratch folder, so a test should unpack once and keep
        // the path.
        EXPECT_TRUE(safe_extract_zip(package, data_.scratch() / "unpacked"));
        return data_.scratch() / "unpacked";
    }
    std::vector<std::string> names() const
    {
        std::vector<std::string> found;
        for (const auto& entry : fs::directory_iterator(folder_))
            found.push_back(entry.path().filename().string());
        return found;
    }

    test::TemporaryAppData data_;
    // Built from data_, so it must stay declared after it; members are initialized in the order of
    // their declaration.
    fs::path folder_ = data_.scratch() / "out";
    ExportJob job_;
};
INSTANTIATE_TEST_SUITE_P(Forms, PackageTest, testing::Values(Package::Form::zip, Package::Form::folder),
    [](const auto& form) { return form.param == Package::Form::zip ? "Zip" : "Folder"; });

TEST_P(PackageTest, ListsWhatStandsBeforeTheListFromItsOwnFolder)
{
    test::write_text(data_.scratch() / "re.pdf", "%PDF-1.7");
    const Package package(GetParam(), target(), job_);
    package.add_text("README.md", "außerhalb");
    const auto part = package.below("teil");
    part.add_text("b-c/zwei.txt", "2");
    part.add_file("b/re.pdf", data_.scratch() / "re.pdf");
    // Content may also come from a function; its text must reach the list with the same hash as
    // text given directly.
    part.add_text("A.txt", [] { return std::string("spät"); });
    // Covers only what was added under teil up to this point: README.md lies outside and
    // danach.txt comes later, so neither is listed. Names are relative to teil.
    part.add_listing("checksums.sha256", render_checksums);
    part.add_text("danach.txt", "nicht gelistet");

    const auto inside = unpacked(package.finish());
    EXPECT_EQ(test::read_text(inside / "teil/b/re.pdf"), "%PDF-1.7");
    // The order goes by path parts, not by plain characters: '-' sorts before '/', so comparing
    // whole strings would put b-c/zwei.txt ahead of b/re.pdf.
    EXPECT_EQ(test::read_text(inside / "teil/checksums.sha256"),
        sha256_hex("spät") + " *A.txt\n" + sha256_hex("%PDF-1.7") + " *b/re.pdf\n" + sha256_hex("2")
            + " *b-c/zwei.txt\n");
}

TEST_P(PackageTest, LeavesNothingAndKeepsTheOlderFileWhenItFails)
{
    // The target is already taken in both forms, as a file or as a folder with a file in it.
    test::write_text(is_zip() ? target() : target() / "alt.txt", "alt");
    const auto before = names();
    EXPECT_THROW(
        Package(GetParam(), target(), job_).add_file("x.pdf", data_.scratch() / "fehlt.pdf"), ExportError);

    bool stop = false;
    job_.cancelled = [&] { return stop; };
    {
        // The inner block ends the package's life before the folder is looked at, so whatever its
        // destructor clears away is gone by then.
        const Package package(GetParam(), target(), job_);
        package.add_text("a.txt", std::string(100'000, 'a'));
        // Raised only after the text was added, so the cancellation has to be noticed by finish.
        stop = true;
        EXPECT_THROW(package.finish(), ExportCancelled);
    }
    EXPECT_EQ(names(), before);
    EXPECT_EQ(test::read_text(is_zip() ? target() : target() / "alt.txt"), "alt");
}

TEST(FolderPackage, TakesTheNextFreeName)
{
    const test::TemporaryAppData data;
    const ExportJob job;
    const auto make = [&] {
        const Package package(Package::Form::folder, data.scratch() / "GOBD_20260514", job);
        package.add_text("a.txt", "a");
        // The name is read from the path that finish returns, since it can differ from the one
        // asked for.
        return package.finish().filename().string();
    };
    EXPECT_EQ(make(), "GOBD_20260514");
    EXPECT_EQ(make(), "GOBD_20260514_2");
}

}
