/*
 * Lets the user keep a list of files with the document and choose a mode for them, and asks about
 * doubtful files before output. The form of the document is the only store: each action changes it
 * through change_form(), and show_record() builds the list from it again, so the widgets follow
 * the record. A new attachment or a new mode leads to warn_before_merge(), which does its check
 * only in the mode MERGE. confirm_attachments() stands apart from the tab and needs just the
 * document.
 */
#include "ui/editor/dialogs/attachments.h"

#include "foundation/log.h"
#include "pdf/export/attachment_store.h"
#include "ui/contracts/open_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QFileDialog>
#include <QKeyEvent>
#include <QListWidget>
#include <QPushButton>
#include <QStandardPaths>

namespace orvedo::ui {

namespace {

const Logger LOG("document_attachments");

// These texts are both what the box shows and what the form stores, so changing one changes the
// stored value; warn_before_merge() compares with "MERGE" literally.
constexpr const char* MODES[] = {"NONE", "MERGE", "SEPARATE"};
constexpr int MODE_WIDTH = 150;
constexpr int LIST_HEIGHT = 150;

QString lines(const std::vector<std::string>& paths)
{
    QStringList lines;
    for (const auto& path : paths)
        lines << to_qt(path);
    return lines.join('\n');
}

}

AttachmentsTab::AttachmentsTab(OpenDocument& document)
    : document_(document), mode_(named(new QComboBox, "attachments_mode")),
      list_(named(new QListWidget, "attachments_box")),
      last_folder_(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation))
{
    for (const auto* mode : MODES)
        mode_->addItem(mode);
    mode_->setFixedWidth(MODE_WIDTH);
    list_->setMinimumHeight(LIST_HEIGHT);
    list_->setAccessibleName("Anhänge");
    auto* add = make_button("add_attachment", "+ Hinzufügen");
    remove_ = make_button("remove_attachment", "Löschen", Tone::quiet);
    clear_ = make_button("clear_attachments", "🗑 Alle löschen", Tone::danger);

    auto* mode_row = new QHBoxLayout;
    mode_row->setSpacing(GAP);
    auto* caption = make_label("Modus:", TextRole::muted);
    caption->setBuddy(mode_);
    mode_row->addWidget(caption);
    mode_row->addWidget(mode_);
    mode_row->addStretch();
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    for (auto* button : {add, remove_, clear_})
        buttons->addWidget(button);
    buttons->addStretch();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addLayout(mode_row);
    column->addWidget(list_, 1);
    column->addLayout(buttons);

    // activated comes only from the user's choice, so setCurrentText() in show_record() does not
    // write the mode back into the form.
    connect(mode_, &QComboBox::activated, this, guarded("attachments.mode", [this] { change_mode(); }));
    connect(list_, &QListWidget::currentRowChanged, this, [this] { refresh_buttons(); });
    connect(add, &QPushButton::clicked, this, guarded("attachments.add", [this] { add_attachment(); }));
    connect(
        remove_, &QPushButton::clicked, this, guarded("attachments.remove", [this] { remove_attachment(); }));
    connect(
        clear_, &QPushButton::clicked, this, guarded("attachments.clear", [this] { clear_attachments(); }));
    refresh_buttons();
}

void AttachmentsTab::show_record(const sales::EditorForm& form)
{
    mode_->setCurrentText(to_qt(form.attachments_mode));
    // Remembered before clear(), which drops the selection.
    const int row = list_->currentRow();
    list_->clear();
    for (const auto& entry : form.attachments_list)
        list_->addItem(to_qt(pdf::attachment_label(entry)));
    // Keeps the selection near its place: if row 2 of three entries is deleted, two remain and row
    // 1 is selected. An empty list gives -1, which means no selection.
    list_->setCurrentRow(std::min(row, list_->count() - 1));
    refresh_buttons();
}

void AttachmentsTab::refresh_buttons()
{
    remove_->setEnabled(list_->currentRow() >= 0);
    clear_->setEnabled(list_->count() > 0);
}

void AttachmentsTab::keyPressEvent(QKeyEvent* event)
{
    // Only while the list has the focus, so the key does nothing to the files from the mode box.
    // click() has no effect on a disabled button, which covers the case without a selection.
    if (event->key() == Qt::Key_Delete && list_->hasFocus())
        remove_->click();
    else
        QWidget::keyPressEvent(event);
}

void AttachmentsTab::add_attachment()
{
    const auto path
        = QFileDialog::getOpenFileName(this, "Anhang auswählen", last_folder_, "Alle Dateien (*.*)");
    if (path.isEmpty())
        return;
    // Kept before the file is taken over, so the next dialog opens in this folder even if that
    // fails.
    last_folder_ = QFileInfo(path).path();
    try {
        // The form gets its entry only if this succeeds; an exception leaves the list unchanged.
        const auto entry = pdf::keep_attachment(path_from_qt(path));
        document_.change_form([&](sales::EditorForm& form) { form.attachments_list.push_back(entry); });
        // Counts on the list having been rebuilt during change_form(): the new entry was appended
        // and is then the last row.
        list_->setCurrentRow(list_->count() - 1);
        warn_before_merge(entry);
    } catch (const std::exception& error) {
        LOG.error("Anhang nicht übernommen: {}", error.what());
        notify_error("Fehler",
            "Der Anhang konnte nicht übernommen werden:\n" + path + "\n\n" + reason_of(error), this);
    }
}

void AttachmentsTab::remove_attachment()
{
    const auto row = list_->currentRow();
    document_.change_form([row](sales::EditorForm& form) {
        // The sign is tested before the cast, since -1 as size_t would be a huge index. The size
        // is tested against the form, not the list on the screen.
        if (row >= 0 && size_t(row) < form.attachments_list.size())
            form.attachments_list.erase(size_t(row));
    });
}

void AttachmentsTab::clear_attachments()
{
    if (notify_confirm("Bestätigung", QString("Wirklich alle %1 Anhänge löschen?").arg(list_->count()), this,
            {.loses_data = true}))
        document_.change_form([](sales::EditorForm& form) { form.attachments_list = Json::array(); });
}

void AttachmentsTab::change_mode()
{
    document_.change_form(
        [mode = from_qt(mode_->currentText())](sales::EditorForm& form) { form.attachments_mode = mode; });
    // Looks for the first entry that has a path and checks that one, so a change of mode brings at
    // most one warning.
    for (const auto& entry : document_.form().attachments_list) {
        if (!pdf::attachment_path(entry).empty()) {
            warn_before_merge(entry);
            return;
        }
    }
}

void AttachmentsTab::warn_before_merge(const Json& entry)
{
    if (document_.form().attachments_mode != "MERGE")
        return;
    std::string warning;
    // The path is worked out before the task starts and the task does not touch the form. The
    // warning is written by reference and read right below, so run_with_progress() must not return
    // before the task has ended.
    run_with_progress(this, "Anhang wird auf PDF/A geprüft …",
        [&warning, path = pdf::attachment_path(entry)] { warning = pdf::merge_warning(path); });
    if (!warning.empty())
        notify_warning("Hinweis (PDF/A + Anhang MERGE)", to_qt(warning), this);
}

bool confirm_attachments(const OpenDocument& document, QWidget* parent)
{
    const auto concerns = pdf::attachment_concerns(document.form());
    // Missing files come first, and a "no" ends the matter without the second question.
    if (!concerns.missing.empty()
        && !notify_confirm("Anhänge",
            "Diese Dateien fehlen und kommen nicht in die Ausgabe:\n\n" + lines(concerns.missing)
                + "\n\nTrotzdem fortfahren?",
            parent, {.loses_data = true}))
        return false;
    // With nothing missing and nothing foreign the result is true and no dialog appears.
    return concerns.foreign.empty()
        || notify_confirm("Anhänge",
            "Diese Dateien liegen außerhalb der Dokumentablage:\n\n" + lines(concerns.foreign)
                + "\n\nSollen sie mit dem Dokument ausgegeben werden?",
            parent);
}

}
