/*
 * Gives the team checkout tests a workstation and a share in one temporary folder, without any
 * network. Team hands its state to the service as a BindingHost, while here and there run SQL on
 * the working copy and on the team database. Context and working copy are resolved anew on each
 * call, so a test can change the state or the files between two calls and the next one sees it.
 */
#pragma once

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "support/app_data.h"
#include "team_checkout/runtime.h"

#include <gmock/gmock.h>
#include <memory>

namespace orvedo::team_checkout {

// A workstation in the team-checkout mode, and the team database on its share.
class Team : public database::BindingHost {
public:
    Team()
    {
        // The database has to exist before the service can check it out; the rest of the
        // constructor only points the settings at it.
        database::create_shared_database(db_path);
        state_->operating_mode = TEAM_CHECKOUT_MODE;
        state_->shared_db_enabled = true;
        state_->shared_db_path = db_path.string();
        state_->app_instance_id = "app-1";
        state_->auth.user_id = "1";
        state_->auth.role = "editor";
    }

    std::shared_ptr<const database::MultiUserState> multi_user_state() const override { return state_; }
    // The same object that the service gets through multi_user_state, so a role or path set here
    // counts from its next look.
    database::MultiUserState& state() { return *state_; }

    TeamCheckoutContext context() const { return resolve_runtime_context(*state_); }
    std::filesystem::path working_db() const { return context().workspace().paths().working_db; }

    // What the program does on the working copy, and others in the team database.
    int here(const std::string& sql, const database::Values& values = {}) const
    {
        // Follows shared_db_path to whichever workspace it leads to, whereas there always means
        // db_path.
        return change(working_db(), sql, values);
    }
    int there(const std::string& sql, const database::Values& values = {}) const
    {
        return change(db_path, sql, values);
    }
    Json value_there(const std::string& sql, const database::Values& values = {}) const
    {
        auto db = database::open_connection(db_path, database::Access::read);
        return database::query_value(db, sql, values);
    }
    Json value_here(const std::string& sql, const database::Values& values = {}) const
    {
        auto db = database::open_connection(working_db(), database::Access::read);
        return database::query_value(db, sql, values);
    }

    // Must stay above db_path, which is built from its scratch folder: members are initialised in
    // the order of their declaration.
    test::TemporaryAppData app_data;
    const std::filesystem::path db_path = app_data.scratch() / "share" / "team.db";

private:
    static int change(
        const std::filesystem::path& path, const std::string& sql, const database::Values& values)
    {
        auto db = database::open_connection(path, database::Access::write);
        return database::execute(db, sql, values);
    }

    std::shared_ptr<database::MultiUserState> state_ = std::make_shared<database::MultiUserState>();
};

inline CheckoutPhase phase_of(const TeamCheckoutActionResult& result)
{
    return result.summary.checkout_phase;
}

constexpr const char* ADD_CUSTOMER = "INSERT INTO customers (customer_number, name) VALUES (?, ?)";
// Takes snapshot id, document number, status and payload. A second save of the same number
// overwrites the row: v1 and then v1b for RE-1 leave one row with v1b.
constexpr const char* SAVE_DOCUMENT
    = "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, payload_json) VALUES (?, 'INVOICE', ?, "
      "?, ?)"
      " ON CONFLICT (doc_type, doc_id) DO UPDATE SET snapshot_id = excluded.snapshot_id,"
      " status = excluded.status, payload_json = excluded.payload_json";

}
