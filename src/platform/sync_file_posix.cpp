/*
 * Opens the file anew and has fsync write out its content.
 */
#include "platform/sync_file.h"

#include <cerrno>
#include <fcntl.h>
#include <system_error>
#include <unistd.h>

namespace orvedo::platform {

void sync_file(const std::filesystem::path& path)
{
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    // Kept before close can change errno; 0 stands for success.
    const int error = file < 0 || ::fsync(file) != 0 ? errno : 0;
    if (file >= 0)
        ::close(file);
    if (error != 0)
        throw std::system_error(error, std::generic_category(), path.string());
}

}
