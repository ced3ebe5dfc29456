/*
 * Keeps a restore waiting as a copy and a marker, and swaps databases so that a killed program can
 * resume. `queue_restore` and `abandon_restore` set and clear the waiting state.
 * `replace_local_database` lays the new file beside the database and lets `finish_replacement` do
 * the swap; at the start the same method finishes a swap that was cut short, which it knows by the
 * file still lying there.
 */
#include "database/upkeep/queued_restore.h"

#include "database/audit.h"
#include "database/connection.h"
#include "database/replacement.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

fs::path marker_path()
{
    return get_migrations_dir() / PENDING_RESTORE_MARKER;
}

// The copy that the marker names; empty for one that isn't ours to delete.
fs::path own_copy()
{
    const auto copy = to_path(text_at(read_json_file(marker_path()).value, "staged_path"));
    return is_inside(copy, get_migrations_dir()) ? copy : fs::path();
}

// What takes the database's place: while it lies here, that is still to be done.
fs::path next_database()
{
    // With `app.db` this gives `app.restored.db` in the same folder.
    auto path = get_db_path();
    return path.replace_extension(".restored.db");
}

void remove_quietly(const fs::path& path)
{
    std::error_code ignored;
    if (!path.empty())
        fs::remove(path, ignored);
}

}

bool restore_is_pending()
{
    return fs::exists(marker_path()) || is_file(next_database());
}

fs::path queue_restore(const QueuedRestore& restore)
{
    // Read before the marker is overwritten. The marker is written after the copy, so it doesn't
    // name a file that failed halfway; the former copy goes after that, unless both names are
    // equal, when it would be the new one.
    const auto former = own_copy();
    const auto copy = get_migrations_dir() / ("pending_restore_" + file_stamp() + ".db");
    copy_database(restore.copy, copy);
    platform::write_file_atomic(marker_path(),
        to_json_line({{"staged_path", from_path(copy)}, {"source_path", from_path(restore.source)},
            {"created_at", local_now_iso()}, {"damage_accepted", restore.damage_accepted}}));
    if (former != copy)
        remove_quietly(former);
    fs::remove(next_database());
    return copy;
}

void abandon_restore()
{
    const auto copy = own_copy();
    fs::remove(marker_path());
    remove_quietly(copy);
    fs::remove(next_database());
}

void note_restore(const fs::path& copy, const fs::path& source, const fs::path& former)
{
    emit_business_audit(copy, RESTORE_EVENT, "system", from_path(source.filename()),
        {{"replaced_state", from_path(former.filename())}});
}

bool finish_replacement()
{
    const auto next = next_database();
    if (!is_file(next))
        return false;
    // The copy's name has to be read before the marker is moved aside.
    const auto copy = own_copy();
    const auto marker = marker_path();
    auto done = marker;
    done += ".done";
    // A marker that stayed in force would replace each day's work at the next start.
    const bool waits = fs::exists(marker);
    if (waits)
        platform::replace_file(marker, done);
    try {
        put_in_place(next, get_db_path());
    } catch (...) {
        // As the swap failed, the older restore waits again.
        if (waits)
            platform::replace_file(done, marker);
        throw;
    }
    remove_quietly(copy);
    remove_quietly(done);
    return true;
}

void replace_local_database(const fs::path& source)
{
    copy_database(source, next_database());
    try {
        finish_replacement();
    } catch (...) {
        // Otherwise the next start would carry out a replacement that was reported as failed.
        fs::remove(next_database());
        throw;
    }
}

}
