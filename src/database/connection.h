#pragma once

#include "database/rows.h"

#include <chrono>
#include <filesystem>

namespace orvedo::database {

enum class Access {
    read, // also on a full disk, and on a medium that cannot be written
    write, // leaves the journal as the schema gate has set it: right for every file
    write_shared, // also turns a write-ahead log off, which would corrupt a file that several machines open
};

// Open a fresh connection for each piece of work. The file must exist: only the schema gate creates one.
// Throws SQLite::Exception.
SQLite::Database open_connection(const std::filesystem::path& path, Access access,
    std::chrono::milliseconds lock_wait = std::chrono::seconds(30));

// The file's name for `ATTACH ?` when it must not be written.
std::string sqlite_read_only_uri(const std::filesystem::path& path);

// The header of a database; empty for a file that is too short to be one, nothing when it cannot be read.
// SQLite reads it: where locks belong to the process, whoever closes the file beside it gives up those of a
// thread that is writing.
std::optional<std::string> read_header(const std::filesystem::path& path);

// Copies the database with everything that is committed, also while others write to it, into a file that
// stands alone. The target appears complete or not at all and keeps the source's time stamp.
void copy_database(const std::filesystem::path& source, const std::filesystem::path& target);

// The same before the source is replaced: one that is damaged is kept byte for byte.
void back_up_database(const std::filesystem::path& source, const std::filesystem::path& target);

// True for errors that say that a file holds no sound database.
bool is_damage(const SQLite::Exception& error);
// True when another connection holds the database.
bool is_busy(const SQLite::Exception& error);

struct ProbeResult {
    bool ok = false;
    std::string message;
};

// Whether the shared database can be opened, in words for the user.
ProbeResult probe_shared_db(std::string_view path, Access access = Access::write_shared);

}
