/*
 * Puts a checkout of the team database into broken or contested states and checks that changes
 * made in the working copy still get home, or vanish only on an abort. Many tests start with one
 * added customer and then spoil one thing: the lock file, the state file, the journal, the
 * recorded process id or the share itself. A runtime snapshot then tells which phase the service
 * sees and which actions it allows. Where the lock no longer belongs to this process, resuming or
 * a forced takeover has to win it back before commit_pending can write to the team database.
 */
#include "team.h"

#include "foundation/json_file.h"
#include "foundation/time.h"
#include "platform/identity.h"

#include <fstream>
#include <unistd.h>

namespace orvedo::team_checkout {

namespace {

// Linux hands out process ids up to 4194304 at most, so no running process can have this one. A
// lock or state that carries it looks like the leftover of a program that has ended.
constexpr int NO_PROCESS = 99'999'999;

struct Recovery : testing::Test {
    Team team;
    TeamCheckoutRuntimeService checkout{team};
    // The lock lies beside the team database, so it disappears and comes back together with the
    // share.
    const std::filesystem::path lock_path = team.db_path.string() + ".checkout_lock";

    // The lock as somebody else has left it.
    void hand_lock_to(const std::string& user, const std::string& host, int pid) const
    {
        // An existing lock keeps its other fields and only changes its actor. If there is none,
        // for instance after a release, a new one with current times is made, so that it does not
        // look old.
        auto lock = read_json_file(lock_path).value;
        if (!lock.is_object())
            lock = {{"since", utc_now_iso()}, {"last_heartbeat", utc_now_iso()}};
        lock["actor"] = {{"os_user", user}, {"host", host}, {"pid", pid}, {"uuid", "x"}};
        write_json_file(lock_path, lock);
    }
    // Leaves the checkout held by this process with K-1 only in the working copy. A failed
    // ASSERT_TRUE ends this helper but not the test that called it.
    void start_with_a_change()
    {
        ASSERT_TRUE(checkout.acquire_checkout().ok);
        team.here(ADD_CUSTOMER, {"K-1", "von hier"});
    }
};

}

TEST_F(Recovery, GoesOnAfterTheProgramWasClosed)
{
    start_with_a_change();
    // Same user and same host, but a dead process: this is what tells a stale lock of one's own
    // from a lock that somebody else holds.
    hand_lock_to(platform::user_name(), platform::host_name(), NO_PROCESS);
    const auto snapshot = checkout.get_runtime_snapshot({});
    EXPECT_EQ(snapshot.summary.checkout_phase, CheckoutPhase::stale_lock_detected);
    EXPECT_FALSE(snapshot.capabilities.can_force_takeover) << "no administrator";
    ASSERT_TRUE(snapshot.capabilities.can_resume);

    const auto resumed = checkout.resume_checkout();
    // The phase is dirty and not clean, because the customer added before the interruption still
    // waits in the working copy.
    EXPECT_EQ(phase_of(resumed), CheckoutPhase::checkout_active_dirty) << resumed.error;
    EXPECT_TRUE(checkout.commit_pending().ok);
    EXPECT_EQ(team.value_there("SELECT name FROM customers"), "von hier");
}

TEST_F(Recovery, TakesTheLockFromAnotherOnlyByForce)
{
    // The change is made while the lock is still ours. It has to outlast the refusals below and be
    // there after the takeover.
    start_with_a_change();
    hand_lock_to("bernd", "buero-2", 1);
    // Acquiring stops at the mere existence of a lock, while the calls that need one of their own
    // answer that it belongs to another.
    EXPECT_EQ(checkout.acquire_checkout().code, CheckoutCode::lock_exists);
    EXPECT_EQ(checkout.resume_checkout().code, CheckoutCode::lock_not_owned);
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::lock_not_owned);
    EXPECT_EQ(checkout.refresh_checkout_lock().code, CheckoutCode::lock_not_owned);
    // The fixture starts as editor, who may not take over. The role is looked up again with the
    // next call, so no new checkout object is needed.
    team.state().auth.role = "admin";
    const auto before = checkout.get_runtime_snapshot({});
    EXPECT_EQ(before.summary.checkout_phase, CheckoutPhase::locked_by_other);
    EXPECT_TRUE(before.capabilities.can_force_takeover);

    // A reason made of blanks counts as no reason, and the takeover is refused even for an
    // administrator.
    EXPECT_FALSE(checkout.force_takeover_checkout("  ").ok);
    const auto taken = checkout.force_takeover_checkout("Bernd ist krank");
    EXPECT_EQ(phase_of(taken), CheckoutPhase::checkout_active_dirty) << taken.error;
    // The new lock remembers from whom it was taken.
    EXPECT_EQ(text_at(read_json_file(lock_path).value, "takeover.previous_actor.os_user"), "bernd");
    // What was changed here under an earlier lock joins what others have done since.
    EXPECT_TRUE(checkout.commit_pending().ok);
    EXPECT_EQ(team.value_there("SELECT name FROM customers"), "von hier");
}

TEST_F(Recovery, OnlyACopyThatWasNotGivenBackCanStillBeRead)
{
    // Asks for a fresh snapshot each time, because the lock changes between the two calls.
    const auto reason = [&] { return checkout.get_runtime_snapshot({}).summary.state_reason; };
    ASSERT_TRUE(checkout.acquire_checkout().ok);
    ASSERT_TRUE(checkout.release_checkout().ok);
    // After the release there is no lock file left, so this makes a new one. Nothing is checked
    // out here any more, and the reason must not promise a local session.
    hand_lock_to("bernd", "buero-2", 1);
    EXPECT_THAT(reason(), testing::Not(testing::HasSubstr("Lokale Session")));

    // Without this the foreign lock would still stand, and the acquire would end with lock_exists.
    std::filesystem::remove(lock_path);
    ASSERT_TRUE(checkout.acquire_checkout().ok);
    hand_lock_to("bernd", "buero-2", 1);
    EXPECT_THAT(reason(), testing::EndsWith(" Lokale Session bleibt nur lesend verfügbar."));
}

TEST_F(Recovery, AbortGivesUpTheChanges)
{
    start_with_a_change();
    const auto aborted = checkout.abort_checkout("User abort via toolbar");
    EXPECT_EQ(phase_of(aborted), CheckoutPhase::ready_for_checkout) << aborted.error;
    EXPECT_FALSE(std::filesystem::exists(lock_path));
    // Both the lock and the working copy have to go. A copy left behind would still hold the
    // change that was given up.
    EXPECT_FALSE(std::filesystem::exists(team.working_db()));
    EXPECT_EQ(phase_of(checkout.acquire_checkout()), CheckoutPhase::checkout_active_clean);
    // The new working copy comes from the team database, which never got K-1, so it counts 0
    // customers.
    EXPECT_EQ(team.value_here("SELECT count(*) FROM customers"), 0);
}

TEST_F(Recovery, ADamagedStateLosesNoChange)
{
    start_with_a_change();
    // JSON that breaks off in the middle of a value, as after an interrupted write. The checkout
    // id can no longer be read from it, while the lock, the working copy and the journal stay as
    // they were.
    test::write_text(team.context().state_path, "{\"checkout_id\": \"che");
    const auto snapshot = checkout.get_runtime_snapshot({});
    EXPECT_EQ(snapshot.summary.checkout_phase, CheckoutPhase::recovery_required);
    ASSERT_TRUE(snapshot.capabilities.can_resume);
    // Resuming must find the waiting change without the help of the state file. If it came back as
    // clean, K-1 would be forgotten.
    EXPECT_EQ(phase_of(checkout.resume_checkout()), CheckoutPhase::checkout_active_dirty);
    EXPECT_TRUE(checkout.commit_pending().ok);
    EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 1);
}

TEST_F(Recovery, ADamagedJournalIsRebuilt)
{
    start_with_a_change();
    const auto paths = team.context().workspace().paths();
    std::filesystem::create_directories(paths.attachments / "INVOICE" / "RE-1");
    // Written straight to the folder and never entered in the journal, so the commit can only find
    // it by looking at the files themselves.
    std::ofstream(paths.attachments / "INVOICE" / "RE-1" / "scan.txt") << "Beleg";
    // Opening the stream empties the file first, so nothing that was recorded before remains, only
    // 8192 bytes that are no journal.
    std::ofstream(paths.dirty_journal) << std::string(8192, 'x');

    // A journal that cannot be read must not pass for an empty one: the release has to be refused
    // as long as K-1 is only here.
    const auto released = checkout.release_checkout();
    EXPECT_EQ(released.code, CheckoutCode::dirty_open) << released.error;
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_EQ(team.value_there("SELECT name FROM customers"), "von hier");
    EXPECT_TRUE(std::filesystem::exists(team.db_path.parent_path() / "attachments/INVOICE/RE-1/scan.txt"));
}

TEST_F(Recovery, ACommitThatChangedNothingIsTriedAgain)
{
    start_with_a_change();
    // The trigger makes each insert of a customer in the team database fail, while the working
    // copy, made earlier, does not have it.
    team.there("CREATE TRIGGER full BEFORE INSERT ON customers BEGIN SELECT RAISE(ABORT, 'voll'); END");
    const auto failed = checkout.commit_pending();
    EXPECT_EQ(failed.code, CheckoutCode::commit_failed);
    // A commit that failed as a whole leaves the checkout as it was before: still dirty, and free
    // to commit again.
    EXPECT_EQ(phase_of(failed), CheckoutPhase::checkout_active_dirty);
    EXPECT_TRUE(failed.capabilities.can_commit);

    team.there("DROP TRIGGER full");
    EXPECT_TRUE(checkout.commit_pending().ok);
    // Exactly one customer: the failed attempt left no row behind that the second one would have
    // doubled.
    EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 1);
}

TEST_F(Recovery, AFailedAcquireLeavesNoLock)
{
    // Takes away the id of the database, without which no checkout can begin. It is put back
    // below, so that the next acquire gets past this check and fails at a later step.
    team.there("DELETE FROM app_meta");
    EXPECT_EQ(checkout.acquire_checkout().code, CheckoutCode::db_id_missing);
    team.there("INSERT INTO app_meta VALUES ('db_instance_id', 'id-1')");
    // A folder stands where the fresh copy belongs.
    std::filesystem::create_directories(team.working_db().parent_path() / "incoming.db" / "x");
    const auto failed = checkout.acquire_checkout();
    EXPECT_EQ(failed.code, CheckoutCode::workspace_prepare_failed);
    // By then the lock had a reason to exist, but the failure has to take it away again. Otherwise
    // the next acquire would be answered with lock_exists.
    EXPECT_FALSE(std::filesystem::exists(lock_path));
}

// The settings name a link or a drive letter, which leads nowhere without the share.
TEST_F(Recovery, GoesOnWithoutTheShareAlsoAfterANewStart)
{
    const auto share = team.db_path.parent_path();
    const auto link = team.app_data.scratch() / "Netzlaufwerk";
    // The settings go through the link while lock_path goes to the folder itself. Both reach the
    // same lock as long as the folder has its name.
    std::filesystem::create_directory_symlink(share, link);
    team.state().shared_db_path = (link / "team.db").string();
    start_with_a_change();
    EXPECT_EQ(phase_of(checkout.refresh_checkout_lock()), CheckoutPhase::checkout_active_dirty);
    // Renaming the folder leaves the link pointing nowhere, like a network drive that is gone. The
    // running process still knows the checkout as its own and may go on writing.
    std::filesystem::rename(share, share.string() + "-away");
    EXPECT_TRUE(checkout.get_runtime_snapshot({}).summary.local_session_writable);

    // With a dead process in the state, the checkout looks like that of an earlier program start.
    // Writing then has to wait for continue_offline.
    team.context().state_service().change([](Json& state) { state["pid"] = NO_PROCESS; });
    EXPECT_FALSE(checkout.get_runtime_snapshot({}).summary.local_session_writable);
    const auto open = checkout.find_open_checkout();
    ASSERT_TRUE(open);
    EXPECT_GT(open->waiting_changes, 0);
    // The share is away at this moment, so this file has to be on the workstation.
    EXPECT_TRUE(std::filesystem::exists(open->accounts_db));
    EXPECT_TRUE(checkout.continue_offline().ok);
    EXPECT_TRUE(checkout.get_runtime_snapshot({}).summary.local_session_writable);
    team.here(ADD_CUSTOMER, {"K-2", "unterwegs"});

    std::filesystem::rename(share.string() + "-away", share);
    EXPECT_FALSE(checkout.find_open_checkout()) << "the share knows better";
    // The lock on the share still names the process of this test. Giving it a dead one matches the
    // new start that the state already pretends.
    hand_lock_to(platform::user_name(), platform::host_name(), NO_PROCESS);
    EXPECT_TRUE(checkout.resume_checkout().ok);
    EXPECT_TRUE(checkout.commit_pending().ok);
    // K-1 from before the interruption and K-2 from the time without the share both arrive.
    EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 2);
}

TEST_F(Recovery, KeepsTheWorkOfBothWhenTheCheckoutWasTakenOver)
{
    start_with_a_change();
    // Somebody else holds the checkout now, while K-1 still waits in the working copy here.
    hand_lock_to("bernd", "buero-2", 1);
    team.there(ADD_CUSTOMER, {"K-2", "von Bernd"});
    EXPECT_FALSE(checkout.get_runtime_snapshot({}).summary.local_session_writable);
    const auto share = team.db_path.parent_path();
    std::filesystem::rename(share, share.string() + "-away");
    // With the share gone the other lock cannot be seen, so writing is possible again. That is how
    // two people come to work at the same time.
    EXPECT_TRUE(checkout.get_runtime_snapshot({}).summary.local_session_writable);
    team.here(ADD_CUSTOMER, {"K-3", "unterwegs"});

    std::filesystem::rename(share.string() + "-away", share);
    // The share is back and so is the foreign lock. The commit must be refused and the local work
    // kept for later.
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::lock_not_owned);
    std::filesystem::remove(lock_path); // Bernd has given it back
    ASSERT_TRUE(checkout.get_runtime_snapshot({}).capabilities.can_resume);
    EXPECT_TRUE(checkout.resume_checkout().ok);
    EXPECT_TRUE(checkout.commit_pending().ok);
    // The inner query sorts by name, which fixes the order: u comes before v, and the capital B
    // before the small h.
    EXPECT_EQ(team.value_there("SELECT group_concat(name) FROM (SELECT name FROM customers ORDER BY 1)"),
        "unterwegs,von Bernd,von hier");
}

TEST_F(Recovery, CompletesAWorkingCopyWithoutTheShareWhenItWasCutShort)
{
    team.there(ADD_CUSTOMER, {"K-1", "von dort"});
    ASSERT_TRUE(checkout.acquire_checkout().ok);
    const auto working_db = team.working_db();
    team.context().state_service().change([](Json& state) { state["pid"] = NO_PROCESS; });
    std::filesystem::remove(working_db); // as between the two steps that replace it
    // With the share deleted, the customer can only come from what the acquire has stored on this
    // workstation.
    std::filesystem::remove_all(team.db_path.parent_path());
    // This call does more than look: it puts the missing working copy back, which the query below
    // then reads.
    ASSERT_TRUE(checkout.find_open_checkout());
    auto db = database::open_connection(working_db, database::Access::read);
    EXPECT_EQ(database::query_value(db, "SELECT name FROM customers"), "von dort");
}

TEST_F(Recovery, CopiesOfOneDatabaseHaveWorkspacesOfTheirOwn)
{
    start_with_a_change();
    const auto first = team.working_db();
    const auto copy = team.app_data.scratch() / "other" / "team.db";
    // The copy has the same contents and file name and differs only in its folder. If the
    // workspace hung on those alone, both databases would share one working copy.
    database::copy_database(team.db_path, copy);
    team.state().shared_db_path = copy.string();
    EXPECT_NE(team.working_db(), first);
    EXPECT_EQ(phase_of(checkout.acquire_checkout()), CheckoutPhase::checkout_active_clean);
    team.state().shared_db_path = team.db_path.string();
    EXPECT_EQ(team.working_db(), first);
    // Going back to the first database finds its waiting change untouched by the checkout of the
    // copy.
    EXPECT_EQ(checkout.release_checkout().code, CheckoutCode::dirty_open);
}

TEST_F(Recovery, TheHeartbeatNoticesChangesAndLeavesARunningOperationAlone)
{
    ASSERT_TRUE(checkout.acquire_checkout().ok);
    EXPECT_EQ(checkout.refresh_checkout_lock().code, CheckoutCode::lock_refreshed);
    team.here(ADD_CUSTOMER, {"K-1", "von hier"});
    EXPECT_EQ(phase_of(checkout.refresh_checkout_lock()), CheckoutPhase::checkout_active_dirty);
    const auto state = team.context().state_service();
    // Pretends that this very process is in the middle of a commit. The start time stays the same
    // in all three cases below, so only the process id makes the difference.
    ASSERT_TRUE(state.change([](Json& changed) {
        changed["operation_state"] = "commit_in_progress";
        changed["operation_state_at"] = utc_now_iso();
        changed["operation_actor_pid"] = platform::process_id();
        changed["operation_actor_app"] = "app-1";
    }));
    EXPECT_EQ(checkout.get_runtime_snapshot({}).summary.operation_state, OperationState::idle)
        << "this process knows that it has ended, although a full disk kept it from writing that down";
    // The snapshot above reported idle but left the entry in the state. Now it names the parent
    // process, which is alive and not this one, so the operation counts as running and blocks
    // others.
    state.change([](Json& changed) { changed["operation_actor_pid"] = ::getppid(); });
    const auto result = checkout.refresh_checkout_lock();
    EXPECT_EQ(result.summary.operation_state, OperationState::commit_in_progress);
    EXPECT_EQ(result.capabilities.capability_block_reason, "operation_in_progress:commit_in_progress");

    // Now the process named in the entry is dead, so nobody will ever finish the operation. The
    // snapshot clears it and says so once in the block reason.
    state.change([](Json& changed) { changed["operation_actor_pid"] = NO_PROCESS; });
    const auto repaired = checkout.get_runtime_snapshot({});
    EXPECT_EQ(repaired.summary.operation_state, OperationState::idle);
    EXPECT_EQ(repaired.capabilities.capability_block_reason, "stuck_operation_normalized");
    // Clearing the entry must not cost the waiting change: the checkout is dirty again, not clean.
    EXPECT_EQ(checkout.get_runtime_snapshot({}).summary.checkout_phase, CheckoutPhase::checkout_active_dirty);
}

}
