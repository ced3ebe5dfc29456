#include "foundation/files/work_folder.h"

#include "foundation/files/archive.h"
#include "foundation/log.h"

namespace orvedo {

WorkFolder::WorkFolder(std::filesystem::path path) : path_(std::move(path))
{
    std::filesystem::create_directories(path_);
    std::filesystem::permissions(path_, std::filesystem::perms::owner_all);
}

WorkFolder::~WorkFolder()
{
    try {
        remove_tree(path_);
    } catch (const std::exception& error) {
        Logger("work_folder").warning("Work files not removed: {}", error.what());
    }
}

}
