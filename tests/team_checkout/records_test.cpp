/*
 * Exercises what a checkout keeps on disk: an SQLite journal of changed records and files, a lock
 * file for the team database, and a state file in JSON. The tests work in temporary folders and
 * mostly write through a service, then read back what it stored. Several plant foreign input
 * first, such as an older table layout, a cut-off file or odd field values, to pin down how it is
 * normalised. Within a test the steps build on each other, so their order matters.
 */
#include "team.h"

#include "foundation/hash.h"
#include "foundation/json_file.h"
#include "foundation/time.h"
#include "platform/identity.h"

// Journal, lock and state, each by itself.
namespace orvedo::team_checkout {

using testing::HasSubstr;

TEST(DirtyJournal, KeepsOneOpenEntryPerRecord)
{
    const test::TemporaryAppData data;
    const TeamCheckoutDirtyJournalService journal(data.scratch() / "new" / "journal.db");
    // Asking for the status of a journal that does not exist yet counts zero and must not create
    // the file.
    EXPECT_EQ(journal.get_open_status("c1")->dirty_count(), 0);
    EXPECT_FALSE(std::filesystem::exists(journal.path()));

    // Blanks and mixed case are deliberate: the domain is stored trimmed in lower case, the type
    // in upper case. Both writes below therefore meet the same record, and the later delete
    // replaces the insert instead of adding a second entry.
    const DirtyEntity invoice{" Documents ", "invoice", "RE-1", "insert"};
    for (const char* op : {"insert", "DELETE"}) {
        auto entity = invoice;
        entity.op = op;
        EXPECT_TRUE(journal.write_change_set("c1", {entity}).ok());
    }
    const auto open = journal.list_open_dirty_entities("c1");
    ASSERT_EQ(open.size(), 1u);
    EXPECT_EQ(open[0].domain + open[0].entity_type + open[0].op, "documentsINVOICEdelete");
    // Committed again and again within a checkout
    EXPECT_TRUE(journal.mark_entities_committed("c1", {invoice}));
    // The record is opened again under the same checkout id, so its earlier committed entry must
    // not get in the way of the second commit.
    EXPECT_TRUE(journal.write_change_set("c1", {invoice}).ok());
    EXPECT_TRUE(journal.mark_entities_committed("c1", {invoice}));
    EXPECT_EQ(journal.get_open_status("c1")->dirty_count(), 0);

    // The blank id makes the second entity incomplete, and the valid invoice before it must not be
    // stored either.
    const auto refused = journal.write_change_set("c1", {invoice, {"documents", "INVOICE", " "}});
    EXPECT_EQ(refused.error, "dirty entity unvollständig");
    EXPECT_EQ(journal.get_open_status()->dirty_count(), 0) << "all or nothing";
}

TEST(DirtyJournal, NormalisesFilesAndReadsOlderJournals)
{
    const test::TemporaryAppData data;
    const auto path = data.scratch() / "journal.db";
    {
        // This table has no columns for domain, target path or size, so the service has to cope
        // with their absence. The inner block closes the connection before the service opens the
        // file.
        SQLite::Database old(path.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        old.exec("CREATE TABLE dirty_files (id INTEGER PRIMARY KEY, checkout_id TEXT, file_kind TEXT, "
                 "relpath TEXT,"
                 " changed_at_utc TEXT, changed_by TEXT, committed INTEGER NOT NULL DEFAULT 0);"
                 "INSERT INTO dirty_files (checkout_id, file_kind, relpath, changed_at_utc)"
                 " VALUES ('c1', 'Attachment', '\\INVOICE\\A-1\\old.pdf', '2020')");
    }
    const TeamCheckoutDirtyJournalService journal(path);
    const auto written = journal.journal_files("c1",
        {{.kind = "Attachment",
            .logical_id = "x",
            .local_rel_path = "\\INVOICE\\A-1\\scan.pdf",
            .size_bytes = -5}});
    ASSERT_TRUE(written.ok()) << written.error;
    const auto files = journal.list_open_dirty_files("c1");
    ASSERT_EQ(files.size(), 2u);
    // No target path was stored or passed, so it is derived from the local one: the leading
    // separator goes and backslashes turn into slashes, which makes \INVOICE\A-1\old.pdf into
    // INVOICE/A-1/old.pdf.
    EXPECT_EQ(files[0].target_rel_path, "INVOICE/A-1/old.pdf");
    EXPECT_EQ(files[1].domain + files[1].target_rel_path, "attachmentINVOICE/A-1/scan.pdf");
    EXPECT_EQ(files[1].size_bytes, 0);
    EXPECT_EQ(written.open.files_by_kind.at("attachment"), 2);
    // Just the new file is committed; the old one stays open until the reset clears it.
    EXPECT_TRUE(journal.mark_files_committed("c1", {files[1]}));
    EXPECT_TRUE(journal.reset_uncommitted("c1"));
    EXPECT_EQ(journal.get_open_status()->dirty_count(), 0);
}

TEST(CheckoutLock, BelongsToTheProcess)
{
    const test::TemporaryAppData data;
    test::write_text(data.scratch() / "team.db", "");
    const TeamCheckoutLockManager lock(data.scratch() / "team.db");
    EXPECT_TRUE(lock.acquire().acquired);
    // A second manager in the same process gets the lock too, since ownership hangs on the process
    // and not on the object.
    EXPECT_TRUE(TeamCheckoutLockManager(data.scratch() / "team.db").acquire().acquired);

    const auto self = shared_db::LockActor::self();
    const auto hour_ago = to_utc_iso(std::chrono::system_clock::now() - std::chrono::minutes(61));
    std::filesystem::last_write_time(
        lock.lock_path(), std::filesystem::file_time_type::clock::now() - std::chrono::minutes(61));
    // On the own host a missing process is enough, however fresh the heartbeat. For another host
    // the pid says nothing, so 99'999'999 with a fresh heartbeat is not stale, while a heartbeat
    // of 61 minutes is. The lock file itself was set back by 61 minutes as well, which a fresh
    // heartbeat outweighs.
    const struct {
        std::string host;
        int pid;
        std::string heartbeat;
        std::string stale_reason;
    } cases[] = {{self.host, 99'999'999, utc_now_iso(), "process_missing"},
        {self.host, 99'999'999, hour_ago, "process_missing"}, {self.host, 1, utc_now_iso(), ""},
        {"buero-2", 99'999'999, utc_now_iso(), ""}, {"buero-2", 1, hour_ago, "heartbeat_expired"}};
    for (const auto& [host, pid, heartbeat, reason] : cases) {
        const Json info{{"actor", {{"os_user", self.os_user}, {"host", host}, {"pid", pid}}},
            {"last_heartbeat", heartbeat}};
        const auto diagnostics = lock.get_lock_diagnostics(info);
        EXPECT_EQ(text_at(diagnostics, "stale_reason"), reason) << host << pid;
        // User and, in some rows, host are the own ones, but a different pid already makes it
        // someone else's lock.
        EXPECT_FALSE(flag_at(diagnostics, "owned_by_self"));
        EXPECT_EQ(flag_at(diagnostics, "stale"), !reason.empty());
    }
    EXPECT_TRUE(lock.refresh());
    EXPECT_TRUE(lock.release());
    EXPECT_TRUE(lock.release()) << "none is as good as released";
}

TEST(CheckoutState, ReadsWhatOthersWrote)
{
    const auto read
        = [](const Json& stored) { return TeamCheckoutStateService::normalize_checkout_state(stored); };
    EXPECT_EQ(text_at(read({}), "workspace_base_fingerprint"), "");
    // The fingerprint hashes five parts joined by bars; with just db_id known, the other four are
    // empty, hence a||||. With nothing known it stays empty instead of hashing bare bars.
    EXPECT_EQ(read({{"db_id", "a"}})["workspace_base_fingerprint"], sha256_hex("a||||"));
    // Unknown status words give way to the timestamps, and takeover_at outranks checkout_active.
    // Numbers may arrive as text, with 0 for unreadable or negative ones, and a size of
    // 5'000'000'000 must survive although it exceeds 32 bits.
    const struct {
        Json stored;
        const char* field;
        Json value;
    } cases[] = {
        {{{"checkout_status", " ACTIVE "}}, "checkout_status", "active"},
        {{{"checkout_status", "paused"}, {"aborted_at", "2026"}}, "checkout_status", "aborted"},
        {{{"takeover_at", "2026"}, {"checkout_active", true}}, "checkout_status", "taken_over"},
        {{{"pid", "abc"}}, "pid", 0},
        {{{"pid", "12"}}, "pid", 12},
        {{{"resume_count", -4}}, "resume_count", 0},
        {{{"checkout_active", "no"}}, "checkout_active", true},
        {{{"workspace_base_db_size", 5'000'000'000}}, "workspace_base_db_size", 5'000'000'000},
        {{{"operation_state", "idle"}}, "operation_state", "idle"},
    };
    for (const auto& [stored, field, value] : cases)
        EXPECT_EQ(read(stored)[field], value) << stored;
}

TEST(CheckoutState, KeepsADamagedFileAside)
{
    const test::TemporaryAppData data;
    const TeamCheckoutStateService state(data.scratch() / "state.json");
    EXPECT_TRUE(state.read_checkout_state().empty());
    test::write_text(state.path(), "{\"checkout_id\"");
    // A cut-off file blocks writing, unlike a missing one, which reads as empty. Saving a new
    // state afterwards must not lift the need for recovery.
    EXPECT_TRUE(TeamCheckoutStateService::is_write_blocked(state.read_runtime_state()));
    EXPECT_TRUE(state.mark_lock_released());
    EXPECT_TRUE(flag_at(state.read_runtime_state(), "recovery_required"));
    int kept = 0;
    for (const auto& entry : std::filesystem::directory_iterator(data.scratch()))
        kept += entry.path().string().find(".damaged-") != std::string::npos;
    // The reads and the write together leave one copy aside, not one per access.
    EXPECT_EQ(kept, 1);
}

TEST(CheckoutState, CommitResultsDecideAboutRecovery)
{
    const test::TemporaryAppData data;
    const TeamCheckoutStateService state(data.scratch() / "state.json");
    // The steps share one state, so order counts: success with a file still open keeps the
    // recovery and the code of the failed commit before it, and success with both counts at 0
    // clears them.
    const struct {
        Json result;
        bool recovery;
        const char* code;
    } steps[] = {
        {{{"success", false}, {"status", "commit_failed"}, {"data_dirty_count", 2}}, true, "commit_failed"},
        {{{"success", true}, {"status", "success"}, {"dirty_files_count", 1}}, true, "commit_failed"},
        {{{"success", true}, {"status", "success"}, {"data_dirty_count", 0}, {"dirty_files_count", 0}}, false,
            ""},
    };
    for (const auto& [result, recovery, code] : steps) {
        ASSERT_TRUE(state.mark_commit_result(result));
        EXPECT_EQ(flag_at(state.read_runtime_state(), "recovery_required"), recovery) << result;
        EXPECT_EQ(text_at(state.read_runtime_state(), "recovery_code"), code) << result;
    }
    ASSERT_TRUE(state.mark_journal_inconsistency("Platte voll"));
    EXPECT_TRUE(TeamCheckoutStateService::is_write_blocked(state.read_runtime_state()));
    // An empty reason is replaced by a default text, and the abort lifts the block that the
    // journal inconsistency had set.
    ASSERT_TRUE(state.mark_abort("", "anna"));
    EXPECT_EQ(text_at(state.read_runtime_state(), "aborted_reason"), "Abort requested");
    EXPECT_FALSE(TeamCheckoutStateService::is_write_blocked(state.read_runtime_state()));
}

}
