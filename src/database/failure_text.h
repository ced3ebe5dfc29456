#pragma once

#include <exception>
#include <filesystem>
#include <string>

// What has gone wrong with a database, in words for the user: what SQLite and the system say of a full disk,
// a disconnected drive and a colleague who is saving differs from machine to machine and helps nobody.
namespace orvedo::database {

// True when a disk has no room left: the one failure that the user can mend himself.
bool is_full_disk(const std::exception& error);

// Errors of other kinds speak for themselves.
std::string describe_failure(const std::exception& error);
// Why no file can be created at that place.
std::string describe_refused_file(const std::filesystem::path& path);

}
