#pragma once

#include "database/connection.h"
#include "database/multi_user_state.h"
#include "foundation/settings/settings_store.h"
#include "shared_db/lock_file.h"

#include <functional>

// Which operating mode the program runs in, decided without a window: plain functions on plain records.
namespace orvedo::ui {

inline constexpr const char* SHARED_DB_UNREACHABLE
    = "Die konfigurierte Shared-Datenbank ist derzeit nicht erreichbar.";

enum class LockHolder {
    present,
    silent, // has given no sign for the stale time
    interrupted, // this user's own program, which was killed
};

// The multi-user state of the window: what is published to all, and what only the window shows.
struct RuntimeMode : database::MultiUserState {
    std::string shared_db_status_text = "Lokale DB";
    std::string shared_db_startup_blocked_reason;
    bool shared_db_is_damaged = false; // at the start
    Json shared_db_lock_info = Json::object();
    LockHolder shared_db_lock_holder = LockHolder::present;
    Json checkout_lock = Json::object(); // of who has a working copy while others write here
    int shared_db_stale_minutes = 5;
    bool shared_db_answers = true; // the share was there at the last look
    SharedDbSettings settings; // what was asked for, which need not be what is in force
    // Why the documents of the shared database cannot be stored at the moment; empty while they can.
    std::string repository_problem;
    std::string local_db_read_only; // why this workstation's own database can only be read
};

// What the loader must ask of the outside world.
struct SharedDbAccess {
    std::function<database::ProbeResult(const std::string& db_path)> probe;
    std::function<Json(const std::string& db_path)> read_lock_info;
};

bool is_shared_live(std::string_view mode);
// "shared_live", "team_checkout", "team_service" or empty.
std::string mode_variant(std::string_view mode);
// The setting that remembers the database last chosen for that mode.
std::string last_path_setting(std::string_view mode);

// Derives the state from the settings. A shared database that does not answer ends in the start block, which
// refuses every write; whatever fails on the way never ends on a writable database of unknown origin.
RuntimeMode load_runtime_mode(const SharedDbSettings& settings, const SharedDbAccess& access);
void set_startup_block(
    RuntimeMode& state, std::string_view reason, std::string_view mode = SHARED_SINGLE_WRITER);

// The mode in force: a shared mode without an active shared database is local operation.
std::string current_operating_mode(const RuntimeMode& state);
bool is_startup_blocked(const RuntimeMode& state);
// A shared or team database is active and this workstation may not write to it.
bool is_shared_db_read_only(const RuntimeMode& state);

using shared_db::format_lock_owner;
std::string format_reader_text(const Json& lock_info, bool stale = false);

}
