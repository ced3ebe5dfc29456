#include "database/meta_lock.h"

#include "database/failure_text.h"
#include "foundation/hash.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>
#include <fstream>
#include <thread>

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

// Locks are held for one short transaction.
constexpr auto ABANDONED_AFTER = std::chrono::minutes(2);

bool try_create(const fs::path& lock)
{
    // While Windows deletes a file, its name can neither be used nor created. Once it is gone, it can.
    for (int attempt = 1; attempt <= 2; ++attempt) {
        const auto created = platform::create_exclusive(lock, std::to_string(platform::process_id()));
        if (created != platform::Created::failed)
            return created == platform::Created::yes;
        if (fs::exists(lock))
            return false;
    }
    throw std::runtime_error(describe_refused_file(lock));
}

// The clocks of two workstations may differ by minutes; a file's time comes from the server that holds it.
std::optional<fs::file_time_type> server_time(const fs::path& lock)
{
    auto probe = lock;
    probe += ".clock-" + random_uuid().substr(0, 8);
    if (platform::create_exclusive(probe, "") != platform::Created::yes)
        return std::nullopt;
    std::error_code error;
    const auto time = platform::write_time(probe, error);
    std::error_code ignored;
    fs::remove(probe, ignored);
    return error ? std::nullopt : std::optional(time);
}

// The lock on a share names a process, but no machine. So each workstation notes which lock it made last.
struct OwnLock {
    explicit OwnLock(const fs::path& lock)
        : note(get_appdata_root() / "data" / "locks" / sha256_hex(from_path(lock)).substr(0, 16))
    {
        std::error_code error;
        const auto written = platform::write_time(lock, error).time_since_epoch().count();
        if (!error)
            identity = platform::read_file(lock).text + " " + std::to_string(written);
    }
    void remember() const
    {
        std::error_code ignored;
        fs::create_directories(note.parent_path(), ignored);
        std::ofstream(note, std::ios::binary) << identity;
    }
    bool is_remembered() const { return !identity.empty() && platform::read_file(note).text == identity; }

    fs::path note;
    std::string identity;
};

bool is_private(const fs::path& lock)
{
    return is_inside(lock, get_appdata_root());
}

bool holder_is_dead(const fs::path& lock)
{
    if (!is_private(lock) && !OwnLock(lock).is_remembered())
        return false;
    const auto holder = parse_integer(trimmed(platform::read_file(lock).text));
    return holder && !platform::process_alive(static_cast<int>(*holder));
}

void remove_if_abandoned(const fs::path& lock)
{
    std::error_code error;
    const auto since = platform::write_time(lock, error);
    if (error)
        return;
    if (!holder_is_dead(lock)) {
        const auto now = server_time(lock);
        if (!now || *now - since < ABANDONED_AFTER)
            return;
    }
    // Two waiters may come here at once: only one moves the file away, and one that caught a new lock
    // instead puts it back.
    auto moved = lock;
    moved += ".abandoned-" + random_uuid().substr(0, 8);
    platform::rename_path(lock, moved, error);
    if (error)
        return;
    if (platform::write_time(moved, error) != since)
        fs::create_hard_link(moved, lock, error);
    fs::remove(moved, error);
}

}

fs::path acquire_meta_lock(
    const fs::path& db_path, std::chrono::milliseconds timeout, std::chrono::milliseconds poll_interval)
{
    using Clock = std::chrono::steady_clock;
    const auto deadline = Clock::now() + std::max(timeout, std::chrono::milliseconds(100));
    auto lock = expand_path(from_path(db_path));
    lock += ".meta.lock";
    std::error_code error;
    if (is_private(lock)) // a folder in the place of a share that is gone would keep it from coming back
        fs::create_directories(lock.parent_path(), error);
    // What the system says of a disconnected drive is no help to anybody.
    if (!fs::is_directory(lock.parent_path(), error))
        throw std::runtime_error(describe_refused_file(lock));

    for (int attempt = 1; !try_create(lock); ++attempt) {
        if (Clock::now() >= deadline)
            throw MetaLockTimeoutError("Meta-Lock Timeout für " + from_path(lock.filename()));
        // A busy lock is free again at the next look; only one that stays is worth examining.
        if (attempt % 10 == 2)
            remove_if_abandoned(lock);
        else
            std::this_thread::sleep_for(std::max(poll_interval, std::chrono::milliseconds(10)));
    }
    if (!is_private(lock))
        OwnLock(lock).remember();
    return lock;
}

std::optional<std::chrono::seconds> time_since_written(const fs::path& file)
{
    std::error_code error;
    const auto written = platform::write_time(file, error);
    const auto now = error ? std::nullopt : server_time(file);
    if (!now)
        return std::nullopt;
    return std::chrono::duration_cast<std::chrono::seconds>(*now - written);
}

void release_meta_lock(const fs::path& lock_path) noexcept
{
    std::error_code ignored;
    if (!lock_path.empty())
        fs::remove(lock_path, ignored);
}

}
