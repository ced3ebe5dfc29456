/*
 * Keeps one folder for the whole process behind a mutex; while it is empty, each call asks for the
 * project root.
 */
#include "foundation/program/base_dir.h"

#include "foundation/paths.h"

#include <mutex>

namespace orvedo {

namespace {

std::mutex guard;
std::filesystem::path base_dir;

}

std::filesystem::path get_base_dir()
{
    const std::lock_guard lock(guard);
    return base_dir.empty() ? get_project_root() : base_dir;
}

void set_base_dir(std::filesystem::path folder)
{
    const std::lock_guard lock(guard);
    base_dir = std::move(folder);
}

}
