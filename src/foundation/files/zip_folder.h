#pragma once

// Called by nothing yet: the program packs with `foundation/files/zip_writer.h`.

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo {

// Packs the files below the folder under their relative paths. With patterns, only files that match one of
// them from the right: "*.xml" takes such files of every subfolder, "docs/*.xml" those of any folder docs.
// False when the archive was not written or nothing was there to pack; an older one then stays.
bool create_zip_archive(const std::filesystem::path& source, const std::filesystem::path& zip_path,
    const std::vector<std::string>& include_patterns = {});

}
