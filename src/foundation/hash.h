#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace orvedo {

// Digests as lower-case hex digits.
std::string sha256_hex(std::string_view data);
std::string sha1_hex(std::string_view data);
// Reads the file in pieces; nothing when it cannot be read.
std::optional<std::string> sha256_file(const std::filesystem::path& path);

// Cryptographically random bytes.
std::string random_bytes(size_t count);
std::string to_hex(std::string_view data);
std::string to_base64(std::string_view data);
// White space within the text is skipped; nothing when it is no Base64.
std::optional<std::string> from_base64(std::string_view text);
// A random version-4 UUID, 36 characters.
std::string random_uuid();

}
