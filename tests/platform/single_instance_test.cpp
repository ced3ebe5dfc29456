/*
 * Covers the guard against a second running program, the request to end, and the opening of
 * documents, on a POSIX system. Guard and signals are tried against forked children, because both
 * concern whole processes; the children report through their exit status.
 */
#include "platform/desktop.h"
#include "platform/end_request.h"
#include "platform/process.h"
#include "platform/single_instance.h"
#include "support/app_data.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orvedo::platform {
namespace {

// Whether another process gets the guard at this moment.
bool another_process_gets_it(const std::filesystem::path& lock_file)
{
    // The child leaves with 1 if it got the guard. It uses _exit so that it neither runs the rest
    // of the tests nor flushes buffers copied from the parent.
    const pid_t child = ::fork();
    if (child == 0)
        ::_exit(acquire_single_instance_guard(lock_file) ? 1 : 0);
    int status = 0;
    ::waitpid(child, &status, 0);
    return WEXITSTATUS(status) == 1;
}

TEST(SingleInstance, OnlyOneProcessRunsAtATime)
{
    const test::TemporaryAppData app_data;
    const auto lock_file = app_data.root() / "orvedo.lock";
    EXPECT_TRUE(acquire_single_instance_guard(lock_file));
    EXPECT_FALSE(another_process_gets_it(lock_file));
    release_single_instance_guard();
    EXPECT_TRUE(another_process_gets_it(lock_file)) << "the guard is free after a normal end";
    // The child of the line before ended without a release, so a guard left by a dead process must
    // not block the next start.
    EXPECT_TRUE(another_process_gets_it(lock_file)) << "and after a process that died with it";
}

TEST(SingleInstance, TheStartGoesOnWhenTheGuardCannotBeAsked)
{
    // No folder can be created below /proc. A guard that cannot be checked counts as granted, so
    // the user is not locked out.
    EXPECT_TRUE(acquire_single_instance_guard("/proc/no/such/folder/orvedo.lock"));
}

TEST(EndRequest, TellsTheProgramOnceAndLaterEndsIt)
{
    const auto status_after = [](bool ends_when_told) {
        int ready[2];
        EXPECT_EQ(::pipe(ready), 0);
        const pid_t child = ::fork();
        if (child == 0) {
            on_end_request([&] {
                ::usleep(100'000); // what is typed is being saved
                if (ends_when_told)
                    ::_exit(7);
            });
            // The byte tells the parent that the handler is in place. A signal sent earlier would
            // end the child by default.
            [[maybe_unused]] const auto written = ::write(ready[1], "", 1);
            for (;;)
                ::pause();
        }
        char byte = 0;
        EXPECT_EQ(::read(ready[0], &byte, 1), 1);
        int status = 0;
        // The signal is repeated every 10 ms, so several arrive while the child is still saving
        // for 100 ms. They must not cut that short; once the callback has returned, a later one
        // ends the process.
        for (; ::waitpid(child, &status, WNOHANG) == 0; ::usleep(10'000))
            ::kill(child, SIGTERM);
        return status;
    };
    EXPECT_EQ(WEXITSTATUS(status_after(true)), 7);
    EXPECT_EQ(WTERMSIG(status_after(false)), SIGTERM) << "it was told and did not end";
}

TEST(OpenDocument, RefusesProgramsAndWhatIsNoFile)
{
    const test::TemporaryAppData app_data;
    for (const char* name : {"run.sh", "tool.exe", "link.desktop", "noextension"}) {
        test::write_text(app_data.scratch() / name, "x");
        EXPECT_FALSE(open_document(app_data.scratch() / name)) << name;
    }
    EXPECT_FALSE(open_document(app_data.scratch() / "absent.pdf"));
    // It exists but is a device, not a regular file.
    EXPECT_FALSE(open_document("/dev/null"));
    // The extension counts regardless of case, and the file need not exist.
    EXPECT_TRUE(is_known_document("Rechnung.PDF"));
}

}
}
