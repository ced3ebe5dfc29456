/*
 * Hangs a check on SQLite connections that runs at commit and asks one permit shared by the whole
 * program. `set_write_permit` swaps it under a mutex, and `refuse_commit` takes its own reference.
 */
#include "database/write_permit.h"

#include "foundation/log.h"
#include "foundation/safe_path.h"

#include <memory>
#include <mutex>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

const Logger LOG("write_permit");

std::mutex mutex;
std::shared_ptr<const WritePermit> current;

// The connection itself is the context: it outlives its hook, whoever moves its wrapper around.
int refuse_commit(void* connection)
{
    // The lock ends before the call, so a slow permit doesn't hold the mutex and stays alive if it
    // is replaced meanwhile.
    std::shared_ptr<const WritePermit> permit;
    {
        const std::lock_guard lock(mutex);
        permit = current;
    }
    if (!permit)
        return 0;
    try {
        const char* path = sqlite3_db_filename(static_cast<sqlite3*>(connection), "main");
        if ((*permit)(to_path(path ? path : "")))
            return 0;
    } catch (const std::exception& error) {
        LOG.error("Nobody can tell who may write: {}", error.what());
    }
    // Nonzero makes SQLite roll back. A permit that throws a std::exception ends here too, as a
    // refusal.
    return 1;
}

}

void set_write_permit(WritePermit permit)
{
    auto next = permit ? std::make_shared<const WritePermit>(std::move(permit)) : nullptr;
    const std::lock_guard lock(mutex);
    current = std::move(next);
}

void require_write_permit(SQLite::Database& db)
{
    sqlite3_commit_hook(db.getHandle(), refuse_commit, db.getHandle());
}

bool is_permit_refusal(const SQLite::Exception& error)
{
    // The extended code tells a refusal from other broken constraints.
    return error.getExtendedErrorCode() == SQLITE_CONSTRAINT_COMMITHOOK;
}

}
