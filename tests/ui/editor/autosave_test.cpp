/*
 * Plays a program that ended without saving and the start that follows, with the autosave file as
 * the only link between the two. A test leaves a file behind, opens or drops documents in the
 * editor and then calls on_started, whose question is answered by accept_messages or by a timer.
 * The checks look at both the form and the file, since a restored document is still unsaved and
 * its file may go only later.
 */
#include "answers.h"

#include "foundation/paths.h"
#include "ui/editor/autosave.h"
#include "ui/editor/document_editor.h"
#include "ui/shell/main_window.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/window_test.h"

#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using testing::HasSubstr;

namespace {

class AutosaveTest : public ui::test::WindowTest {
protected:
    AutosaveTest()
        : window_({{"Dokumenteditor",
            [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}),
          editor_(*window_.neighbour<DocumentEditor>())
    {
    }

    // As a program that was killed leaves it.
    void leave_behind(const std::string& stored_version)
    {
        {
            // Can be used once in a test: the copy is made without leave to overwrite, and so a
            // second one would throw.
            editor_.new_document("INVOICE");
            editor_.document().change_form([&](sales::EditorForm& form) {
                form.doc_number = "RE-7";
                form.buyer_ref = "KD-17";
                form.last_saved_snapshot_id = stored_version;
            });
            Autosave autosave(editor_.document());
            autosave.write();
            // Taken while the autosave still lives, as its end removes the file. Copying it back
            // below would fail if the file were still there.
            std::filesystem::copy_file(file(), copy());
        }
        std::filesystem::copy_file(copy(), file());
        // Empties the editor, so that what a test finds after the start comes from the file and
        // not from this form.
        editor_.new_document("INVOICE");
    }
    void work_in_team(bool in_team)
    {
        SettingsStore(get_config_path()).set_shared_db_settings(in_team, "//nas/team.db", 30, SHARED_TEAM);
    }
    std::string start()
    {
        return ui::test::accept_messages([this] { editor_.on_started(); });
    }
    std::filesystem::path file() const { return get_config_dir() / "xrechnung_autosave.json"; }
    std::filesystem::path copy() const { return data_.scratch() / "copy.json"; }

    App window_;
    DocumentEditor& editor_;
};

}

TEST_F(AutosaveTest, TheNextStartOffersWhatWasNotSaved)
{
    leave_behind("");
    const auto said = ui::test::accept_messages([this] { editor_.on_started(); });
    EXPECT_THAT(said, HasSubstr("Eine automatisch gespeicherte Rechnung wurde gefunden."));
    EXPECT_EQ(editor_.document().form().doc_number, "RE-7");
    EXPECT_EQ(editor_.document().form().buyer_ref, "KD-17");
    EXPECT_TRUE(editor_.document().has_unsaved_changes());
    EXPECT_TRUE(exists(file())) << "it is still not saved";

    // The restored document has been given up, so its file is of no more use. It goes a little
    // later, hence the wait.
    editor_.new_document("INVOICE");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !exists(file()); }));
}

TEST_F(AutosaveTest, AChangedDocumentKeepsItsStoredVersion)
{
    leave_behind("version-1");
    ui::test::accept_messages([this] { editor_.on_started(); });
    // Keeping the id ties the restored form to the version it was changed from; it still counts as
    // unsaved.
    EXPECT_EQ(editor_.document().form().last_saved_snapshot_id, "version-1");
    EXPECT_TRUE(editor_.document().has_unsaved_changes());
}

TEST_F(AutosaveTest, LaterKeepsTheOldOne)
{
    leave_behind("");
    // Has to be queued first, since on_started waits for the answer.
    QTimer::singleShot(
        0, [] { ui::test::child<QPushButton>(*QApplication::activeModalWidget(), "message_cancel")->click(); });
    editor_.on_started();
    editor_.document().change_form([](sales::EditorForm& form) { form.doc_number = "RE-8"; });
    Autosave autosave(editor_.document());
    // The old file was put off, not given up. Writing passes over it in silence, while
    // leave_behind throws, as then the newer text would be lost without a word.
    autosave.write();
    EXPECT_THROW(autosave.leave_behind(), std::runtime_error);
    EXPECT_THAT(orvedo::test::read_text(file()), HasSubstr("RE-7"));
}

TEST_F(AutosaveTest, WhatWasTypedForATeamWaitsForItsDatabase)
{
    // Leaves the document by leave_behind, whose file outlasts the autosave object, and then
    // empties the editor.
    const auto leave = [this](const char* number) {
        editor_.new_document("INVOICE");
        editor_.document().change_form([&](sales::EditorForm& form) { form.doc_number = number; });
        Autosave(editor_.document()).leave_behind();
        editor_.new_document("INVOICE");
    };
    work_in_team(true);
    leave("RE-7");
    // The share is away, and he has just chosen the local mode.
    window_.mode_control().backends().change(
        [](RuntimeMode& mode) { mode.shared_db_startup_blocked = true; });
    work_in_team(false);
    // No message at all: what was typed for the team is not offered in local mode, where it would
    // end up in the wrong database.
    EXPECT_EQ(start(), "");
    leave("RE-8");
    // RE-8 has not replaced RE-7: each mode finds its own document, in whatever order they are
    // asked for.
    for (const bool in_team : {true, false}) {
        work_in_team(in_team);
        EXPECT_THAT(start(), HasSubstr("gefunden"));
        EXPECT_EQ(editor_.document().form().doc_number, in_team ? "RE-7" : "RE-8");
        // Closes the document, so that the next round starts without one.
        editor_.drop_document();
    }
}

TEST_F(AutosaveTest, KeepsWhatWasTypedWhileTheDatabaseIsGone)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) { form.doc_number = "RE-17"; });
    std::filesystem::rename(get_db_path(), data_.scratch() / "elsewhere.db");
    // Makes sure that the usual way of building the document does need the database; otherwise the
    // test would prove nothing.
    ASSERT_FALSE(editor_.document().build_document().ok());
    {
        Autosave autosave(editor_.document());
        autosave.leave_behind();
    }
    // Read after the autosave object is gone, because its file has to last until the next start.
    EXPECT_THAT(orvedo::test::read_text(file()), HasSubstr("RE-17"));
}

TEST_F(AutosaveTest, WhatCannotBeReadIsKeptAside)
{
    // Breaks off in the middle of the JSON, as a write that was cut short would. The start has to
    // report it, clear the way for new files and open no document.
    orvedo::test::write_text(file(), "{\"doc\": ");
    const auto said = ui::test::accept_messages([this] { editor_.on_started(); });
    EXPECT_THAT(said, HasSubstr("Auto-Save konnte nicht geladen werden"));
    EXPECT_FALSE(exists(file()));
    EXPECT_FALSE(editor_.document().has_active_document());
}
