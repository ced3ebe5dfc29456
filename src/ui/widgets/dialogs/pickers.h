#pragma once

#include <QStringList>
#include <functional>
#include <optional>

class QWidget;

namespace orvedo::ui {

// A date as "2026-01-31", an empty text when the user cleared it, nothing when he cancelled.
std::optional<QString> pick_date(QWidget* parent, const QString& initial_value = {},
    const QString& title = QStringLiteral("Datum wählen"), bool allow_clear = true);

struct FileQuestion {
    QString title;
    QString proposal; // folder and name
    QString filter;
    QString suffix; // ".pdf"
};
// The file to write to, with its ending; empty when the user cancels. Also asks before the ending leads to
// another file than the name that was typed.
QString ask_save_file(QWidget* parent, const FileQuestion& question);

// The folder of the file that the user saved last, also in an earlier run; empty when it is gone.
QString last_save_folder();
// For save dialogs that are not asked by `ask_save_file`.
void remember_save_folder(const QString& file);

struct OptionQuestion {
    QString title;
    QString prompt;
    QStringList options;
    QString initial;
    bool always_ask = false; // also about a single option
};
// One of the options; nothing when the user cancels. Without a choice to make it answers at once.
std::optional<QString> ask_option_dialog(QWidget* parent, const OptionQuestion& question);

struct TextQuestion {
    QString title;
    QString prompt;
    QString initial;
    // What is wrong with the answer, shown below the field; it keeps the dialog open. Empty when all is well.
    std::function<QString(const QString& answer)> problem = {};
    bool is_secret = false; // shown as dots and taken as it was typed
};
// The trimmed answer, which is never empty; nothing when the user cancels.
std::optional<QString> ask_text(QWidget* parent, const TextQuestion& question);

}
