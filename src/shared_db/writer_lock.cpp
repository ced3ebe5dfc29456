/*
 * Keeps the writer lock beside a shared database and renews it from a background thread. LockFile
 * does the work on the file; the manager adds who holds the lock and after how many minutes it is
 * stale. The manager knows its own lock by the actor's uuid, while is_writer compares the process
 * and so finds a lock taken through another manager. The heartbeat thread is detached: it works on
 * a copy of the LockFile and shares just the Heartbeat with the manager.
 */
#include "shared_db/writer_lock.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace orvedo::shared_db {

namespace {

const Logger LOG("shared_db");

// The path stays as configured: workstations must agree on the name of the lock file.
std::filesystem::path configured_path(const std::filesystem::path& path)
{
    const auto text = from_path(path);
    return text.starts_with('~') ? expand_path(text) : path;
}

std::filesystem::path lock_path(std::filesystem::path db_path)
{
    // Appended, not put in place of the extension: "firma.db" gives "firma.db.lock".
    return db_path += ".lock";
}

}

// Shared with its thread, which may still wait for a slow network when the manager is gone.
struct SharedDbLockManager::Heartbeat {
    std::mutex mutex;
    std::condition_variable changed;
    bool stop = false;
    bool running = true;
    std::thread::id worker;

    // The first renewal comes one interval after the start. The mutex is free while the file is
    // renewed, because that may take long on a network and stop_heartbeat needs the mutex to leave
    // its message.
    void run(const LockFile& file, std::chrono::milliseconds interval, const std::function<void()>& on_lost)
    {
        std::unique_lock lock(mutex);
        worker = std::this_thread::get_id();
        while (!changed.wait_for(lock, interval, [&] { return stop; })) {
            lock.unlock();
            // Only a clear "no" ends the heartbeat. With any other answer the loop goes on and
            // tries again after the next interval.
            const bool lost = file.renew() == Held::no;
            lock.lock();
            // Once a stop is asked for, the loss is no longer reported. The callback runs without
            // the mutex, so that it may itself call stop_heartbeat.
            if (lost && !stop) {
                lock.unlock();
                LOG.warning("The writer lock is held by another workstation.");
                if (on_lost)
                    on_lost();
                lock.lock();
                break;
            }
        }
        running = false;
        changed.notify_all();
    }
};

// 0 minutes become 5, and a negative number becomes 1. The uuid is copied into the test of the
// owner, because a copy of file_ goes to the heartbeat thread and may outlive the manager.
SharedDbLockManager::SharedDbLockManager(const std::filesystem::path& db_path, int stale_minutes)
    : actor(LockActor::self()), db_path_(configured_path(db_path)),
      stale_minutes_(stale_minutes == 0 ? DEFAULT_STALE_MINUTES : std::max(stale_minutes, 1)),
      file_(lock_path(db_path_),
          [uuid = actor.uuid](const Json& owner) { return text_at(owner, "uuid") == uuid; })
{
}

SharedDbLockManager::~SharedDbLockManager()
{
    stop_heartbeat();
}

bool SharedDbLockManager::is_lock_owned_by_self(const Json& info) const
{
    return file_.is_owned(info.empty() ? read_lock_info() : info);
}

bool SharedDbLockManager::is_stale(const Json& info) const
{
    return file_.is_expired(info.empty() ? read_lock_info() : info, stale_minutes_);
}

LockActor SharedDbLockManager::held_by(const std::string& user) const
{
    // The uuid stays the same, so a record with another user's name still counts as this manager's
    // lock.
    auto holder = actor;
    holder.user = user;
    return holder;
}

LockAttempt SharedDbLockManager::acquire(const std::string& user)
{
    return file_.create(new_lock_record(db_path_, held_by(user)));
}

LockTakeover SharedDbLockManager::force_takeover(const std::string& user)
{
    return file_.replace([&](const Json&) { return new_lock_record(db_path_, held_by(user)); });
}

void SharedDbLockManager::start_heartbeat(std::function<void()> on_lost, std::chrono::milliseconds interval)
{
    // A second start during a running heartbeat keeps the first callback and interval. After a
    // loss the old state is replaced by a new one.
    if (heartbeat_) {
        const std::lock_guard lock(heartbeat_->mutex);
        if (heartbeat_->running)
            return;
    }
    heartbeat_ = std::make_shared<Heartbeat>();
    std::thread([heartbeat = heartbeat_, file = file_, interval, on_lost = std::move(on_lost)] {
        heartbeat->run(file, interval, on_lost);
    }).detach();
}

void SharedDbLockManager::stop_heartbeat()
{
    if (!heartbeat_)
        return;
    {
        std::unique_lock lock(heartbeat_->mutex);
        heartbeat_->stop = true;
        heartbeat_->changed.notify_all();
        // From within on_lost the thread would wait for itself, so it is not waited for there. If
        // a renewal takes longer than the second, the thread ends later on its own: it still holds
        // its share of the Heartbeat and finds the stop.
        if (heartbeat_->worker != std::this_thread::get_id())
            heartbeat_->changed.wait_for(lock, std::chrono::seconds(1), [&] { return !heartbeat_->running; });
    }
    heartbeat_.reset();
}

bool is_writer(const std::filesystem::path& db_path)
{
    const auto self = LockActor::self();
    // The path must take the same form as in the manager, or another lock file would be asked.
    const LockFile file(
        lock_path(configured_path(db_path)), [&](const Json& owner) { return self.is_same_process(owner); });
    return file.is_owned(file.read());
}

}
