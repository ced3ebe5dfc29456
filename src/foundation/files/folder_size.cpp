#include "foundation/files/folder_size.h"

#include "foundation/log.h"
#include "foundation/safe_path.h"

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("folder_size");

double to_megabytes(std::uintmax_t bytes)
{
    return static_cast<double>(bytes) / (1024 * 1024);
}

}

FolderSize get_directory_size(const fs::path& folder)
{
    FolderSize result;
    try {
        if (!fs::exists(folder))
            return result;
        for (const auto& entry : fs::recursive_directory_iterator(folder)) {
            if (entry.is_directory()) {
                ++result.dir_count;
            } else if (entry.is_regular_file()) {
                ++result.file_count;
                result.size_bytes += entry.file_size();
            }
        }
    } catch (const fs::filesystem_error& error) {
        LOG.error("Verzeichnisgröße-Berechnung fehlgeschlagen für {}: {}", from_path(folder), error.what());
        return {.error = error.what()};
    }
    result.size_mb = to_megabytes(result.size_bytes);
    return result;
}

double get_file_size_mb(const fs::path& path)
{
    std::error_code error;
    const auto bytes = fs::file_size(path, error);
    return error ? 0.0 : to_megabytes(bytes);
}

}
