/*
 * Tests how a save passes through the coordinator: the write guard may refuse it, a team checkout
 * redirects it to a working copy, and the checkout journal then has to record the change. The
 * fixture holds two databases, the shared one bound in repositories_ and a working copy in
 * workspace_, so a test can check which of them received the document. Tests steer the outcome by
 * flipping flags on the guard and the fake journal between saves made with one coordinator.
 */
#include "repository_fixture.h"
#include "sales/store/save_coordinator.h"

namespace orvedo::sales {
namespace {

using testing::HasSubstr;
using testing::SizeIs;

struct Guard final : database::WriteGuard {
    bool ensure_shared_db_write_allowed(const std::string&) override { return allowed; }
    bool allowed = true;
};

struct FakeJournal final : CheckoutJournal {
    // An empty string means success here and in the two journal methods below; other text is the
    // error, which the coordinator passes on to the caller.
    std::string prepare() override { return ready ? "" : "checkout_id fehlt für Dirty Journal."; }
    std::string journal_entities(const std::vector<DirtyEntity>& more) override
    {
        // Returns before the insert, so a refused call leaves the recorded entities as they were.
        if (!writable)
            return "Journal voll";
        entities.insert(entities.end(), more.begin(), more.end());
        return {};
    }
    std::string journal_files(const std::vector<DirtyFileEntry>& more) override
    {
        if (!writable_files)
            return "Journal voll";
        files.insert(files.end(), more.begin(), more.end());
        return {};
    }
    // Ignores the source path and copies nothing. The relative path is built from the reference
    // and the name, so "RE-1" and "plan.pdf" give "RE-1/plan.pdf".
    StagedAttachment stage_attachment(
        const std::filesystem::path&, const std::string& invoice_ref, const std::string& file_name) override
    {
        return {"", invoice_ref + "/" + file_name, "abc", 3};
    }
    void mark_journal_inconsistency(const std::string& reason) override { inconsistency = reason; }

    bool ready = true;
    bool writable = true;
    bool writable_files = true;
    std::vector<DirtyEntity> entities;
    std::vector<DirtyFileEntry> files;
    std::string inconsistency;
};

class SaveCoordinatorTest : public RepositoryTest {
protected:
    SaveCoordinatorTest()
    {
        // The shared side gets a default repository without a journal; the working copy below gets
        // its own database file and the fake journal. Member initialisers run before this body, so
        // journal_ is already set.
        repositories_.rebind(nullptr, std::make_shared<SalesRepository>());
        SalesBinding working;
        working.db_path = data_.scratch() / "working.db";
        working.checkout_journal = journal_;
        working.auth = database::AuthContext{.user_id = "1", .role = "editor"};
        workspace_.active = true;
        workspace_.repository = std::make_shared<SalesRepository>(working);
    }

    database::Repositories repositories_;
    std::shared_ptr<FakeJournal> journal_ = std::make_shared<FakeJournal>();
    CheckoutWorkspace workspace_;
    Json document_ = invoice("RE-1");
    // Captures this and reads document_ when it is called, so a test can change the document after
    // the fixture is built and still use the same save.
    SaveCoordinator::Save save_
        = [this](SalesRepository& repository) { return repository.save_document_snapshot(document_); };
    Guard guard_;
};

TEST_F(SaveCoordinatorTest, SavesOnlyWhenTheGuardAllows)
{
    SaveCoordinator coordinator(repositories_, &guard_);
    guard_.allowed = false;
    EXPECT_THAT(coordinator.user_save(save_).error, HasSubstr("abgelehnt"));
    EXPECT_EQ(coordinator.last_error().code, "shared_db_write_denied");
    // A refusal has to come before the save runs, so nothing may be stored.
    EXPECT_FALSE(repositories_.sales_repo()->document_exists("INVOICE", "RE-1"));

    guard_.allowed = true;
    const auto result = coordinator.export_save(save_);
    EXPECT_TRUE(result.ok);
    EXPECT_EQ(result.doc_id, "RE-1");
    // The successful save clears the denial that the same coordinator reported before.
    EXPECT_EQ(coordinator.last_error().code, "");
}

TEST_F(SaveCoordinatorTest, ATeamCheckoutSavesIntoItsWorkingCopyAndNotesTheChange)
{
    test::write_text(data_.scratch() / "document_attachments/editor/1/plan.pdf", "%PDF");
    // Just the first attachment has a file on disk. The second one is left out of the journal
    // without failing the save, which is why one file entry is expected below.
    document_["attachments"]["items"] = {
        {{"rel_path", "editor/1/plan.pdf"}, {"filename", "plan.pdf"}}, {{"rel_path", "editor/2/gone.pdf"}}};
    // The lambda reads workspace_ at each call, so later changes to it reach the same coordinator.
    SaveCoordinator coordinator(repositories_, &guard_, [&] { return workspace_; });
    EXPECT_TRUE(coordinator.user_save(save_).ok);
    EXPECT_TRUE(workspace_.repository->load_document("INVOICE", "RE-1"));
    EXPECT_FALSE(repositories_.sales_repo()->load_document("INVOICE", "RE-1"));
    ASSERT_THAT(journal_->entities, SizeIs(2));
    EXPECT_EQ(journal_->entities[0].entity_id, "RE-1");
    EXPECT_EQ(journal_->entities[1].op, "insert");
    ASSERT_THAT(journal_->files, SizeIs(1));
    // The id joins the document type, the number and the staged path: "INVOICE", "RE-1" and
    // "RE-1/plan.pdf".
    EXPECT_EQ(journal_->files[0].logical_id, "INVOICE:RE-1:RE-1/plan.pdf");

    journal_->writable_files = false;
    EXPECT_TRUE(coordinator.user_save(save_).team_checkout_inconsistent);
    EXPECT_EQ(coordinator.last_error().code, "team_checkout_dirty_attachment_journal_write_failed");
}

TEST_F(SaveCoordinatorTest, ATeamCheckoutThatCannotKeepTheChangeSaysSo)
{
    SaveCoordinator coordinator(repositories_, &guard_, [&] { return workspace_; });
    // The journal is asked whether it is ready before the save, so this failure leaves the working
    // copy without the document.
    journal_->ready = false;
    EXPECT_EQ(coordinator.user_save(save_).error, "checkout_id fehlt für Dirty Journal.");
    EXPECT_FALSE(workspace_.repository->document_exists("INVOICE", "RE-1"));

    journal_->ready = true;
    // Here the journal fails after the document has been stored. The result is not ok although the
    // document can be loaded, and the journal is told the reason so that the mismatch is on
    // record.
    journal_->writable = false;
    const auto result = coordinator.user_save(save_);
    EXPECT_FALSE(result.ok);
    EXPECT_TRUE(result.team_checkout_inconsistent);
    EXPECT_THAT(journal_->inconsistency, HasSubstr("(documents:RE-1, snapshots:"));
    EXPECT_THAT(result.error, HasSubstr("Journal voll"));
    EXPECT_EQ(coordinator.last_error().code, "team_checkout_dirty_journal_write_failed");
    EXPECT_TRUE(workspace_.repository->load_document("INVOICE", "RE-1"));

    // The journal is still unwritable, yet the workspace's own error is reported, since it is
    // checked first.
    workspace_.error = "Der Lock gehört einem anderen.";
    EXPECT_EQ(coordinator.user_save(save_).error, workspace_.error);
    EXPECT_EQ(coordinator.last_error().code, "team_checkout_not_ready");
}

// The window saves in the repository that is bound, which may be that of a working copy.
TEST_F(SaveCoordinatorTest, NothingIsStoredThatTheJournalCannotTake)
{
    // No workspace callback is passed, so the coordinator has to find the journal through the
    // bound repository.
    repositories_.rebind(nullptr, workspace_.repository);
    SaveCoordinator coordinator(repositories_, &guard_);
    journal_->ready = false;
    EXPECT_FALSE(coordinator.user_save(save_).ok);
    EXPECT_EQ(coordinator.last_error().code, "team_checkout_dirty_journal_not_ready");
    EXPECT_FALSE(workspace_.repository->document_exists("INVOICE", "RE-1"));
}

TEST_F(SaveCoordinatorTest, AnErrorOfTheSaveIsReported)
{
    SaveCoordinator coordinator(repositories_);
    // An empty object has no document number, so the save itself fails and its message is passed
    // on under the general code "save_failed".
    document_ = Json::object();
    EXPECT_THAT(coordinator.user_save(save_).error, HasSubstr("ohne doc_id"));
    EXPECT_EQ(coordinator.last_error().code, "save_failed");
}

}
}
