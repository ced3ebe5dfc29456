/*
 * Recognises a full disk by SQLite's own code or by the system's error condition; exceptions of
 * other types give false.
 */
#include "database/full_disk.h"

#include <SQLiteCpp/Exception.h>
#include <sqlite3.h>
#include <system_error>

namespace orvedo::database {

bool is_full_disk(const std::exception& error)
{
    const auto* sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    return (sqlite && sqlite->getErrorCode() == SQLITE_FULL)
        || (system && system->code() == std::errc::no_space_on_device);
}

}
