/*
 * Checks that killing a process in the middle of saving does not spoil the settings file. A child
 * process writes without end, the parent kills it after a short delay and then reads the file.
 */
#include "foundation/json_file.h"
#include "foundation/settings/settings_store.h"
#include "support/app_data.h"

#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace orvedo {
namespace {

// A process that changes the settings without pause is killed at a random moment, again and again.
TEST(Crash, ADyingProcessLeavesReadableSettings)
{
    const test::TemporaryAppData app_data;
    const auto path = app_data.root() / "config/settings.json";
    SettingsStore settings(path);
    // The fixed seed repeats the same delays, between 0.5 and 5.5 milliseconds, though the point
    // reached in the child still varies.
    std::mt19937 random(7);
    for (int round = 0; round < 200; ++round) {
        const pid_t child = ::fork();
        if (child == 0) {
            // The child never leaves this loop. The text grows from 0 to 49,000 characters and
            // starts over, so writes differ in length.
            for (int number = 0;; ++number)
                settings.set_setting(
                    "pdf.export_path", std::string(static_cast<size_t>(number % 50) * 1000, 'x'));
        }
        ::usleep(500 + random() % 5000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // The child has been waited for, so nothing is writing any more and the file is in its
        // final state.
        ASSERT_TRUE(read_json_file(path).ok()) << "round " << round;
    }
    EXPECT_EQ(SettingsStore(path).get_pdf_theme(), "custom");
}

}
}
