#pragma once

#include "sales/form/editor_form.h"

#include <QWidget>

class QComboBox;
class QListWidget;
class QPushButton;

namespace orvedo::ui {

class OpenDocument;

// The tab "Anhänge": files that go with the document, and what its PDF does with them.
class AttachmentsTab final : public QWidget {
public:
    explicit AttachmentsTab(OpenDocument& document);

    // After a change of the record.
    void show_record(const sales::EditorForm& form);

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void add_attachment();
    void remove_attachment();
    void clear_attachments();
    void change_mode();
    // In the mode MERGE the pages become part of the document and can spoil its PDF/A.
    void warn_before_merge(const Json& entry);
    void refresh_buttons();

    OpenDocument& document_;
    QComboBox* mode_;
    QListWidget* list_;
    QPushButton* remove_;
    QPushButton* clear_;
    QString last_folder_;
};

// Before a PDF is written: tells of missing files and asks about files from outside the program's folders.
// False when the user wants to look at them first.
bool confirm_attachments(const OpenDocument& document, QWidget* parent);

}
