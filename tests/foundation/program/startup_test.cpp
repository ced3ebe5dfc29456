/*
 * Checks the preparation of a start twice in one process, first without and then with a fontconfig
 * folder beside the program. It covers environment variables, the takeover of old settings and the
 * single-instance guard.
 */
#include "foundation/program/startup.h"

#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "platform/identity.h"
#include "platform/single_instance.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

// One test for all of it: these files lie beside the test program, which other processes share.
TEST(Start, UsesWhatLiesBesideTheProgramAndNothingElse)
{
    const test::TemporaryAppData app_data;
    const auto program = platform::executable_path().parent_path();
    test::write_text(program / "settings.json", R"({"own": 1})");
    // A value inherited from the calling process must not survive when the program has no cache of
    // its own.
    platform::set_environment("FONTCONFIG_CACHE", "inherited");

    EXPECT_TRUE(prepare_start());
    EXPECT_EQ(platform::environment("FONTCONFIG_CACHE"), "");
    EXPECT_EQ(platform::environment("FONTCONFIG_FILE"), "");
    EXPECT_EQ(read_json_file(get_config_path()).value["own"], 1) << "old settings come before new ones";
    // The guard taken by the first start has to be given back before the second can take it in the
    // same process.
    platform::release_single_instance_guard();

    test::write_text(program / "runtime/fontconfig/fonts/fonts.conf", "<fontconfig/>");
    std::filesystem::create_directories(program / "runtime/fontconfig/cache");
    EXPECT_TRUE(prepare_start());
    EXPECT_EQ(platform::environment("FONTCONFIG_FILE"), program / "runtime/fontconfig/fonts/fonts.conf");
    EXPECT_EQ(platform::environment("FONTCONFIG_CACHE"), "") << "an empty cache is none";

    // What follows undoes changes outside the temporary folder: the guard, the variables and the
    // files beside the program.
    platform::release_single_instance_guard();
    platform::unset_environment("FONTCONFIG_FILE");
    platform::unset_environment("FONTCONFIG_PATH");
    std::filesystem::remove_all(program / "runtime");
    std::filesystem::remove(program / "settings.json");
}

}
}
