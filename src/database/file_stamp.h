#pragma once

#include <filesystem>
#include <string>

namespace orvedo::database {

// Another text after each write to the database, by whichever program. Empty when the file cannot be looked
// at.
std::string file_stamp_of(const std::filesystem::path& database);

}
