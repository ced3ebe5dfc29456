/*
 * Gives a test a tmpfs of a few megabytes without root rights, so that it can meet a full disk.
 * The work runs in a forked child with user and mount namespaces of its own; the mount ends with
 * the child, and the parent learns the outcome from the exit status alone.
 */
#include "support/small_disk.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sched.h>
#include <stdexcept>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orvedo::test {

namespace {

bool write_line(const char* path, const std::string& line)
{
    std::ofstream file(path);
    file << line << std::flush;
    return file.good();
}

// Who is root in a user namespace of his own may mount what only he sees.
bool mount_disk(const std::filesystem::path& folder, int megabytes)
{
    const auto user = "0 " + std::to_string(getuid()) + " 1";
    const auto group = "0 " + std::to_string(getgid()) + " 1";
    const auto size = "size=" + std::to_string(megabytes) + "m";
    // The ids were read before unshare, as they are unmapped right after it. An unprivileged
    // process must deny setgroups before it may write gid_map, and the private remount keeps the
    // new disk from spreading to other namespaces.
    return unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0 && write_line("/proc/self/setgroups", "deny")
        && write_line("/proc/self/uid_map", user) && write_line("/proc/self/gid_map", group)
        && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0
        && mount("tmpfs", folder.c_str(), "tmpfs", 0, size.c_str()) == 0;
}

int run_apart(const std::function<void()>& work)
{
    const pid_t child = fork();
    // The work has to end in _exit, or the child would return from here as a second copy of the
    // test program.
    if (child == 0)
        work();
    int status = 0;
    waitpid(child, &status, 0);
    return status;
}

}

bool has_small_disks()
{
    const auto folder = std::filesystem::temp_directory_path();
    return run_apart([&] { _exit(!mount_disk(folder, 1)); }) == 0;
}

void on_small_disk(const std::filesystem::path& folder, int megabytes, const std::function<void()>& work)
{
    if (!has_small_disks())
        GTEST_SKIP() << "no disks of one's own here";
    std::filesystem::create_directories(folder);
    const int status = run_apart([&] {
        if (mount_disk(folder, megabytes))
            work();
        // _exit does not flush stdio, so messages of failures still in the buffer would be lost.
        std::fflush(stdout);
        _exit(testing::Test::HasFailure());
    });
    EXPECT_EQ(status, 0) << "see the failures above";
}

std::filesystem::path fill_disk(const std::filesystem::path& folder)
{
    // On a folder without a small mount the loop below would fill the real disk. Exactly 1024 MB
    // still passes.
    if (std::filesystem::space(folder).capacity > (1u << 30))
        throw std::logic_error("this is no small disk");
    auto path = folder / "filler";
    const int file = open(path.c_str(), O_CREAT | O_WRONLY, 0600);
    const std::string piece(1 << 20, 'x');
    // Pieces of 1 MiB until none fits, then single bytes for the rest.
    for (const size_t size : {piece.size(), size_t(1)})
        while (write(file, piece.data(), size) > 0) { }
    close(file);
    return path;
}

}
