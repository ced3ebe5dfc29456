#pragma once

#include "database/multi_user_state.h"
#include "team_checkout/state/checkout_lock.h"
#include "team_checkout/state/checkout_state.h"
#include "team_checkout/state/dirty_journal.h"
#include "team_checkout/workspace.h"

namespace orvedo::team_checkout {

// Where a team checkout stands for this process. When a check fails, `ok` is false, `error` says why in
// German, and what the later checks would have found is missing.
struct TeamCheckoutContext {
    bool active = false; // the operating mode is the team checkout
    std::string mode = LOCAL_SINGLE;
    bool ok = true;
    std::string error;
    CheckoutCode error_code = CheckoutCode::none;
    std::filesystem::path db_path; // of the team
    std::string configured_path; // the same as the settings name it
    std::string db_id;
    std::string user; // who is logged in
    std::filesystem::path state_path;
    Json state = Json::object(); // as stored
    std::filesystem::path working_db_path;
    bool workspace_ready = false;
    bool lock_owned = false;
    Json lock_info = Json::object();

    // These serve a context that has found its database.
    TeamCheckoutStateService state_service() const { return TeamCheckoutStateService(state_path); }
    TeamCheckoutLockManager lock_manager() const;
    TeamCheckoutWorkspaceService workspace() const { return {db_path, db_id}; }
    TeamCheckoutDirtyJournalService journal() const;
};

// Reads only; never throws.
TeamCheckoutContext resolve_runtime_context(const database::MultiUserState& state);

// For entries of the journal and the state.
std::string current_actor();

}
