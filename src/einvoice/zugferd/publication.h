#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>

namespace orvedo::einvoice {

// Which edition a package is: its version, day and language, from its own texts, the names of its
// documentation or its file name. The keys are those of `source_publication` in a pack's descriptor.
Json detect_publication(
    const std::filesystem::path& unpacked, const std::string& zip_name, const std::string& zip_sha256);

// "official-infopaket-2-4-de-2025-12-04", unless the caller names a version.
std::string source_version_label(const std::string& requested, const Json& publication);

}
