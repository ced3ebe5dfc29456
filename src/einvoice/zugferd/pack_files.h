#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// What building and keeping profile packs share.
namespace orvedo::einvoice {

// what() is the German message for the user; it follows from the code, by which callers may decide.
struct PackError : std::runtime_error {
    explicit PackError(std::string_view why, std::string details = {});
    // A full disk has a message of its own, since the user can mend that.
    PackError(std::string_view why, const std::exception& cause);

    std::string code;
    std::string hint; // for logs: the entry or the cause
};

inline constexpr const char* PACK_DESCRIPTOR = "profilepack.json";
inline constexpr const char* PACK_MANIFEST = "manifest.sha256.json";

// Longer paths cannot be opened on Windows.
inline constexpr size_t LONGEST_PATH = 258;

enum class PackageKind { information_package, profile_pack };

// Unpacks a package from outside, with limits, and refuses programs in it. Throws PackError.
void unpack_package(const std::filesystem::path& zip, const std::filesystem::path& target, PackageKind kind);

// Sorted keys and a final newline, as packs and the store are written.
std::string to_sorted_json(const Json& value);

// "deutsch" for "de"; the code itself for others, empty for none.
std::string language_label(std::string_view code);
// "ZUGFeRD 2.4 (deutsch) · Infopaket vom 04.12.2025"
std::string publication_label(const std::string& family, const std::string& version,
    const std::string& language, const std::string& date);

// One line in the log of engine runs. An event that ends in ".failed" says what went wrong in `extra`.
void record_pack_event(const std::string& event, const Json& extra, const Json& hashes = Json::object());

// A new folder for unpacking. Its path is short, since the official names are long.
std::filesystem::path new_unpack_path();

}
