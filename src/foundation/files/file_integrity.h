#pragma once

// Called by nothing yet: the program takes `foundation/hash.h`.

#include <filesystem>
#include <string_view>

namespace orvedo {

// True when the file has that digest, in hex digits of either case. Knows "sha256", "sha1" and "md5"; why it
// answers false stands in the log.
bool verify_file_integrity(
    const std::filesystem::path& path, std::string_view expected_hash, std::string_view algorithm = "sha256");

}
