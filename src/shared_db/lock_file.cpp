/*
 * Manages a JSON file beside a database that records who holds the lock on it. Creating, renewing,
 * removing and replacing it happen under a short guard, a `MetaLock` on the same path, and
 * exceptions there are turned into return values. Plain reading takes no guard, so it can meet a
 * file in the middle of a change. Whose record it is decides a test given to `LockFile`; the free
 * functions judge from the record whether its holder is still alive and put him into words.
 */
#include "shared_db/lock_file.h"

#include "database/failure_text.h"
#include "database/meta_lock.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <fmt/format.h>
#include <thread>

namespace orvedo::shared_db {

namespace {

const Logger LOG("shared_db");

// A change takes a few file operations.
constexpr auto CHANGE_TIMEOUT = std::chrono::seconds(2);
constexpr auto CHANGE_PAUSE = std::chrono::milliseconds(20);
// Three looks have two pauses between them, so a missing file is believed after about 100 ms.
constexpr int LOOKS = 3;
constexpr auto PAUSE_BETWEEN_LOOKS = std::chrono::milliseconds(50);

// An empty object counts as no record; `read` returns just that when nobody holds the lock.
bool is_record(const JsonFile& file)
{
    return file.ok() && file.value.is_object() && !file.value.empty();
}

// For a moment a file can be missing or half written, while another workstation takes the lock.
JsonFile look_closely(const std::filesystem::path& path)
{
    for (int look = 1;; ++look) {
        auto file = read_json_file(path);
        // The last look is returned whatever it found, so callers still have to test it.
        if (is_record(file) || look == LOOKS)
            return file;
        std::this_thread::sleep_for(PAUSE_BETWEEN_LOOKS);
    }
}

// The `error` key sets a failure apart from the record of another holder, as both come back in the
// same field.
Json failure(const std::string& text)
{
    return {{"error", text}};
}

// For exceptions of the guard around every change.
Json change_failure(const std::exception& error)
{
    LOG.warning("Lock file not changed: {}", error.what());
    if (dynamic_cast<const database::MetaLockTimeoutError*>(&error))
        return failure(
            "Das Lock wird gerade von einem anderen Arbeitsplatz geändert. Bitte erneut versuchen.");
    return failure(database::describe_failure(error));
}

// Exclusive creation settles a race: a file that has appeared since the caller looked is not
// overwritten, and its record is returned as the holder's. If it stays unreadable, the attempt
// fails with an empty record.
LockAttempt create_now(const std::filesystem::path& path, const Json& record)
{
    switch (platform::create_exclusive(path, to_pretty_json(record))) {
    case platform::Created::yes:
        return {true, record};
    case platform::Created::exists: {
        const auto file = look_closely(path);
        return {false, is_record(file) ? file.value : Json::object()};
    }
    case platform::Created::failed:
        break;
    }
    return {false, failure(database::describe_refused_file(path))};
}

}

// The uuid is new on each call, so two actors of one process can be told apart.
LockActor LockActor::self(std::string user)
{
    return {
        platform::user_name(), platform::host_name(), platform::process_id(), random_uuid(), std::move(user)};
}

Json LockActor::to_json() const
{
    Json actor{{"os_user", os_user}, {"host", host}, {"pid", pid}, {"uuid", uuid}};
    if (!user.empty())
        actor["user"] = user;
    return actor;
}

// Leaves out uuid and user on purpose of the comparison: process ids are unique only on one host
// at a time, so host and pid go together.
bool LockActor::is_same_process(const Json& actor) const
{
    return text_at(actor, "os_user") == os_user && text_at(actor, "host") == host
        && as_int(get(actor, "pid")) == pid;
}

LockFile::LockFile(std::filesystem::path path, OwnerTest is_owner)
    : path_(std::move(path)), is_owner_(std::move(is_owner))
{
}

Json LockFile::read() const
{
    auto file = read_json_file(path_);
    return is_record(file) ? std::move(file.value) : Json::object();
}

// A record without an actor object belongs to nobody here, and the owner test is not asked.
bool LockFile::is_owned(const Json& record) const
{
    const Json& actor = get(record, "actor");
    return actor.is_object() && is_owner_(actor);
}

Held LockFile::held() const
{
    return state_of(look_closely(path_));
}

// "No" needs proof that the folder can be reached: the database must be there. For `data.db.lock`,
// `stem()` gives `data.db`. If that is missing too, the answer is "unknown", and the holder need
// not think that he has lost the lock.
Held LockFile::state_of(const JsonFile& file) const
{
    if (is_record(file))
        return is_owned(file.value) ? Held::yes : Held::no;
    // With the network gone, the file seems to be missing like the database that it is named after. Where a
    // share was mounted, an empty folder stays.
    const bool is_reachable
        = file.status != JsonFile::Status::unreadable && is_file(path_.parent_path() / path_.stem());
    return is_reachable ? Held::no : Held::unknown;
}

// Both signs must be old. With 10 minutes allowed, a heartbeat of 12 minutes ago does not expire
// the lock if the file was written 3 minutes ago. When the age of the file can't be told, the
// heartbeat decides alone.
bool LockFile::is_expired(const Json& record, int stale_minutes) const
{
    if (!is_heartbeat_expired(record, stale_minutes))
        return false;
    const auto age = database::time_since_written(path_);
    return !age || *age > std::chrono::minutes(stale_minutes);
}

LockAttempt LockFile::create(const Json& record) const
{
    // Answers without waiting for the guard when somebody already holds the lock.
    if (auto holder = read(); !holder.empty())
        return {false, std::move(holder)};
    try {
        const database::MetaLock one_at_a_time(path_, CHANGE_TIMEOUT, CHANGE_PAUSE);
        return create_now(path_, record);
    } catch (const std::exception& error) {
        return {false, change_failure(error)};
    }
}

Held LockFile::renew(const Json& changes) const
{
    try {
        const database::MetaLock one_at_a_time(path_, CHANGE_TIMEOUT, CHANGE_PAUSE);
        // Read again under the guard, because another workstation may have taken over since the
        // last heartbeat; its record must not be overwritten.
        auto file = look_closely(path_);
        if (const auto state = state_of(file); state != Held::yes)
            return state;
        file.value.update(changes);
        // Set after the merge, so that `changes` can't bring in an older heartbeat.
        file.value["last_heartbeat"] = utc_now_iso();
        write_json_file(path_, file.value);
        return Held::yes;
    } catch (const std::exception& error) {
        change_failure(error);
        // A failed write does not mean that the lock is lost, hence not "no".
        return Held::unknown;
    }
}

bool LockFile::remove() const
{
    try {
        const database::MetaLock one_at_a_time(path_, CHANGE_TIMEOUT, CHANGE_PAUSE);
        const auto file = look_closely(path_);
        // A missing file beside a reachable database passes this test, and removing it does
        // nothing: true means that no lock of this owner is left.
        if (state_of(file) == Held::unknown || (is_record(file) && !is_owned(file.value)))
            return false;
        std::filesystem::remove(path_);
        return true;
    } catch (const std::exception& error) {
        change_failure(error);
        return false;
    }
}

// Does not ask who owns the old record; whether a takeover is allowed is up to the caller.
LockTakeover LockFile::replace(const std::function<Json(const Json& previous)>& make_record) const
{
    LockTakeover result;
    try {
        const database::MetaLock one_at_a_time(path_, CHANGE_TIMEOUT, CHANGE_PAUSE);
        result.previous = read();
        // Runs before the old file is removed, so an exception here leaves the previous lock in
        // place.
        const auto record = make_record(result.previous);
        // Needed because exclusive creation refuses a path that exists.
        std::filesystem::remove(path_);
        auto attempt = create_now(path_, record);
        result.acquired = attempt.acquired;
        result.record = std::move(attempt.record);
    } catch (const std::exception& error) {
        result.record = change_failure(error);
    }
    return result;
}

Json new_lock_record(const std::filesystem::path& db_path, const LockActor& actor)
{
    const auto now = utc_now_iso();
    return {{"db", from_path(db_path)}, {"actor", actor.to_json()}, {"since", now}, {"last_heartbeat", now}};
}

// Unset means that it can't be told from here: the pid is unusable or belongs to another host.
std::optional<bool> is_holder_running(const Json& record)
{
    const Json& actor = get(record, "actor");
    const int pid = as_int(get(actor, "pid"));
    if (pid <= 0 || text_at(actor, "host") != platform::host_name())
        return std::nullopt;
    const auto started = platform::process_start(pid);
    const auto since = parse_iso_time(text_at(record, "since"));
    // A pid may be used again, so a process that started after the lock was taken is not the
    // holder. With `since` at 10:00:00, a start at 10:00:01 still counts, one at 10:00:02 does
    // not. Without a readable `since`, the pid alone decides.
    return started && (!since || *started <= *since + std::chrono::seconds(1));
}

// A missing or unreadable heartbeat never counts as expired.
bool is_heartbeat_expired(const Json& record, int stale_minutes)
{
    const auto heartbeat = parse_iso_time(trimmed_at(record, "last_heartbeat"));
    return heartbeat && std::chrono::system_clock::now() - *heartbeat > std::chrono::minutes(stale_minutes);
}

std::string holder_name(const Json& record)
{
    // Prefers the user of the program to that of the system, for example "kasse an pc7".
    const auto user
        = text_or(text_or(text_at(record, "actor.user"), text_at(record, "actor.os_user")), "Ein Kollege");
    const auto host = text_at(record, "actor.host");
    return host.empty() ? user : user + " an " + host;
}

std::string format_lock_owner(const Json& record)
{
    const Json& actor = get(record, "actor");
    if (!actor.is_object())
        return "unbekannt";
    // Gaps show as "?", so a record without a start reads "kasse@pc7 seit ?".
    const auto part = [](const Json& owner, std::string_view key) {
        const auto text = text_at(owner, key);
        return text.empty() ? std::string("?") : text;
    };
    return fmt::format("{}@{} seit {}", part(actor, "os_user"), part(actor, "host"), part(record, "since"));
}

}
