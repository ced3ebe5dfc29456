#pragma once

#include "sales/related/document_papers.h"

#include <QString>

class QWidget;

// What the lists of stored documents do with the selected one. Every refusal and failure is told to the user.
namespace orvedo::ui {

class AppContext;

// Opens a copy in the editor, as a new document without number, dates and payments, and tells the user with
// that notice, which names the files that go along. The stored one stays as it is.
bool open_as_template(AppContext& app, const std::string& doc_type, const std::string& doc_id,
    QWidget* window, const QString& notice = QStringLiteral("Dokument als Vorlage geladen"));

struct MissingFileText {
    QString title = QStringLiteral("Nicht gefunden");
    QString text = QStringLiteral("Artefakt wurde nicht gefunden.");
};

// Shows a stored file with the desktop's own program. What is no document is only shown in its folder, since
// a shared database may name any file. True when the desktop's program has it.
bool open_stored_file(
    const std::filesystem::path& file, QWidget* window, const MissingFileText& missing = {});

}
