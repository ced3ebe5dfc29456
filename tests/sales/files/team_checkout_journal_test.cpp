/*
 * Checks that saving through a repository bound to a team checkout enters the document and its
 * attachments in the journal. The state file leads to the journal, the binding carries the link to
 * it, and the result of a save tells in journal_error whether the entry failed. Files outside the
 * attachment folder must not be entered.
 */
#include "sales/files/team_checkout_journal.h"
#include "sales/store/repository_fixture.h"

namespace orvedo::sales {

TEST_F(RepositoryTest, EntersSavesInTheJournalOfATeamCheckout)
{
    const team_checkout::TeamCheckoutStateService state(data_.scratch() / "checkout_state.json");
    const team_checkout::TeamCheckoutDirtyJournalService journal(data_.scratch() / "journal.db");
    // The binding gets the state's path alone, so the state must name the journal before the first
    // save.
    ASSERT_TRUE(
        state.write_checkout_state({{"checkout_id", "c1"}, {"dirty_journal_path", journal.path().string()}}));

    SalesBinding binding;
    binding.db_path = data_.scratch() / "working.db";
    binding.checkout_journal = std::make_shared<TeamCheckoutJournal>(state.path());
    binding.auth = database::AuthContext{.user_id = "1", .role = "editor"};
    SalesRepository repository(binding);
    auto snapshot = invoice("RE-1");
    const auto file = data_.scratch() / "document_attachments" / "editor" / "scan.pdf";
    snapshot["attachments"]["items"] = {{{"filename", "scan.pdf"}, {"rel_path", "editor/scan.pdf"}}};
    // The same document and path are saved twice with new content, which leaves one open document
    // but two files.
    for (const char* content : {"eins", "zwei"}) {
        test::write_text(file, content);
        ASSERT_EQ(repository.save_document_snapshot(snapshot).journal_error, "");
    }
    const auto open = journal.get_open_status("c1");
    EXPECT_EQ(open->by_domain.at("documents"), 1);
    EXPECT_EQ(open->files_by_kind.at("attachment"), 2) << "both versions of the scan";
    EXPECT_EQ(state.read_runtime_state()["dirty_count"], open->dirty_count());

    // A document made from a colleague's may name any file of this PC.
    snapshot = invoice("RE-2");
    test::write_text(data_.scratch() / "private.pdf", "geheim");
    // An absolute path, a step out of the folder and a file link are tried in turn. The count
    // stays at 2, and the save reports no journal error.
    snapshot["attachments"]["items"] = {{{"rel_path", (data_.scratch() / "private.pdf").string()}},
        {{"rel_path", "../private.pdf"}}, {{"uri", "file://" + (data_.scratch() / "private.pdf").string()}}};
    ASSERT_EQ(repository.save_document_snapshot(snapshot).journal_error, "");
    EXPECT_EQ(journal.get_open_status("c1")->files_by_kind.at("attachment"), 2) << "it stays here";
}

}
