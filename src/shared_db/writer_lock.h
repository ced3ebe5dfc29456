#pragma once

#include "shared_db/lock_file.h"

#include <chrono>
#include <functional>
#include <memory>

namespace orvedo::shared_db {

inline constexpr std::chrono::seconds HEARTBEAT_INTERVAL(10);
inline constexpr int DEFAULT_STALE_MINUTES = 5;

// The right to write to a shared database: `<database file>.lock`. Exactly one workstation has it. The lock
// belongs to the object that has taken it, not to the process. Nothing here throws.
class SharedDbLockManager {
public:
    // 0 stale minutes mean the default.
    explicit SharedDbLockManager(
        const std::filesystem::path& db_path, int stale_minutes = DEFAULT_STALE_MINUTES);
    // Stops the heartbeat; the lock stays until it is released.
    ~SharedDbLockManager();
    SharedDbLockManager(const SharedDbLockManager&) = delete;
    SharedDbLockManager& operator=(const SharedDbLockManager&) = delete;

    const LockActor actor;

    // An empty object when nobody holds the lock.
    Json read_lock_info() const { return file_.read(); }
    // Reads the file when the record is empty.
    bool is_stale(const Json& info = {}) const;
    // Ask before each write: an administrator elsewhere may have taken the lock by force.
    Held held() const { return file_.held(); }

    // Never takes an existing lock, not even a stale one. The user is who is logged in, for his colleagues.
    LockAttempt acquire(const std::string& user = {});
    Held refresh() { return file_.renew(); }
    // Another user goes on with the lock.
    Held hand_over(const std::string& user) { return file_.renew({{"actor", held_by(user).to_json()}}); }
    // False when the lock is another's by now or its file cannot be deleted; `held` tells which.
    bool release() { return file_.remove(); }
    LockTakeover force_takeover(const std::string& user = {});

    // Refreshes the lock in the background. When it turns out to be lost, `on_lost` is called once, on that
    // thread, and the heartbeat ends: this workstation may not write any more.
    void start_heartbeat(
        std::function<void()> on_lost = {}, std::chrono::milliseconds interval = HEARTBEAT_INTERVAL);
    // Waits for a refresh in progress, one second at most.
    void stop_heartbeat();

    // Called by nothing yet: the program asks `held`.
    bool is_lock_owned_by_self(const Json& info = {}) const; // as `is_stale`

private:
    struct Heartbeat;
    LockActor held_by(const std::string& user) const;

    std::filesystem::path db_path_;
    int stale_minutes_;
    LockFile file_;
    std::shared_ptr<Heartbeat> heartbeat_;
};

// True when this process holds the writer lock of that database, through whichever manager.
bool is_writer(const std::filesystem::path& db_path);

}
