#pragma once

#include "database/connection.h"
#include "database/meta_lock.h"

namespace orvedo::shared_db {

inline constexpr std::chrono::seconds DATABASE_WAIT(10);

struct Patience {
    std::chrono::milliseconds meta_lock = std::chrono::seconds(8);
    std::chrono::milliseconds database = DATABASE_WAIT;
};

// Runs the work in one transaction under the meta lock: what it reads stays true until it writes, on every
// workstation.
template <class Work>
auto change_under_meta_lock(const std::filesystem::path& db_path, Work work, Patience patience = {})
{
    const database::MetaLock lock(db_path, patience.meta_lock);
    auto db = database::open_connection(db_path, database::Access::write_shared, patience.database);
    return database::in_transaction(db, std::move(work));
}

}
