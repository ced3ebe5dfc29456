/*
 * Holds an flock on an open file; closing the descriptor in the destructor releases it.
 */
#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace orvedo::platform {

FileLock::FileLock(const std::filesystem::path& path)
{
    // O_CLOEXEC keeps a program started from here from inheriting the descriptor, and the lock
    // with it.
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0)
        return;
    // LOCK_NB fails at once when somebody else holds the lock, instead of waiting.
    if (::flock(file, LOCK_EX | LOCK_NB) == 0)
        handle_ = file;
    else
        ::close(file);
}

FileLock::~FileLock()
{
    if (is_held())
        ::close(static_cast<int>(handle_));
}

}
