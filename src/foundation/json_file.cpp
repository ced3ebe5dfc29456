/*
 * Reads JSON files into a value with a status and writes them whole; a change takes the lock,
 * reads, sets a damaged file aside and only then writes, and the lock must be held for that whole
 * span.
 */
#include "foundation/json_file.h"

#include "foundation/time.h"
#include "platform/file.h"

#include <map>

namespace orvedo {

JsonFile read_json_file(const std::filesystem::path& path)
{
    auto content = platform::read_file(path);
    if (content.status == platform::FileContent::Status::missing)
        return {JsonFile::Status::missing, {}, content.error};
    if (!content.ok())
        return {JsonFile::Status::unreadable, {}, content.error};
    if (auto value = parse_json(content.text))
        return {JsonFile::Status::ok, std::move(*value), {}};
    return {JsonFile::Status::damaged, {}, "kein gültiges JSON"};
}

void write_json_file(const std::filesystem::path& path, const Json& value)
{
    platform::write_file_atomic(path, to_pretty_json(value));
}

std::filesystem::path keep_damaged_aside(const std::filesystem::path& path)
{
    auto kept = path;
    kept += ".damaged-" + file_stamp();
    // A name already taken gets a counter, "-2", then "-3", so the rename does not hit a copy kept
    // earlier.
    for (int number = 2; std::filesystem::exists(kept); ++number) {
        kept = path;
        kept += ".damaged-" + file_stamp() + "-" + std::to_string(number);
    }
    platform::rename_path(path, kept);
    return kept;
}

std::unique_lock<std::recursive_mutex> lock_file_changes(const std::filesystem::path& path)
{
    static std::mutex guard;
    static std::map<std::filesystem::path, std::recursive_mutex> locks;
    std::recursive_mutex* lock = nullptr;
    {
        const std::lock_guard guarded(guard);
        // Map nodes do not move and none is erased, so the pointer stays valid after the guard is
        // released.
        lock = &locks[platform::absolute_path(path)];
    }
    // Waiting with the guard held would block those who need another file's lock to finish.
    return std::unique_lock(*lock);
}

}
