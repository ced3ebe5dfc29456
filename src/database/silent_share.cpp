/*
 * Lets one process-wide callback veto the opening of a database: require_answer() throws SQLite's
 * "cannot open" error when it returns false, and does nothing while none is set.
 */
#include "database/silent_share.h"

#include <SQLiteCpp/Exception.h>
#include <memory>
#include <mutex>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

std::mutex mutex;
std::shared_ptr<const MayOpen> current;

}

void set_may_open(MayOpen may_open)
{
    auto next = may_open ? std::make_shared<const MayOpen>(std::move(may_open)) : nullptr;
    const std::lock_guard lock(mutex);
    current = std::move(next);
}

void require_answer(const std::filesystem::path& db_path)
{
    std::shared_ptr<const MayOpen> may_open;
    {
        // Only the pointer is copied under the lock: a slow callback blocks nobody else, and
        // replacing it meanwhile does not destroy the one still running.
        const std::lock_guard lock(mutex);
        may_open = current;
    }
    if (may_open && !(*may_open)(db_path))
        throw SQLite::Exception("Die Team-Datenbank ist nicht erreichbar.", SQLITE_CANTOPEN);
}

}
