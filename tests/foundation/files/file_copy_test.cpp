/*
 * Copies files and folders on real disks and checks that a copy is readable by others, that lack
 * of space is reported and that copying a file onto itself does no harm. The low-level copies
 * throw std::system_error, while the helpers at the end report failure by a value that tests as
 * false. A small disk, filled up on demand, provides the failures.
 */
#include "foundation/files/file_copy.h"

#include "foundation/files/common_files.h"
#include "platform/file.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

TEST(FileCopy, CanBeReadByColleaguesAlsoWhenItsSourceWasPrivate)
{
    const test::TemporaryAppData data;
    const auto source = data.scratch() / "private.xml";
    const auto target = data.scratch() / "Rechnungen" / "Müller.xml";
    // Only the owner may read the source; a copy that took over its permissions would shut the
    // others out. The target's folder does not exist yet either.
    platform::write_file_atomic(source, "<Invoice/>", platform::Access::owner_only);
    copy_file_atomic(source, target);

    EXPECT_EQ(platform::read_file(target).text, "<Invoice/>");
    using std::filesystem::perms;
    // All three bits must be set; comparing with the mask itself keeps one of them from being
    // enough.
    const auto readable = perms::owner_write | perms::group_read | perms::others_read;
    EXPECT_EQ(std::filesystem::status(target).permissions() & readable, readable);
}

// The first photo that no longer fits is easily taken for stored, though its end is missing.
TEST(FileCopy, OnAFullDiskIsWholeOrNotThere)
{
    const test::TemporaryAppData data;
    const auto photos = data.scratch() / "photos";
    test::write_text(photos / "1.jpg", std::string(3 << 20, 'x'));
    const auto disk = data.scratch() / "disk";
    test::on_small_disk(disk, 4, [&] {
        // True only for the error of a full disk. A copy that succeeds or fails with another code
        // gives false, and an exception of another type ends the test.
        const auto refused = [&](const std::function<void()>& copy) {
            try {
                copy();
                return false;
            } catch (const std::system_error& error) {
                return error.code() == std::errc::no_space_on_device;
            }
        };
        // Takes 3 MiB of the small disk, so the next photo of the same size finds room for just a
        // part.
        copy_file_atomic(photos / "1.jpg", disk / "1.jpg");
        for (const bool is_full : {false, true}) { // room for a part, or for nothing
            if (is_full)
                test::fill_disk(disk);
            EXPECT_TRUE(refused([&] { copy_file_atomic(photos / "1.jpg", disk / "2.jpg"); })) << is_full;
            EXPECT_TRUE(refused([&] { platform::copy_folder(photos, disk / "all"); })) << is_full;
        }
    });
}

TEST(FileCopy, OntoItselfLeavesItWhole)
{
    const test::TemporaryAppData data;
    const auto photo = data.scratch() / "1.jpg", link = data.scratch() / "link.jpg";
    test::write_text(photo, "x");
    std::filesystem::create_symlink(photo, link);
    // The link is a different path to the same file, so comparing paths would not notice it.
    // Opening the target for writing would empty the source before it is read.
    for (const auto& target : {photo, link})
        EXPECT_THROW(platform::copy_file_with_time(photo, target), std::system_error);
    EXPECT_EQ(test::read_text(photo), "x");
}

TEST(CommonFiles, SayWhetherItWorked)
{
    const test::TemporaryAppData data;
    const auto state = data.scratch() / "state.json";
    EXPECT_FALSE(atomic_read_json(state));
    EXPECT_TRUE(atomic_write_json(state, {{"open", 3}}));
    EXPECT_TRUE(safe_copy_file(state, data.scratch() / "kept" / "state.json"));
    EXPECT_EQ(atomic_read_json(data.scratch() / "kept" / "state.json"), Json({{"open", 3}}));
    // The target exists here, and the read below shows that a failed copy leaves it usable.
    EXPECT_FALSE(safe_copy_file(data.scratch() / "missing", state));
    EXPECT_TRUE(atomic_read_json(state));
}

}
}
