#pragma once

#include "shared_db/lock_file.h"

#include <filesystem>
#include <string>

namespace orvedo::team_checkout {

inline constexpr int DEFAULT_CHECKOUT_STALE_MINUTES = 60;

// Who has checked the team database out: `<database file>.checkout_lock`. The lock belongs to a process, so
// that every manager in it knows the lock as its own. It is stale when its heartbeat is too old or, on the
// holder's own machine, as soon as the holder has ended. Nothing here throws.
class TeamCheckoutLockManager {
public:
    // 0 stale minutes mean the default. The user is who is logged in, for his colleagues.
    explicit TeamCheckoutLockManager(const std::filesystem::path& db_path,
        int stale_minutes = DEFAULT_CHECKOUT_STALE_MINUTES, std::string user = {});

    const shared_db::LockActor actor;

    const std::filesystem::path& lock_path() const { return file_.path(); }

    // An empty object when nobody holds the lock.
    Json read_lock_info() const { return file_.read(); }
    bool is_lock_owned_by_self(const Json& info) const { return file_.is_owned(info); }
    bool is_stale(const Json& info) const;
    // Looks closely: ask before each write to the team database.
    shared_db::Held held() const { return file_.held(); }

    // Everything known about a lock: `exists`, `owned_by_self`, `stale` with its `stale_reason`
    // ("process_missing" or "heartbeat_expired"), the holder and his times.
    Json get_lock_diagnostics(const Json& info) const;
    Json get_lock_diagnostics() const { return get_lock_diagnostics(read_lock_info()); }

    // Never takes a lock that exists, not even a stale one; this process's own counts as taken.
    shared_db::LockAttempt acquire() const;
    bool refresh() const { return file_.renew({{"actor", actor.to_json()}}) == shared_db::Held::yes; }
    bool release() const { return file_.remove(); }
    // Replaces the lock, whoever holds it. The new one names the former holder and the reason.
    shared_db::LockTakeover force_takeover(const std::string& reason) const;

private:
    std::filesystem::path db_path_;
    int stale_minutes_;
    shared_db::LockFile file_;
};

// "anna@buero-2:4711"; empty for anything but a holder.
std::string actor_display(const Json& actor);

}
