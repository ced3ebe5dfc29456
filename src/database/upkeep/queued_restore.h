#pragma once

#include <filesystem>

// A restore that waits for the next start, because others hold the database now. What the user restored last
// is what he finds then: a later restore that works ends the waiting one.
namespace orvedo::database {

// In the migrations folder.
inline constexpr const char* PENDING_RESTORE_MARKER = "pending_restore.json";

struct QueuedRestore {
    std::filesystem::path copy; // takes the database's place
    std::filesystem::path source; // what the user chose
    bool damage_accepted = false;
};

// True while a restore waits: what is written until then would be lost.
bool restore_is_pending();
// Keeps a copy of its own and answers it. Takes the place of one that waits already.
std::filesystem::path queue_restore(const QueuedRestore& restore);
// Gives it up; the present database stays in use.
void abandon_restore();

// Before a copy of the source takes the place of the database whose state is kept in `former`. The copy's
// audit trail ends earlier, and has to say where the rest is.
void note_restore(const std::filesystem::path& copy, const std::filesystem::path& source,
    const std::filesystem::path& former);

// Puts a copy of the file in the place of the local database; nothing waits afterwards. When it throws, the
// database is as before.
void replace_local_database(const std::filesystem::path& source);
// At the start: ends the replacement in which the program was killed. False when there was none.
bool finish_replacement();

}
