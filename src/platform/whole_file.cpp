#include "platform/whole_file.h"

#include <cerrno>

namespace orvedo::platform {

WholeFile::WholeFile(std::filesystem::path path) : path_(std::move(path)), stream_(path_, std::ios::binary)
{
    require_success();
}

WholeFile::~WholeFile()
{
    if (is_finished_)
        return;
    stream_.close(); // Windows removes no open file
    std::error_code ignored;
    std::filesystem::remove(path_, ignored);
}

void WholeFile::write(std::string_view piece)
{
    stream_.write(piece.data(), static_cast<std::streamsize>(piece.size()));
    require_success();
}

void WholeFile::finish()
{
    stream_.close();
    require_success();
    is_finished_ = true;
}

// A stream knows no reason itself; the system's is still at hand. The file may have a name for the moment
// only: its folder tells the user where it happened.
void WholeFile::require_success() const
{
    if (!stream_)
        throw std::filesystem::filesystem_error(
            "cannot write", path_.parent_path(), std::error_code(errno, std::generic_category()));
}

}
