#include "platform/file.h"

namespace orvedo::platform {

void copy_file_with_time(const std::filesystem::path& source, const std::filesystem::path& target)
{
    std::filesystem::copy_file(source, target);
    make_writable(target);
    std::filesystem::last_write_time(target, std::filesystem::last_write_time(source));
}

}
