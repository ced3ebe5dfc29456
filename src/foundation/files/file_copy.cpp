#include "foundation/files/file_copy.h"

#include "foundation/hash.h"
#include "platform/file.h"
#include "platform/sync_file.h"

namespace orvedo {

void copy_file_atomic(const std::filesystem::path& source, const std::filesystem::path& target)
{
    std::filesystem::create_directories(target.parent_path());
    auto copy = target;
    copy += "." + random_uuid().substr(0, 8) + ".tmp";
    try {
        platform::copy_file_with_time(source, copy);
        platform::sync_file(copy);
        platform::replace_file(copy, target);
    } catch (...) {
        std::error_code ignored;
        std::filesystem::remove(copy, ignored);
        throw;
    }
}

}
