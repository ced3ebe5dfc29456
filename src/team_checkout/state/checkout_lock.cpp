/*
 * Answers who has checked a database out, on top of a JSON record in a lock file beside that
 * database. Creating, reading and replacing the record go through one shared_db::LockFile, which
 * is given a test for records of this process. Acquiring and taking over start from the same new
 * record; a takeover adds who held the lock before. Staleness is worked out in the diagnostics
 * alone, and is_stale reads it from there.
 */
#include "team_checkout/state/checkout_lock.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

std::filesystem::path lock_path_of(std::filesystem::path db_path)
{
    // Appends to the whole name, so that team.db gives team.db.checkout_lock and keeps its own
    // extension.
    return db_path += ".checkout_lock";
}

}

// file_ has to be initialised last: its path comes from db_path_, and its ownership test takes a
// copy of actor. 0 stale minutes become 60, a negative number becomes 1.
TeamCheckoutLockManager::TeamCheckoutLockManager(
    const std::filesystem::path& db_path, int stale_minutes, std::string user)
    : actor(shared_db::LockActor::self(std::move(user))), db_path_(expand_path(from_path(db_path))),
      stale_minutes_(stale_minutes == 0 ? DEFAULT_CHECKOUT_STALE_MINUTES : std::max(1, stale_minutes)),
      file_(
          lock_path_of(db_path_), [self = actor](const Json& holder) { return self.is_same_process(holder); })
{
}

bool TeamCheckoutLockManager::is_stale(const Json& info) const
{
    return flag_at(get_lock_diagnostics(info), "stale");
}

Json TeamCheckoutLockManager::get_lock_diagnostics(const Json& info) const
{
    const Json& holder = object_at(info, "actor");
    const auto running = shared_db::is_holder_running(info);
    const Json alive = running ? Json(*running) : Json();
    // Only a definite false counts. When nobody can tell whether the holder still runs, alive is
    // null and the heartbeat alone decides. If both signs apply, stale_reason names the missing
    // process.
    const bool process_missing = alive == false;
    const bool expired = file_.is_expired(info, stale_minutes_);
    return {
        {"exists", !is_unset(info)},
        {"lock_path", from_path(lock_path())},
        {"owned_by_self", is_lock_owned_by_self(info)},
        {"stale", process_missing || expired},
        {"stale_reason",
            process_missing ? "process_missing"
                : expired   ? "heartbeat_expired"
                            : ""},
        {"heartbeat_expired", expired},
        {"process_missing", process_missing},
        {"process_alive", alive},
        {"actor", holder},
        {"since", text_at(info, "since")},
        {"last_heartbeat", text_at(info, "last_heartbeat")},
        {"takeover", get(info, "takeover")},
        {"raw", info.is_object() ? info : Json::object()},
    };
}

shared_db::LockAttempt TeamCheckoutLockManager::acquire() const
{
    auto record = shared_db::new_lock_record(db_path_, actor);
    record["checkout_origin"] = "TEAM_CHECKOUT_MODE";
    auto attempt = file_.create(record);
    // A lock that this process already holds makes create fail, but the record is then recognised
    // as its own and the attempt counts as acquired.
    attempt.acquired = attempt.acquired || file_.is_owned(attempt.record);
    return attempt;
}

shared_db::LockTakeover TeamCheckoutLockManager::force_takeover(const std::string& reason) const
{
    const auto given = trimmed(reason);
    if (given.empty())
        return {false, read_lock_info(), {{"error", "reason ist für force_takeover verpflichtend."}}};
    // The new record is built from the one being replaced, so the previous_ fields describe the
    // holder who really loses the lock.
    return file_.replace([&](const Json& previous) {
        auto record = shared_db::new_lock_record(db_path_, actor);
        record["checkout_origin"] = "TEAM_CHECKOUT_MODE";
        record["takeover"] = {
            {"at", utc_now_iso()},
            {"reason", given},
            {"taken_by", actor.to_json()},
            {"previous_actor", get(previous, "actor")},
            {"previous_since", text_at(previous, "since")},
            {"previous_last_heartbeat", text_at(previous, "last_heartbeat")},
            {"previous_stale", is_stale(previous)},
        };
        return record;
    });
}

// A missing part takes its separator along: without a host it gives "anna:4711", with a pid alone
// "4711". A pid of 0 counts as missing.
std::string actor_display(const Json& actor)
{
    const auto user = trimmed_at(actor, "os_user");
    const auto host = trimmed_at(actor, "host");
    const int pid = as_int(get(actor, "pid"));
    auto text = user + (user.empty() || host.empty() ? "" : "@") + host;
    if (pid != 0)
        text += (text.empty() ? "" : ":") + std::to_string(pid);
    return text;
}

}
