#include "platform/file.h"

namespace orvedo::platform {

void rename_path(const std::filesystem::path& from, const std::filesystem::path& to)
{
    std::error_code error;
    rename_path(from, to, error);
    if (error)
        throw std::filesystem::filesystem_error("cannot rename", from, to, error);
}

void copy_file_with_time(const std::filesystem::path& source, const std::filesystem::path& target)
{
    std::filesystem::copy_file(source, target);
    make_writable(target);
    std::filesystem::last_write_time(target, std::filesystem::last_write_time(source));
}

}
