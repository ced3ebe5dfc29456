#pragma once

#include "ui/widgets/look/controls.h"

#include <QDialog>
#include <functional>
#include <initializer_list>

class QButtonGroup;
class QLineEdit;

// What the windows share that set up the work in a team.
namespace orvedo::ui {

// A tinted head with title and line, the content, the buttons.
class SetupDialog : public QDialog {
public:
    SetupDialog(QWidget* parent, const char* name, const QString& title, const QString& heading,
        const QString& subtitle, int width);

protected:
    QPushButton* add_button(
        const char* name, const QString& text, Emphasis emphasis, std::function<void()> action);
    static QLabel* wrapped(const QString& text, TextRole role = TextRole::muted);

    QVBoxLayout* heading_;
    QLabel* step_;
    QVBoxLayout* body_;
    QHBoxLayout* buttons_;
};

struct Choice {
    const char* name;
    const char* caption;
    const char* hint;
};
// Each choice in a card of its own. The group tells which one is taken.
QWidget* choice_page(const char* question, std::initializer_list<Choice> choices, QButtonGroup* group);

// Puts the database's id on the clipboard, and tells so in the status line.
QPushButton* make_copy_button(QLineEdit* id, QLabel* status);

inline const QString DATABASE_FILES
    = QStringLiteral("SQLite-Datenbank (*.db *.sqlite *.sqlite3);;Alle Dateien (*.*)");

// The file that is meant: "team" becomes "team.db", or no other PC would find it in its file dialog, and a
// folder one in it.
QString database_file(const QString& typed);

// From the next binding on, this workstation works on that database.
void store_team_database(const QString& path);

}
