#pragma once

#include "foundation/json.h"

#include <SQLiteCpp/Database.h>
#include <chrono>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

// The append-only trail of who did what. Auditing never disturbs the work it reports: failures are a false
// result, never an exception. Append after the change itself is committed.
namespace orvedo::database {

// The event with which the trail of a restored database goes on.
inline constexpr const char* RESTORE_EVENT = "database_restored";

struct AuditEvent {
    std::string action;
    std::string entity = "system";
    std::string entity_id;
    std::string host; // this machine when empty
    std::string os_user;
    std::optional<long long> user_id; // who has done it; the user logged in when empty
    std::optional<std::string> reason;
    Json details; // a record of scalars and lists
};

// Who is logged in to the shared database from now on; nobody in a local one. Rows still waiting to be
// written keep the user under whom they arose.
void set_audit_user(std::optional<long long> user_id);

// True when the row is stored.
bool append_audit_event(const std::filesystem::path& db_path, const AuditEvent& event);

// Within the caller's transaction, for a change that must not be stored without its row. Throws
// SQLite::Exception.
void append_audit_event(SQLite::Database& db, const AuditEvent& event);

// A business event by the current user. For a shared database it is handed to a writer in the background,
// which keeps the order, and true means accepted.
bool emit_business_audit(const std::filesystem::path& db_path, const std::string& action,
    const std::string& entity, const std::string& entity_id, const Json& details = {});
// Waits until the events handed over are stored, at most that long; call it before the program ends.
bool flush_audit_events(std::chrono::milliseconds time_limit);

// The keys whose values differ between two flat records, sorted; blanks around a text do not count.
std::vector<std::string> diff_mapping_fields(
    const Json& before, const Json& after, const std::set<std::string>& exclude = {});
// How many keys of a flat record carry a value; 0 and false do.
int count_non_empty_fields(const Json& values, const std::set<std::string>& exclude = {});

}
