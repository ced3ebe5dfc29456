#include "foundation/files/common_files.h"

#include "foundation/files/file_copy.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"

namespace orvedo {

namespace {

const Logger LOG("io_utils");

}

bool atomic_write_json(const std::filesystem::path& path, const Json& value)
{
    try {
        write_json_file(path, value);
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim JSON-Schreiben {}: {}", from_path(path), error.what());
        return false;
    }
}

std::optional<Json> atomic_read_json(const std::filesystem::path& path)
{
    auto file = read_json_file(path);
    if (file.ok())
        return std::move(file.value);
    if (file.status != JsonFile::Status::missing)
        LOG.error("Fehler beim JSON-Lesen {}: {}", from_path(path), file.error);
    return std::nullopt;
}

bool safe_copy_file(const std::filesystem::path& source, const std::filesystem::path& target)
{
    try {
        copy_file_atomic(source, target);
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Kopieren {} -> {}: {}", from_path(source), from_path(target), error.what());
        return false;
    }
}

}
