#pragma once

#include "foundation/json_file.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace orvedo::shared_db {

// The process that takes a lock. Every object that does so has a uuid of its own.
struct LockActor {
    std::string os_user;
    std::string host;
    int pid = 0;
    std::string uuid;
    std::string user; // who is logged in; empty when nobody knows

    static LockActor self(std::string user = {});
    Json to_json() const;
    // True when the `actor` of a lock record names this process.
    bool is_same_process(const Json& actor) const;
};

enum class Held {
    yes,
    no, // another holds the lock, or nobody does
    unknown, // the file cannot be read at the moment: nothing is lost yet
};

struct LockAttempt {
    bool acquired = false;
    Json record = Json::object(); // of whoever holds the lock now, or only `error` with a text for the user
};

struct LockTakeover {
    bool acquired = false;
    Json previous = Json::object();
    Json record = Json::object(); // as in `LockAttempt`
};

// A lock between workstations: a JSON file beside the shared database, held by whoever has created it and
// kept fresh by its `last_heartbeat`. Changes to the file happen one at a time, so that a heartbeat never
// overwrites a takeover. Nothing here throws.
class LockFile {
public:
    using OwnerTest = std::function<bool(const Json& actor)>;

    // `is_owner` tells whether the `actor` of a record stands for the caller.
    LockFile(std::filesystem::path path, OwnerTest is_owner);

    const std::filesystem::path& path() const { return path_; }

    // An empty object when the file is missing, unreadable or damaged.
    Json read() const;
    bool is_owned(const Json& record) const;
    // Reads the file; a missing or damaged one is looked at three times.
    Held held() const;

    // True when the record's heartbeat is older than that. The clocks of two workstations may differ by
    // hours: what the server says about its file counts.
    bool is_expired(const Json& record, int stale_minutes) const;

    LockAttempt create(const Json& record) const;
    // Writes a new heartbeat and, when given, other members into the record that the caller owns.
    Held renew(const Json& changes = Json::object()) const;
    // False when the lock is another's or cannot be deleted. No lock at all is as good as a deleted one.
    bool remove() const;
    // Replaces the lock, whoever holds it, by the record made for the previous one.
    LockTakeover replace(const std::function<Json(const Json& previous)>& make_record) const;

private:
    Held state_of(const JsonFile& file) const;

    std::filesystem::path path_;
    OwnerTest is_owner_;
};

// `db`, `actor`, `since` and `last_heartbeat` of a lock taken now.
Json new_lock_record(const std::filesystem::path& db_path, const LockActor& actor);

// Whether the process that took the lock still runs; nothing for one of another machine. Its id may belong to
// a later program by now.
std::optional<bool> is_holder_running(const Json& record);

// True when the last heartbeat is older than that. A record without a readable heartbeat never expires.
bool is_heartbeat_expired(const Json& record, int stale_minutes);

// For the user: "Petra Lund an buero-2"; the account of the PC where nothing else is known.
std::string holder_name(const Json& record);
// "anna@buero-2 seit 2026-01-31T09:15:00Z", or "unbekannt" without a holder.
std::string format_lock_owner(const Json& record);

}
