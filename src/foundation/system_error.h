#pragma once

#include <filesystem>
#include <string>
#include <system_error>

namespace orvedo {

// What the system says about a file, in words for the user and with what he can do. Its own text is English
// or that of the machine.
std::string describe_system_error(const std::error_code& code);
// With the file that it is about, where the error names one. Errors of other kinds speak for themselves.
std::string describe_error(const std::exception& error);

// Other programs do not say that they have failed on a full disk. False when nobody can tell.
bool has_no_room(const std::filesystem::path& folder);
inline constexpr const char* NO_ROOM = "Auf dem Laufwerk ist kein Platz mehr.";

}
