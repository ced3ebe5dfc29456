#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::database {

// Who opens the file decides how it keeps its journal.
enum class Journal {
    local, // write-ahead log: readers and the writer do not wait for each other
    shared, // rollback journal: the only one that holds on a network folder
};

struct SchemaEnsureResult {
    std::vector<std::string> created_tables;
    std::vector<std::string> altered_tables;
    bool schema_version_written = false;
    std::vector<std::string> warnings;
};

// Creates a local database or brings an older one up to date; nothing is ever dropped. A shared file must
// exist: one that is missing was moved or lies on a share that is gone, and an empty one in its place would
// take in what belongs into the other. Cheap to call before each use: a file that this process has checked is
// looked at again only when its schema has changed or another file has taken its place. Throws
// SQLite::Exception or std::system_error; the file is then as it was.
SchemaEnsureResult ensure_schema(const std::filesystem::path& path, Journal journal = Journal::local,
    const std::string& target_schema_version = "1");

// A copy of a database from outside runs nothing of its own afterwards: its triggers and views go, whatever
// their names. Call it before ensure_schema(), which makes the program's own anew. Throws when a view takes
// the place of a table.
void disarm_database(const std::filesystem::path& copy);

// The only way to a new shared database. Throws std::system_error when there is a file of that name.
void create_shared_database(const std::filesystem::path& path);

// The random id that a database keeps for life and shares with its copies; empty when it has none. Reads
// only, and throws when there is no database at that path.
std::string get_db_instance_id(const std::filesystem::path& path);
// The same after the schema gate: file and id are created when missing.
std::string ensure_db_instance_id(const std::filesystem::path& path, Journal journal = Journal::local);

}
