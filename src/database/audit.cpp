/*
 * Writes audit rows, either directly or through a queue with one background thread, and compares
 * flat records for their details. Both ways end in insert_event, which normalises the fields.
 * Direct calls store the row before they return, while events for the active shared database are
 * queued with their time and user already fixed. The queue is guarded by a mutex, and the
 * logged-in user is an atomic read from several threads.
 */
#include "database/audit.h"

#include "database/connection.h"
#include "database/meta_lock.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/settings/binding_context.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace orvedo::database {

namespace {

const Logger LOG("audit");

// Stands for "no user" inside the atomic, so 0 can't serve as a real user id.
constexpr long long NOBODY = 0;
std::atomic<long long> logged_in_user = NOBODY;

// An id in the event wins over the login, even when it is NOBODY. A queued event that arose
// without a login is therefore stored with a null user, whoever has logged in since.
Json user_of(const AuditEvent& event)
{
    const long long user = event.user_id.value_or(logged_in_user);
    return user == NOBODY ? Json() : Json(user);
}

// Sorted keys at every level: equal details are equal text.
std::string details_text(const Json& details)
{
    return to_json_line(Json(nlohmann::json(details)));
}

// Texts are trimmed, and a blank entity becomes "system". A missing reason is stored as null but
// an empty one as empty text; details that are no object, or an empty one, become null. Errors go
// to the caller.
void insert_event(SQLite::Database& db, const AuditEvent& event, const std::string& time)
{
    const auto entity = trimmed(event.entity);
    const bool has_details = event.details.is_object() && !event.details.empty();
    execute(db,
        "INSERT INTO audit_events (ts_utc, action, entity, entity_id, host, os_user, user_id, reason,"
        " details_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {time, trimmed(event.action), entity.empty() ? "system" : entity, trimmed(event.entity_id),
            trimmed(event.host.empty() ? platform::host_name() : event.host), trimmed(event.os_user),
            user_of(event), event.reason ? Json(trimmed(*event.reason)) : Json(),
            has_details ? Json(details_text(event.details)) : Json()});
}

bool store_event(const std::filesystem::path& db_path, const AuditEvent& event, const std::string& time)
{
    std::string problem;
    try {
        // Taken before the connection is opened and, being declared first, released after it is
        // closed.
        const MetaLock lock(db_path);
        auto db = open_connection(db_path, Access::write, std::chrono::seconds(10));
        insert_event(db, event, time);
        return true;
    } catch (const MetaLockTimeoutError& error) {
        problem = error.what();
        LOG.warning("Audit Meta-Lock Timeout ({}): {}", event.action, problem);
    } catch (const std::exception& error) {
        problem = error.what();
        LOG.warning("Audit row not stored ({}): {}", event.action, problem);
    }
    return false;
}

// Rows for a file on the network can take seconds when other workstations write.
class BackgroundWriter {
public:
    // The time is taken here, not when the row is written, so a slow network doesn't shift it.
    void add(std::filesystem::path db_path, AuditEvent event)
    {
        const std::lock_guard lock(mutex_);
        events_.push_back({std::move(db_path), std::move(event), utc_now_iso()});
        // Starts a thread only when none is working. The flag is set and cleared under the same
        // mutex as the queue, so an event can't slip in between the thread's last look and its
        // end.
        if (!std::exchange(working_, true))
            std::thread(&BackgroundWriter::work, this).detach();
    }

    // Returns true at once when nothing was ever added, and false when the time runs out. Events
    // added during the wait prolong it.
    bool wait_until_idle(std::chrono::milliseconds time_limit)
    {
        std::unique_lock lock(mutex_);
        return idle_.wait_for(lock, time_limit, [&] { return !working_; });
    }

private:
    struct Entry {
        std::filesystem::path db_path;
        AuditEvent event;
        std::string time;
    };

    void work()
    {
        std::unique_lock lock(mutex_);
        while (!events_.empty()) {
            const auto entry = std::move(events_.front());
            events_.pop_front();
            // Unlocked while storing, so that add never waits for a slow file. Since a single
            // thread takes entries from the front, the order is kept. A row that fails is logged
            // and not tried again.
            lock.unlock();
            store_event(entry.db_path, entry.event, entry.time);
            lock.lock();
        }
        working_ = false;
        idle_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable idle_;
    std::deque<Entry> events_;
    bool working_ = false;
};

// Never destroyed: its thread may still run while the process ends.
BackgroundWriter& background_writer()
{
    static auto* writer = new BackgroundWriter;
    return *writer;
}

Json normalised(const Json& value)
{
    return value.is_string() ? Json(trimmed(value.get_ref<const std::string&>())) : value;
}

}

void set_audit_user(std::optional<long long> user_id)
{
    logged_in_user = user_id.value_or(NOBODY);
}

// Takes no meta lock and catches nothing: the row shares the fate of the caller's transaction.
void append_audit_event(SQLite::Database& db, const AuditEvent& event)
{
    insert_event(db, event, utc_now_iso());
}

bool append_audit_event(const std::filesystem::path& db_path, const AuditEvent& event)
{
    return store_event(db_path, event, utc_now_iso());
}

bool emit_business_audit(const std::filesystem::path& db_path, const std::string& action,
    const std::string& entity, const std::string& entity_id, const Json& details)
{
    if (db_path.empty() || action.empty() || entity_id.empty())
        return false;
    AuditEvent event;
    event.action = action;
    event.entity = entity;
    event.entity_id = entity_id;
    event.os_user = platform::user_name();
    event.details = details;

    const auto binding = get_active_context();
    // Background writing is reserved for the database in active use; a local file or another path
    // is written before returning, and the result then tells whether the row was stored.
    if (!binding.shared_mode || binding.db_path != db_path)
        return append_audit_event(db_path, event);
    // Fixed now, because an empty user_id would be filled in at the time of writing, perhaps after
    // another login.
    event.user_id = logged_in_user;
    background_writer().add(db_path, std::move(event));
    return true;
}

bool flush_audit_events(std::chrono::milliseconds time_limit)
{
    return background_writer().wait_until_idle(time_limit);
}

// Goes through the keys of both records, so added and removed ones are compared too. A value that
// is no object contributes no keys. " Müller " and "Müller" are equal, but the number 1 and the
// text "1" differ.
std::vector<std::string> diff_mapping_fields(
    const Json& before, const Json& after, const std::set<std::string>& exclude)
{
    std::set<std::string> keys;
    for (const Json* record : {&before, &after})
        if (record->is_object())
            for (const auto& [key, value] : record->items())
                keys.insert(key);

    std::vector<std::string> result;
    for (const auto& key : keys)
        if (!exclude.contains(key) && normalised(get(before, key)) != normalised(get(after, key)))
            result.push_back(key);
    return result;
}

int count_non_empty_fields(const Json& values, const std::set<std::string>& exclude)
{
    int count = 0;
    // Null and blank text don't count: {"a": " ", "b": 0, "c": null} gives 1. An empty list does
    // count.
    if (values.is_object())
        for (const auto& [key, value] : values.items())
            count += !exclude.contains(key) && !normalised(value).is_null() && normalised(value) != "";
    return count;
}

}
