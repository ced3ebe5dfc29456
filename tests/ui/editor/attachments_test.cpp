/*
 * Follows attachments and the picture of a specification from the picked file or the clipboard to
 * what the document puts out. The first tests call the storing functions directly; the later ones
 * press the buttons of an editor in a real window and then read the form, which holds the state
 * that both sides share. Messages that come up on the way are pressed away by accept_messages,
 * which hands back their text for the checks.
 */
#include "answers.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "pdf/export/attachment_store.h"
#include "pdf/letter/specification_page.h"
#include "sales/form/form_export.h"
#include "ui/editor/dialogs/spec_dialog.h"
#include "ui/editor/document_editor.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"

#include <QClipboard>
#include <QComboBox>
#include <QImage>
#include <QLineEdit>
#include <QListWidget>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::accept_messages;
using orvedo::ui::test::child;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Attachments : public ui::test::WindowTest {
protected:
    // The file holds its own name as text, so a copy can be recognised by its contents even under
    // another name or in another folder.
    std::filesystem::path file(const char* name) const
    {
        const auto path = data_.scratch() / name;
        orvedo::test::write_text(path, name);
        return path;
    }
};

class AttachmentsInEditor : public Attachments {
protected:
    AttachmentsInEditor()
        : window_({{"Dokumenteditor",
            [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}),
          editor_(dynamic_cast<DocumentEditor&>(*window_.document_editor()))
    {
        // Gives the tests an open document, as they change its form right away.
        editor_.new_document("INVOICE");
    }

    // Has to stay before editor_, which refers to a widget inside this window.
    App window_;
    DocumentEditor& editor_;
};

}

TEST_F(Attachments, KeepsItsOwnCopyOfAPickedFile)
{
    const auto picked = file("Prüfbericht.pdf");
    const auto entry = pdf::keep_attachment(picked);
    // With the original gone, the text read below can only come from the copy.
    std::filesystem::remove(picked);
    EXPECT_EQ(orvedo::test::read_text(pdf::attachment_path(entry)), "Prüfbericht.pdf");
    EXPECT_TRUE(to_path(text_at(entry, "rel_path")).is_relative()) << "other workstations see another root";
    EXPECT_EQ(text_at(entry, "mime"), "application/pdf");
    EXPECT_EQ(pdf::attachment_label(entry), "Prüfbericht.pdf");

    // Only the stem is cut: 230 letters become 60, and the ending stays whole, so the kind of file
    // can still be seen.
    const auto long_name = pdf::keep_attachment(file((std::string(230, 'x') + ".pdf").c_str()));
    EXPECT_EQ(pdf::attachment_label(long_name), std::string(60, 'x') + ".pdf");
}

TEST_F(Attachments, OutputNeedsAWordAboutForeignAndMissingFiles)
{
    const auto foreign = from_path(file("fremd.pdf"));
    sales::EditorForm form;
    // One of each kind: a kept copy, a file that exists but was never taken into the store, and a
    // path where nothing is. A missing file is not reported as foreign as well.
    form.attachments_list = {pdf::keep_attachment(file("eigen.pdf")), foreign, "/weg/fehlt.pdf"};
    EXPECT_TRUE(pdf::attachment_concerns(form).missing.empty()) << "the mode NONE puts out no file";
    form.attachments_mode = "SEPARATE";
    const auto concerns = pdf::attachment_concerns(form);
    EXPECT_THAT(concerns.foreign, ElementsAre(foreign));
    EXPECT_THAT(concerns.missing, ElementsAre("/weg/fehlt.pdf"));
}

TEST_F(Attachments, EachSpecificationImageHasItsOwnPlace)
{
    // Characters that could lead to another folder become underscores one by one: the six of
    // "../../" give six. A title of blanks only falls back to a fixed name.
    constexpr std::pair<const char*, const char*> CASES[] = {{"Preisliste 2025/26", "Preisliste 2025_26.png"},
        {"../../RE", "______RE.png"}, {" ", "Excel-Spezifikation.png"}};
    for (const auto& [title, name] : CASES) {
        const auto path = pdf::spec_image_path(title);
        EXPECT_EQ(path.filename(), name);
        // Between the common folder and the file lies one more folder. It keeps the readable name
        // free of additions and still lets the same title have a new path with each call.
        EXPECT_EQ(path.parent_path().parent_path(), pdf::specification_folder());
        EXPECT_NE(path, pdf::spec_image_path(title)) << "an issued document may name the former one";
    }
}

TEST_F(AttachmentsInEditor, ListFollowsTheDocumentAndChangesIt)
{
    editor_.document().change_form([&](sales::EditorForm& form) {
        form.attachments_list = {pdf::keep_attachment(file("a.txt")), pdf::keep_attachment(file("b.pdf"))};
    });
    auto* list = child<QListWidget>(window_, "attachments_box");
    ASSERT_EQ(list->count(), 2);
    // Row 1 is b.pdf. The text file has to be the one that remains, since it is what makes the
    // mode MERGE raise its message below.
    list->setCurrentRow(1);
    child<QPushButton>(window_, "remove_attachment")->click();
    EXPECT_EQ(editor_.document().form().attachments_list.size(), 1);

    auto* mode = child<QComboBox>(window_, "attachments_mode");
    mode->setCurrentText("MERGE");
    // Emitted by hand because a change made by code does not count as a choice of the user. The
    // message only warns: the mode is taken over all the same.
    const auto said = accept_messages([&] { emit mode->activated(mode->currentIndex()); });
    EXPECT_THAT(said, HasSubstr("nur PDF-Anhänge geeignet"));
    EXPECT_EQ(editor_.document().form().attachments_mode, "MERGE");

    // Runs inside accept_messages, as a message may hold up the click until it is answered.
    accept_messages([&] { child<QPushButton>(window_, "clear_attachments")->click(); });
    EXPECT_TRUE(editor_.document().form().attachments_list.empty());
    EXPECT_TRUE(editor_.document().has_active_document() && editor_.document().state().dirty);
}

TEST_F(AttachmentsInEditor, TakesInACopiedPictureAndLetsItGo)
{
    // The dialog is never run modally; its buttons work without that, and so the only modal
    // widgets are the messages.
    SpecDialog dialog(editor_.document(), editor_.window());
    // The clipboard is shared beyond this test, so what an earlier one left there must not pass
    // for a picture.
    QApplication::clipboard()->clear();
    const auto copy = [&] { child<QPushButton>(dialog, "from_clipboard")->click(); };
    EXPECT_THAT(accept_messages(copy), HasSubstr("Kein Bild in der Zwischenablage"));
    EXPECT_FALSE(editor_.document().form().has_excel_spec);

    QImage picture(40, 30, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    QApplication::clipboard()->setImage(picture);
    // Typed before the picture is taken in, as the title is to go along with it.
    child<QLineEdit>(dialog, "spec_title")->setText("Preisliste");
    EXPECT_THAT(accept_messages(copy), HasSubstr("aus Zwischenablage übernommen"));
    // Goes the whole way from the form over the exported data to the page, so the picture is
    // checked where the letter takes it from.
    const auto page = pdf::specification_page(
        sales::export_document_data(editor_.document().form(), editor_.document().parties()));
    EXPECT_EQ(text_at(page, "title"), "Preisliste");
    EXPECT_THAT(text_at(page, "image"), HasSubstr("data:image/png;base64,"));

    accept_messages([&] { child<QPushButton>(dialog, "remove_spec")->click(); });
    // Null, and not a page without a picture: otherwise the letter would still be given a
    // specification.
    EXPECT_TRUE(pdf::specification_page(
        sales::export_document_data(editor_.document().form(), editor_.document().parties()))
                    .is_null());
}
