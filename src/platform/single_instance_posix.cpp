/*
 * Guards the start with an exclusive flock on a file. The lock lasts as long as its descriptor
 * stays open, so `held` keeps it. Only a lock held elsewhere refuses the start; other errors let
 * it go on.
 */
#include "platform/single_instance.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace orvedo::platform {

namespace {

int held = -1;

}

bool acquire_single_instance_guard(const std::filesystem::path& lock_file)
{
    std::error_code error;
    std::filesystem::create_directories(lock_file.parent_path(), error);
    const int file = ::open(lock_file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0)
        return true;
    if (::flock(file, LOCK_EX | LOCK_NB) == 0) {
        held = file;
        return true;
    }
    // Looked at before close, which may change errno.
    const bool runs_already = errno == EWOULDBLOCK;
    ::close(file);
    return !runs_already;
}

void release_single_instance_guard()
{
    if (held >= 0)
        ::close(held);
    held = -1;
}

}
