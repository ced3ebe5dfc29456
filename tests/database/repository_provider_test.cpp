/*
 * Tests which database and artifact folder the program is bound to in each operating mode, and
 * whether it may write there. A fake host supplies the state; constructing a RepositoryProvider or
 * calling rebind turns it into a context, published for the whole process. Tests therefore read
 * the result from the provider, from get_active_context or from the runtime record, and the
 * fixture clears the context at the end. The databases are mere text files, so a binding depends
 * on paths and state and not on their content.
 */
#include "database/repository_provider.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::database {
namespace {

// Stands in for the running program. Construction of a provider takes over fresh_summary through
// the refresh, while rebind works with the summary in state. Tests therefore set fresh_summary
// before they construct a provider and change state directly afterwards.
class Host : public BindingHost {
public:
    std::shared_ptr<const MultiUserState> multi_user_state() const override
    {
        // Hands out a copy, so a snapshot that was already fetched does not follow later changes.
        return std::make_shared<MultiUserState>(state);
    }
    void refresh_team_checkout_summary() override { state.team_checkout_summary = fresh_summary; }
    void log_binding(const BindingDiagnostic& diagnostic) override { stages.push_back(diagnostic.details); }

    MultiUserState state;
    CheckoutSummary fresh_summary;
    std::vector<std::string> stages;
};

class Binding : public testing::Test {
protected:
    Binding()
    {
        test::write_text(team_db_, "db");
        test::write_text(working_copy_, "db");
        host_.state.shared_db_path = from_path(team_db_);
    }
    // The context outlives the provider; left in place, it would point later tests to a deleted
    // folder.
    ~Binding() override { publish_active_context({}); }

    // A checkout in good order with two unsynchronised changes. Tests spoil single fields of it
    // afterwards, so each shows the effect of just that field.
    void start_checkout()
    {
        host_.state.operating_mode = TEAM_CHECKOUT_MODE;
        host_.state.shared_db_enabled = true;
        auto& summary = host_.fresh_summary;
        summary.is_known = summary.active = summary.lock_owned = true;
        summary.checkout_phase = CheckoutPhase::checkout_active_dirty;
        summary.workspace_ready = summary.working_db_exists = true;
        summary.working_db_path = working_copy_;
        summary.write_blocked = false;
        summary.dirty_status = DirtyStatus::dirty;
        summary.dirty_count = 2;
    }

    test::TemporaryAppData data_;
    // Resolved, because a temporary folder may be reached through a link and the paths are
    // compared literally. data_ must be declared first, since canonical throws if the folder does
    // not exist.
    std::filesystem::path team_db_ = std::filesystem::canonical(data_.scratch()) / "team" / "orvedo.db";
    std::filesystem::path working_copy_
        = std::filesystem::canonical(data_.scratch()) / "local" / "working.db";
    Host host_;
};

TEST_F(Binding, FollowsTheOperatingMode)
{
    const auto local = get_db_path();
    const auto local_roots = get_data_dir();
    // The local rows keep their artifacts in the data folder, the shared ones beside the team's
    // database. In the last row the shared database is not enabled but blocked at start: the
    // binding must stay with the team's path without the right to write, and not slip over to the
    // local database, where work would go unnoticed by the team.
    struct {
        const char* what;
        const char* mode;
        bool enabled, reader, blocked;
        std::filesystem::path db_path, roots;
        const char* scope;
        bool writable;
    } cases[] = {
        {"alone", LOCAL_SINGLE, false, false, false, local, local_roots, "local_single", true},
        {"service", TEAM_SERVICE_MODE, false, false, false, local, local_roots, "local_single", true},
        {"writer", SHARED_SINGLE_WRITER, true, false, false, team_db_, team_db_.parent_path(), "shared_live",
            true},
        {"reader", SHARED_TEAM, true, true, false, team_db_, team_db_.parent_path(), "shared_live", false},
        {"unreachable at start", SHARED_TEAM, false, false, true, team_db_, team_db_.parent_path(),
            "shared_live", false},
    };
    for (const auto& expected : cases) {
        host_.state.operating_mode = expected.mode;
        host_.state.shared_db_enabled = expected.enabled;
        host_.state.shared_db_read_only = expected.reader;
        host_.state.shared_db_startup_blocked = expected.blocked;
        const RepositoryProvider provider(host_);
        // Read from the process-wide context and not from the provider, which proves that
        // construction alone publishes it.
        const auto context = get_active_context();
        EXPECT_EQ(context.db_path, expected.db_path) << expected.what;
        EXPECT_EQ(context.artifacts_root, expected.roots / "artifacts") << expected.what;
        EXPECT_EQ(context.session_scope, expected.scope) << expected.what;
        EXPECT_EQ(context.write_allowed, expected.writable) << expected.what;
        EXPECT_EQ(context.read_only, !expected.writable) << expected.what;
    }
}

TEST_F(Binding, WorksOnTheCheckedOutCopy)
{
    start_checkout();
    RepositoryProvider provider(host_);
    auto context = provider.get_context();
    EXPECT_EQ(context.db_path, working_copy_);
    EXPECT_EQ(context.session_scope, "local_session");
    EXPECT_TRUE(context.write_allowed);
    // The mode is one for teams, but the working copy belongs to this PC alone, so it is not
    // treated as shared.
    EXPECT_FALSE(context.shared_mode);
    const auto record = get_active_runtime_context(Readiness::writable);
    EXPECT_TRUE(flag_at(record, "ok")) << text_at(record, "error");
    EXPECT_EQ(text_at(record, "dirty_status"), "dirty");

    // A blocked checkout stays bound to the working copy, so the user still sees his own changes;
    // only writing stops, and whoever asks for a writable context gets the reason as text.
    host_.state.team_checkout_summary.write_blocked = true;
    context = provider.rebind();
    EXPECT_EQ(context.db_path, working_copy_);
    EXPECT_TRUE(context.local_session_read_only);
    EXPECT_TRUE(text_at(get_active_runtime_context(Readiness::writable), "error")
                    .starts_with("TEAM_CHECKOUT_MODE ist blockiert"));
}

TEST_F(Binding, ReadsTheTeamDatabaseWhileThereIsNoLocalCopy)
{
    start_checkout();
    // The checkout is active, but its copy is not ready. The team's database takes its place for
    // reading only, since changes made there would bypass the checkout.
    host_.fresh_summary.workspace_ready = false;
    RepositoryProvider provider(host_);
    EXPECT_EQ(provider.get_context().db_path, team_db_);
    EXPECT_EQ(provider.get_context().artifacts_root, team_db_.parent_path() / "artifacts");
    EXPECT_EQ(provider.get_context().binding_reason, "local_session_unavailable");
    EXPECT_TRUE(provider.get_context().read_only);

    // The copy is ready now, but a transition is running, and that outweighs it. The scope is
    // appended to the reason: "sync" gives local_session_transition_active:sync.
    host_.state.team_checkout_summary.workspace_ready = true;
    host_.state.local_session_transition_active = true;
    host_.state.local_session_transition_scope = "sync";
    const auto context = provider.rebind();
    EXPECT_EQ(context.db_path, team_db_);
    EXPECT_EQ(context.session_scope, "local_session_transition");
    EXPECT_EQ(context.local_session_transition_reason, "local_session_transition_active:sync");
    EXPECT_FALSE(context.write_allowed);
}

TEST_F(Binding, BindsNothingWithoutAUsableTeamDatabase)
{
    start_checkout();
    // Without a known checkout there is no working copy either, so everything depends on the
    // team's path.
    host_.fresh_summary = {};
    const auto missing = from_path(team_db_.parent_path() / "missing.db");
    struct {
        std::string path, reason;
    } cases[] = {{"", "team_basis_path_missing"}, {missing, "team_basis_path_invalid:" + missing}};
    for (const auto& [path, reason] : cases) {
        host_.state.shared_db_path = path;
        // The temporary provider is gone after this line; the published context remains and is
        // asked below. An empty and a missing path give different reasons, and neither falls back
        // to the local database.
        const auto context = RepositoryProvider(host_).get_context();
        EXPECT_FALSE(context.context_valid);
        EXPECT_TRUE(context.db_path.empty());
        EXPECT_FALSE(context.write_allowed);
        EXPECT_EQ(context.binding_reason, reason);
        // The same reason must appear in the context, in the log and in the runtime record, so
        // that user and support read the same cause.
        EXPECT_EQ(host_.stages.back(), reason);
        EXPECT_EQ(text_at(get_active_runtime_context(), "error"), reason);
    }
}

}
}
