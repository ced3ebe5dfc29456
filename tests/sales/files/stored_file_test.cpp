/*
 * Copies a file that its owner alone may read and checks that the copy has the same text and is
 * readable for others.
 */
#include "sales/files/stored_file.h"

#include "platform/file.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

TEST(StoredFile, CanBeReadByColleaguesAlsoWhenItsSourceWasPrivate)
{
    const test::TemporaryAppData data;
    const auto source = data.scratch() / "private.xml";
    const auto target = data.scratch() / "Rechnungen" / "Müller.xml";
    platform::write_file_atomic(source, "<Invoice/>", platform::Access::owner_only);
    copy_file_atomic(source, target);

    EXPECT_EQ(platform::read_file(target).text, "<Invoice/>");
    using std::filesystem::perms;
    // The mask compares just these three bits, so further permissions on the copy do not matter.
    const auto readable = perms::owner_write | perms::group_read | perms::others_read;
    EXPECT_EQ(std::filesystem::status(target).permissions() & readable, readable);
}

}
}
