#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Whether a database can be relied on, and the copies of the local one in the backup folder.
namespace orvedo::database {

// What a full check finds wrong; empty for a sound database.
std::string find_damage(const std::filesystem::path& path);
// Whether it can't even be opened because of damage: a quick look, and false for a file out of reach.
bool is_unreadable(const std::filesystem::path& path);
// True for a database with documents or customers.
bool holds_data(const std::filesystem::path& database);

// The newest first. One that was made while the clock was ahead is none of them: it would count as the newest
// for as long.
std::vector<std::filesystem::path> list_backups();

// The newest one that is whole and holds documents or customers; empty when there is none. Reads it.
std::filesystem::path find_good_backup();

// Whether a restore has replaced this state: with what came later, its audit trail stands nowhere else.
bool was_replaced(const std::filesystem::path& backup);

// "31.12.2026 18:30"; empty for a file of another name.
std::string backup_time(const std::filesystem::path& backup);

}
