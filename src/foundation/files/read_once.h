#pragma once

#include "platform/file.h"

#include <filesystem>
#include <map>
#include <mutex>

namespace orvedo {

// Keeps what was read from each file until the file changes. For those that every invoice asks for, such as
// the files of the active rules. The value is a pointer or optional; without one, the next call reads again.
// Any thread may ask.
template <class Value>
class ReadOnce {
public:
    // A missing file is left to `read`, whose exceptions come out here.
    template <class Read>
    Value get(const std::filesystem::path& file, Read read)
    {
        std::error_code error;
        const auto size = std::filesystem::file_size(file, error);
        const auto changed = error ? std::filesystem::file_time_type() : platform::write_time(file, error);
        if (error)
            return read();
        const std::scoped_lock lock(mutex_);
        auto& known = known_[file];
        if (!known.value || known.size != size || known.changed != changed)
            known = {size, changed, read()};
        return known.value;
    }

private:
    struct Known {
        std::uintmax_t size = 0;
        std::filesystem::file_time_type changed;
        Value value;
    };

    std::mutex mutex_;
    std::map<std::filesystem::path, Known> known_;
};

}
