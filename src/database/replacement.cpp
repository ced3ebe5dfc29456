#include "database/replacement.h"

#include "database/connection.h"
#include "platform/file.h"

namespace orvedo::database {

namespace {

// Brings the log's content into the file, so that removing the log loses nothing should the replacement
// fail afterwards. A file that is no database any more has nothing to bring in.
void settle_log(const std::filesystem::path& path)
{
    if (!std::filesystem::exists(path))
        return;
    try {
        auto db = open_connection(path, Access::write, std::chrono::seconds(1));
        query_value(db, "PRAGMA journal_mode=DELETE");
    } catch (const SQLite::Exception& error) {
        if (!is_damage(error))
            throw;
    }
}

}

void put_in_place(const std::filesystem::path& file, const std::filesystem::path& target)
{
    settle_log(target);
    for (const char* ending : {"-wal", "-shm", "-journal"}) {
        auto side_file = target;
        std::filesystem::remove(side_file += ending);
    }
    platform::replace_file(file, target);
}

}
