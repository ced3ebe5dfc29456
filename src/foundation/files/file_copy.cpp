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
        // The source may be a private temporary file; the copy belongs to everyone who may open its folder.
        using std::filesystem::perms;
        std::filesystem::permissions(
            copy, perms::group_read | perms::others_read, std::filesystem::perm_options::add);
        platform::sync_file(copy);
        platform::replace_file(copy, target);
    } catch (...) {
        std::error_code ignored;
        std::filesystem::remove(copy, ignored);
        throw;
    }
}

}
