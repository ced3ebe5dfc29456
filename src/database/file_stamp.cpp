/*
 * Joins size and write time of the database and of its write-ahead log, since a commit in that
 * mode may change the log alone. Without a main file the stamp is empty; a missing log is just
 * left out.
 */
#include "database/file_stamp.h"

#include "platform/file.h"

#include <fmt/format.h>

namespace orvedo::database {

std::string file_stamp_of(const std::filesystem::path& database)
{
    std::string stamp;
    for (const char* part : {"", "-wal"}) {
        auto file = database;
        file += part;
        std::error_code error;
        const auto size = std::filesystem::file_size(file, error);
        const auto time = platform::write_time(file, error);
        if (!error && size > 0) // readers leave an empty log beside the database
            stamp += fmt::format("{}:{} ", size, time.time_since_epoch().count());
        else if (!*part)
            return {};
    }
    return stamp;
}

}
