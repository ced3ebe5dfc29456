/*
 * Puts RuntimeBackends into different modes, by change() and reconnect() or by load_mode(), and
 * checks what the repositories, the opened database and the text of a blocked start then do. The
 * modes cover a working copy with its journal, a share that does not answer, a damaged database
 * and a login whose role changes. Journal and active context are set through free functions and
 * outlive a test, so the fixture clears them.
 */
#include "ui/shell/runtime_backends.h"

#include "database/schema_gate.h"
#include "foundation/safe_path.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "team_checkout/state/checkout_state.h"
#include "team_checkout/state/dirty_journal.h"
#include "ui/shell/mode_control.h"
#include "ui/widgets/look/qt_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#ifndef _WIN32
#include <sys/stat.h>
#endif

using namespace orvedo;
using namespace orvedo::ui;
using testing::HasSubstr;
using testing::Not;

namespace {

// The status stands under both meta and doc, so both places agree on DRAFT or FINAL.
Json invoice(const char* status)
{
    return {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
        {"doc", {{"document_number", "RE-1"}, {"status", status}}}};
}

}

class RuntimeBackendsTest : public testing::Test {
protected:
    // The body of a destructor runs before the members go, so journal and context are cleared
    // while backends_ still exists.
    ~RuntimeBackendsTest() override
    {
        sales::set_artifact_journal(nullptr);
        publish_active_context({});
    }

    test::TemporaryAppData data_;
    // Declared after data_ and so destroyed before it: the backends are gone before their
    // application-data folder is.
    RuntimeBackends backends_;
};

// A commit of the checkout carries over what the journal names, and nothing else.
TEST_F(RuntimeBackendsTest, EnterTheDocumentsAndFilesOfAWorkingCopyInItsJournal)
{
    const auto folder = data_.scratch();
    const team_checkout::TeamCheckoutStateService state(folder / "checkout_state.json");
    const team_checkout::TeamCheckoutDirtyJournalService journal(folder / "journal.db");
    // The state file links checkout c1 to the journal's path. The same id is asked for at the end,
    // so it has to match.
    ASSERT_TRUE(state.write_checkout_state(
        {{"checkout_id", "c1"}, {"dirty_journal_path", from_path(journal.path())}}));
    backends_.change([&](RuntimeMode& mode) {
        mode.operating_mode = TEAM_CHECKOUT_MODE;
        mode.auth.role = "editor";
        auto& summary = mode.team_checkout_summary;
        // Together these values describe a checkout that is owned, ready and open for writing.
        summary.checkout_phase = CheckoutPhase::checkout_active_dirty;
        summary.is_known = summary.lock_owned = summary.workspace_ready = summary.working_db_exists = true;
        summary.write_blocked = false;
        summary.working_db_path = folder / "working.db";
        summary.state_path = state.path();
    });
    backends_.reconnect();

    auto snapshot = invoice("DRAFT");
    const auto receipt = backends_.repositories().sales_repo()->save_document_snapshot(snapshot);
    const auto pdf = folder / "RE-1.pdf";
    test::write_text(pdf, "%PDF");
    // The receipt's snapshot id ties the PDF to the document that was just saved. One save and one
    // registered file then give a count of 1 under documents and 1 under artifact.
    EXPECT_TRUE(sales::register_artifact(receipt.snapshot_id, sales::KIND_PDF, "INVOICE", pdf).ok);
    const auto open = journal.get_open_status("c1");
    ASSERT_TRUE(open);
    EXPECT_EQ(open->by_domain.at("documents"), 1);
    EXPECT_EQ(open->files_by_kind.at("artifact"), 1);
}

// Opening a pipe that nobody writes to waits for ever, as a dead share does.
TEST_F(RuntimeBackendsTest, AShareThatHangsDoesNotHoldUpTheStart)
{
#ifdef _WIN32
    GTEST_SKIP();
#else
    const auto path = data_.scratch() / "team.db";
    // The owner may read and write the pipe, so opening it is not refused at once but has to wait.
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    const auto start = std::chrono::steady_clock::now();
    backends_.load_mode({.enabled = true, .db_path = from_path(path), .mode = SHARED_SINGLE_WRITER});
    backends_.reconnect();
    // The time covers load_mode() and reconnect() together, so waits in both add up against the
    // nine seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
    EXPECT_TRUE(is_startup_blocked(*backends_.mode()));
    EXPECT_TRUE(backends_.database().read_only);
    // The start goes on without the share: blocked, read-only and with a database at another path.
    EXPECT_NE(backends_.database().db_path, path);
#endif
}

TEST_F(RuntimeBackendsTest, ADamagedTeamDatabaseIsNotSaidToBeOutOfReach)
{
    const auto path = data_.scratch() / "team.db";
    // The file can be reached and read, but 5000 times x is no SQLite header. The text must
    // therefore speak of damage and a backup, not of the connection.
    test::write_text(path, std::string(5000, 'x'));
    backends_.load_mode({.enabled = true, .db_path = from_path(path), .mode = SHARED_TEAM});
    const auto text = from_qt(startup_block_text(*backends_.mode()));
    EXPECT_THAT(
        text, AllOf(HasSubstr("beschädigt"), HasSubstr("Datensicherung"), Not(HasSubstr("Verbindung"))));
}

TEST_F(RuntimeBackendsTest, RightsFollowTheLogin)
{
    database::create_shared_database(data_.scratch() / "team.db");
    backends_.change([&](RuntimeMode& mode) {
        mode.operating_mode = SHARED_SINGLE_WRITER;
        mode.shared_db_enabled = true;
        mode.shared_db_path = from_path(data_.scratch() / "team.db");
    });
    backends_.reconnect();
    const auto repository = backends_.repositories().sales_repo();
    auto final = invoice("FINAL");
    EXPECT_THROW(repository->save_document_snapshot(final), sales::PermissionError);
    // There is no reconnect() after this, so the repository fetched earlier has to see the new
    // role by itself: the same save that threw before now goes through.
    backends_.change([](RuntimeMode& mode) { mode.auth.role = "approver"; });
    EXPECT_EQ(repository->save_document_snapshot(final).status, "FINAL");
}
