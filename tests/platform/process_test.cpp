/*
 * Runs real shell commands through run_child and checks what comes back: output, exit code, time
 * limit and start errors. The durations matter as much as the texts, because a sleeping descendant
 * that keeps the output pipe open would otherwise hold up the caller.
 */
#include "platform/process.h"

#include <gtest/gtest.h>

namespace orvedo::platform {
namespace {

using namespace std::chrono_literals;

TEST(RunChild, PassesArgumentsInputAndEnvironmentUnchanged)
{
    // More than a Linux pipe usually holds, 64 KiB, so the input has to be fed while the child
    // reads.
    const std::string input(300'000, 'x');
    const auto result
        = run_child({.arguments = {"sh", "-c", "wc -c; echo \"$1|$GREETING\" >&2; exit 3", "sh", "a b;$(id)"},
            .environment = {{"GREETING", "Grüß Gott"}},
            .input = input});
    EXPECT_EQ(result.exit_code, 3);
    EXPECT_EQ(std::stoi(result.output), 300'000);
    EXPECT_EQ(result.errors, "a b;$(id)|Grüß Gott\n");
}

TEST(RunChild, EndsGrandchildrenAtTheTimeLimit)
{
    // Both sleepers inherit the output. Ending just the shell would leave them running and the
    // pipe open for 30 seconds.
    const auto result = run_child({.arguments = {"sh", "-c", "sleep 30 & sleep 30"}, .time_limit = 200ms});
    EXPECT_TRUE(result.timed_out);
    EXPECT_FALSE(result.exit_code);
    EXPECT_LT(result.duration, 5s);
}

TEST(RunChild, AsksAProgramToEndBeforeItIsKilled)
{
    struct {
        const char* at_the_request;
        const char* output;
    } cases[] = {{"exit", ""}, {"echo stays", "begins\nstays\n"}};
    for (const auto& [at_the_request, output] : cases) {
        const auto folder = std::filesystem::temp_directory_path() / "orvedo_asked_to_end";
        std::filesystem::create_directories(folder);
        // The removed folder proves that the request arrived. The sleeps are short because a shell
        // runs its trap after the current foreground command has ended.
        const auto script = std::string("trap 'rmdir \"$0\"; ") + at_the_request
            + "' TERM; echo begins; while true; do sleep 0.05; done";
        // Its parent ends at once when it is asked, too.
        const auto result = run_child(
            {.arguments = {"sh", "-c", "sh -c \"$1\" \"$0\" & wait", folder, script}, .time_limit = 300ms});
        EXPECT_TRUE(result.timed_out);
        EXPECT_EQ(result.output, output);
        EXPECT_FALSE(std::filesystem::exists(folder)) << at_the_request;
        EXPECT_LT(result.duration, 5s);
    }
}

TEST(RunChild, DoesNotWaitForWhatTheChildLeftBehind)
{
    // The sleeper still holds the pipe when the shell ends, so reading on to the end of the output
    // would take 20 seconds.
    const auto result = run_child({.arguments = {"sh", "-c", "sleep 20 & echo done"}});
    EXPECT_EQ(result.output, "done\n");
    EXPECT_LT(result.duration, 5s);
}

TEST(RunChild, SaysWhyAProgramDoesNotStart)
{
    const auto result = run_child({.arguments = {"no-such-program"}});
    EXPECT_FALSE(result.started);
    EXPECT_FALSE(result.start_error.empty());
}

}
}
