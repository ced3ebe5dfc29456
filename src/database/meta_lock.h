#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <stdexcept>

// A short lock across workstations for read-change-write steps on a database: `<database file>.meta.lock`.
// Hold it for one short transaction, never while a user is asked.
namespace orvedo::database {

class MetaLockTimeoutError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// Answers the lock file. A lock whose holder has died is taken over, at once when he ran on this machine.
// Throws MetaLockTimeoutError, or std::system_error when the folder cannot be written.
std::filesystem::path acquire_meta_lock(const std::filesystem::path& db_path,
    std::chrono::milliseconds timeout = std::chrono::seconds(8),
    std::chrono::milliseconds poll_interval = std::chrono::milliseconds(100));
// How long ago a file on a share was written, by the share's own clock; nothing when the folder takes no
// file.
std::optional<std::chrono::seconds> time_since_written(const std::filesystem::path& file);
void release_meta_lock(const std::filesystem::path& lock_path) noexcept;

class MetaLock {
public:
    explicit MetaLock(const std::filesystem::path& db_path,
        std::chrono::milliseconds timeout = std::chrono::seconds(8),
        std::chrono::milliseconds poll_interval = std::chrono::milliseconds(100))
        : path_(acquire_meta_lock(db_path, timeout, poll_interval))
    {
    }
    ~MetaLock() { release_meta_lock(path_); }
    MetaLock(const MetaLock&) = delete;
    MetaLock& operator=(const MetaLock&) = delete;

private:
    std::filesystem::path path_;
};

}
