/*
 * Takes a checkout of a shared team database through acquire, commit and release, working on real
 * files in a temporary folder. Each test logs a user in through the team session and then drives
 * the checkout session. Both sessions are built on the same backends, so a checkout action decides
 * where the next save goes and whether it is allowed. Invoices saved during a checkout stay out of
 * the shared file until a commit. Several tests move, replace or edit files on disk to play a
 * missing share, a restored backup or a takeover by a colleague.
 */
#include "ui/multiuser/checkout_session.h"

#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "sales/store/document_copies.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::ui {

class CheckoutSessionTest : public testing::Test {
protected:
    CheckoutSessionTest() : team_(backends_), checkout_(backends_)
    {
        // The database and its accounts must exist before the backends are pointed at the path and
        // the team session opens it.
        database::create_shared_database(db_path_);
        shared_db::UserService users(db_path_);
        users.create_first_admin("petra", "Petra", "geheim-genug");
        users.create_user("lena", "Lena", "viewer", "geheim-genug");
        backends_.load_mode({.enabled = true, .db_path = from_path(db_path_), .mode = TEAM_CHECKOUT_MODE});
        backends_.reconnect();
        team_.open();
    }
    ~CheckoutSessionTest() override { publish_active_context({}); }

    void log_in(const char* user)
    {
        // A failed assertion leaves only this helper: the refresh is skipped, but the calling test
        // carries on.
        ASSERT_TRUE(team_.log_in(user, "geheim-genug").ok);
        checkout_.refresh();
    }
    void save(const std::string& number, const char* status = "DRAFT")
    {
        Json invoice = {
            {"meta", {{"doc_type", "INVOICE"}, {"status", status}}}, {"doc", {{"document_number", number}}}};
        backends_.repositories().sales_repo()->save_document_snapshot(invoice);
    }
    // Reads the shared file through a read-only repository of its own, bypassing the backends,
    // which may be working on a copy during a checkout.
    bool team_has(const std::string& number) const
    {
        sales::SalesBinding binding;
        binding.db_path = db_path_;
        binding.read_only = true;
        return sales::SalesRepository(binding).load_document("INVOICE", number).has_value();
    }

    // The order of these members matters: the path is derived from the temporary folder, and both
    // sessions are constructed from the backends. They are destroyed in reverse, so the folder
    // goes last.
    test::TemporaryAppData data_;
    const std::filesystem::path db_path_ = data_.scratch() / "share" / "team.db";
    RuntimeBackends backends_;
    TeamSession team_;
    CheckoutSession checkout_;
};

TEST_F(CheckoutSessionTest, BringsChangesHome)
{
    log_in("petra");
    EXPECT_THROW(save("RE-1"), sales::PermissionError);
    const auto taken = checkout_.run(CheckoutAction::acquire);
    ASSERT_TRUE(taken.ok) << taken.message;
    save("RE-1");
    EXPECT_FALSE(team_has("RE-1"));
    EXPECT_NE(checkout_.look(), CheckoutSession::Look::same);
    // A release is refused while there are uncommitted changes, so the commit has to come first.
    EXPECT_FALSE(checkout_.run(CheckoutAction::release).ok) << "changes are open";

    const auto committed = checkout_.run(CheckoutAction::commit);
    EXPECT_TRUE(committed.ok) << committed.message;
    EXPECT_TRUE(team_has("RE-1"));
    const auto released = checkout_.run(CheckoutAction::release);
    EXPECT_TRUE(released.ok) << released.message;
    EXPECT_THROW(save("RE-2"), sales::PermissionError);
    EXPECT_EQ(backends_.database().db_path, db_path_) << "colleagues' new documents must appear";
}

TEST_F(CheckoutSessionTest, MissesItsInvoicesWhenTheTeamsFolderIsPutBack)
{
    log_in("petra");
    const auto lost = [&] {
        std::vector<std::string> numbers;
        for (const auto& copy : sales::find_lost_invoices(*backends_.repositories().sales_repo()))
            numbers.push_back(text_at(copy, "doc_id"));
        return numbers;
    };
    sales::accept_team_database(*backends_.repositories().sales_repo()); // the login
    // The backup is taken before RE-1 and RE-2 are committed, so putting it back later removes
    // exactly these two from the team's file.
    const auto backup = data_.scratch() / "backup.db";
    std::filesystem::copy_file(db_path_, backup);
    for (const auto* number : {"RE-1", "RE-2"}) {
        ASSERT_TRUE(checkout_.run(CheckoutAction::acquire).ok);
        save(number, "FINAL");
        ASSERT_TRUE(checkout_.run(CheckoutAction::commit).ok);
        ASSERT_TRUE(checkout_.run(CheckoutAction::release).ok);
    }
    ASSERT_TRUE(checkout_.run(CheckoutAction::acquire).ok);
    save("RE-3", "FINAL");
    // Ends the checkout without a commit. The empty list that follows shows that neither an
    // abandoned invoice nor one present in the shared file counts as lost.
    checkout_.run(CheckoutAction::abort);
    EXPECT_EQ(lost(), std::vector<std::string>());
    std::filesystem::copy_file(backup, db_path_, std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(lost(), (std::vector<std::string>{"RE-1", "RE-2"})) << "RE-3 never was the team's";
}

TEST_F(CheckoutSessionTest, GoesOnWithoutTheShare)
{
    log_in("petra");
    ASSERT_TRUE(checkout_.run(CheckoutAction::acquire).ok);
    save("RE-1");
    const auto share = db_path_.parent_path();
    const auto unplugged = data_.scratch() / "unplugged";
    // Renaming the whole folder takes away the database together with the lock file that lies
    // beside it.
    std::filesystem::rename(share, unplugged);

    checkout_.look();
    save("RE-2");
    // The commit fails without the share but must not end the checkout: RE-3 is still accepted,
    // and one later commit delivers all three invoices.
    EXPECT_FALSE(checkout_.run(CheckoutAction::commit).ok);
    save("RE-3");
    EXPECT_TRUE(backends_.repositories().sales_repo()->load_document("INVOICE", "RE-1"));

    // A folder may have appeared under the old name in the meantime, and renaming onto a directory
    // that is not empty would fail. If there is none, this does nothing.
    std::filesystem::remove_all(share);
    std::filesystem::rename(unplugged, share);
    checkout_.look();
    const auto committed = checkout_.run(CheckoutAction::commit);
    EXPECT_TRUE(committed.ok) << committed.message;
    EXPECT_TRUE(team_has("RE-1") && team_has("RE-2") && team_has("RE-3"));
}

// Else every list stays empty until the next start.
TEST_F(CheckoutSessionTest, ShowsTheTeamsDocumentsAgainWhenTheShareIsBack)
{
    log_in("petra");
    const auto unplugged = data_.scratch() / "unplugged.db";
    std::filesystem::rename(db_path_, unplugged);
    EXPECT_FALSE(checkout_.run(CheckoutAction::acquire).ok);
    // While the file is away there is nothing to return to, so the call below yields false. It
    // yields true after both sessions have looked again with the file back in place.
    team_.look();
    EXPECT_FALSE(team_.leave_stand_in());

    std::filesystem::rename(unplugged, db_path_);
    team_.look();
    checkout_.look();
    EXPECT_TRUE(team_.leave_stand_in());
    EXPECT_EQ(backends_.database().db_path, db_path_);
    EXPECT_FALSE(team_.leave_stand_in()) << "once";
}

// The laptop is switched on at the customer's.
TEST_F(CheckoutSessionTest, OpensItsCheckoutAfterAStartWithoutTheShare)
{
    log_in("petra");
    ASSERT_TRUE(checkout_.run(CheckoutAction::acquire).ok);
    save("RE-1");
    std::filesystem::rename(db_path_.parent_path(), data_.scratch() / "unplugged");

    // A second set of backends and sessions plays a new start of the program: it shares no objects
    // with the fixture's, so the open checkout has to be found without the share.
    RuntimeBackends backends;
    TeamSession team(backends);
    CheckoutSession checkout(backends);
    backends.load_mode({.enabled = true, .db_path = from_path(db_path_), .mode = TEAM_CHECKOUT_MODE});
    backends.reconnect();
    EXPECT_ANY_THROW(team.open());
    const auto open = checkout.find_open_checkout();
    ASSERT_TRUE(open);
    // Login now works against the accounts database named by the open checkout, and a wrong
    // password is still refused. Only after the login does the checkout continue.
    team.open_offline(open->accounts_db);
    EXPECT_FALSE(team.log_in("petra", "falsch").ok);
    ASSERT_TRUE(team.log_in("petra", "geheim-genug").ok);
    checkout.continue_offline();
    EXPECT_EQ(team.check_in(), shared_db::SessionState::valid);
    const auto repository = backends.repositories().sales_repo();
    EXPECT_TRUE(repository->load_document("INVOICE", "RE-1"));
    // The fixture's save() would write through the first backends, so the invoice is built here
    // for the new ones.
    Json invoice = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-2"}}}};
    EXPECT_EQ(repository->save_document_snapshot(invoice).doc_id, "RE-2");
}

TEST_F(CheckoutSessionTest, StopsWritingWhenAnotherHasTakenOver)
{
    log_in("petra");
    ASSERT_TRUE(checkout_.run(CheckoutAction::acquire).ok);
    save("RE-1");
    const auto lock_path = to_path(db_path_.string() + ".checkout_lock");
    auto lock = read_json_file(lock_path).value;
    // Only the holder in the lock file is replaced, as if somebody on another machine had taken
    // the checkout over.
    lock["actor"] = {{"os_user", "jonas"}, {"host", "buero-2"}, {"pid", 1}};
    write_json_file(lock_path, lock);

    // The first look notices the new holder and withdraws the right to write, while reading still
    // works. The second look finds nothing further to change.
    EXPECT_EQ(checkout_.look(), CheckoutSession::Look::rebound);
    EXPECT_THROW(save("RE-2"), sales::PermissionError);
    EXPECT_TRUE(backends_.repositories().sales_repo()->load_document("INVOICE", "RE-1")) << "still his work";
    EXPECT_EQ(checkout_.look(), CheckoutSession::Look::same);
}

TEST_F(CheckoutSessionTest, SaysOnceHowOldACopyIs)
{
    log_in("petra");
    EXPECT_THAT(checkout_.run(CheckoutAction::acquire).notes, testing::IsEmpty());
    save("RE-1");
    const auto path = backends_.mode()->team_checkout_summary.state_path;
    auto state = read_json_file(path).value;
    // Backdates the last sync in the state file, which the note then shows as a German date:
    // 2026-02-26 becomes 26.02.2026. The matcher wants exactly one note and leaves the rest of its
    // text open.
    state["workspace_last_sync_at"] = "2026-02-26T09:15:00Z";
    write_json_file(path, state);
    EXPECT_THAT(checkout_.run(CheckoutAction::resume).notes,
        testing::ElementsAre(testing::StartsWith("Ihre Arbeitskopie ist vom 26.02.2026.")));
    EXPECT_THAT(checkout_.run(CheckoutAction::resume).notes, testing::IsEmpty());
}

TEST_F(CheckoutSessionTest, AViewerTakesNothing)
{
    log_in("lena");
    EXPECT_FALSE(checkout_.run(CheckoutAction::acquire).ok);
    // Giving a reason does not help either: the role decides before a takeover can succeed.
    EXPECT_FALSE(checkout_.run(CheckoutAction::force_takeover, "Weil ich es möchte").ok);
}

}
