#include "database/upkeep/queued_restore.h"

#include "database/connection.h"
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

void remove_quietly(const fs::path& path)
{
    std::error_code ignored;
    if (!path.empty())
        fs::remove(path, ignored);
}

}

bool restore_is_pending()
{
    return fs::exists(marker_path());
}

fs::path queue_restore(const QueuedRestore& restore)
{
    const auto former = own_copy();
    const auto copy = get_migrations_dir() / ("pending_restore_" + file_stamp() + ".db");
    copy_database(restore.copy, copy);
    platform::write_file_atomic(marker_path(),
        to_json_line({{"staged_path", from_path(copy)}, {"source_path", from_path(restore.source)},
            {"created_at", local_now_iso()}, {"damage_accepted", restore.damage_accepted}}));
    if (former != copy)
        remove_quietly(former);
    return copy;
}

void abandon_restore()
{
    const auto copy = own_copy();
    fs::remove(marker_path());
    remove_quietly(copy);
}

void replace_local_database(const fs::path& source)
{
    const auto copy = own_copy();
    const auto marker = marker_path();
    auto done = marker;
    done += ".done";
    // A marker that stayed in force would replace each day's work at the next start.
    const bool waits = restore_is_pending();
    if (waits)
        platform::replace_file(marker, done);
    try {
        replace_database(source, get_db_path());
    } catch (...) {
        if (waits)
            platform::replace_file(done, marker);
        throw;
    }
    remove_quietly(copy);
    remove_quietly(done);
}

}
