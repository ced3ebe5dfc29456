/*
 * Checks that a failure to write a file reaches the user in the program's own words with the
 * file's name, while a message already meant for him stays as it is.
 */
#include "database/failure_text.h"

#include "platform/file.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

using namespace orvedo;

TEST(FailureText, NamesTheFileAndNotTheSystemsWords)
{
    const test::TemporaryAppData data;
    // 304 characters, above the 255 that common file systems allow for a name.
    const auto file = data.scratch() / (std::string(300, 'x') + ".xml");
    try {
        platform::write_file_atomic(file, "text");
        FAIL() << "no system takes such a name";
    } catch (const std::exception& error) {
        const auto text = database::describe_failure(error);
        EXPECT_THAT(text, testing::StartsWith("Der Name der Datei ist zu lang."));
        EXPECT_THAT(text, testing::HasSubstr("xxx"));
        EXPECT_THAT(text, testing::Not(testing::HasSubstr("too long")));
    }
    EXPECT_EQ(database::describe_failure(std::runtime_error("Die Nummer fehlt.")), "Die Nummer fehlt.");
}
