/*
 * Runs the preparation for a start and looks at the environment variables and settings it leaves
 * behind. It works on the real folder of the test program, which the temporary data folder does
 * not cover. What a test puts there, the variables and the instance guard are therefore cleared
 * after each test.
 */
#include "foundation/startup.h"

#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "platform/identity.h"
#include "platform/single_instance.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class StartTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    std::filesystem::path program = platform::executable_path().parent_path();

    ~StartTest() override
    {
        platform::release_single_instance_guard();
        for (const char* variable : {"FONTCONFIG_FILE", "FONTCONFIG_PATH", "FONTCONFIG_CACHE"})
            platform::unset_environment(variable);
        std::filesystem::remove_all(program / "runtime");
        std::filesystem::remove(program / "settings.json");
    }
};

TEST_F(StartTest, UsesOnlyWhatIsShipped)
{
    // A value inherited from outside must be dropped when the program ships nothing to replace it.
    platform::set_environment("FONTCONFIG_CACHE", "inherited");
    EXPECT_TRUE(prepare_start());
    EXPECT_EQ(platform::environment("FONTCONFIG_CACHE"), "");
    EXPECT_EQ(platform::environment("FONTCONFIG_FILE"), "");
    // The next start in this same process has to be able to take the guard again.
    platform::release_single_instance_guard();

    test::write_text(program / "runtime/fontconfig/fonts/fonts.conf", "<fontconfig/>");
    std::filesystem::create_directories(program / "runtime/fontconfig/cache");
    EXPECT_TRUE(prepare_start());
    EXPECT_EQ(platform::environment("FONTCONFIG_FILE"), program / "runtime/fontconfig/fonts/fonts.conf");
    EXPECT_EQ(platform::environment("FONTCONFIG_CACHE"), "") << "an empty cache is none";
}

TEST_F(StartTest, TakesOverTheOldSettingsBeforeNewOnesAreMade)
{
    // Were the defaults written first, the old file could no longer move in and "own" would be
    // missing.
    test::write_text(program / "settings.json", R"({"own": 1})");
    EXPECT_TRUE(prepare_start());
    EXPECT_EQ(read_json_file(get_config_path()).value["own"], 1);
}

}
}
