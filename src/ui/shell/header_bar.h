#pragma once

#include "ui/contracts/mode/mode_context.h"
#include "ui/contracts/mode/multi_user_actions.h"
#include "ui/shell/header_status.h"
#include "ui/widgets/look/tone.h"

#include <QFrame>
#include <map>

class QLabel;
class QPushButton;
class QTabBar;

namespace orvedo::ui {

class Popover;

// The line above the main tabs: the program at the left; the open document, the database, the user, the PDF
// language and the help at the right.
class HeaderBar final : public QFrame {
    Q_OBJECT

public:
    explicit HeaderBar(QWidget* parent = nullptr);

    void show_document(const HeaderStatus& status);
    void show_mode(const RuntimeModeContext& context, const database::AuthContext& auth);
    // Which actions the popovers offer; none while there is nobody to carry them out.
    void show_actions(const RuntimeModeContext& context, const MultiUserActions* actions);
    // What is going on with the team's database: the first line of its menu.
    void show_sentence(const QString& sentence);

    QString pdf_language() const; // "DE" or "EN"
    void set_pdf_language(const QString& language);

signals:
    void close_document_requested();
    void pdf_language_changed();
    void help_requested();
    // A click on the red chip of a database that did not answer at the start.
    void reconnect_requested();
    void multi_user_action(orvedo::ui::MultiUserAction action);

private:
    QWidget* make_brand();
    QWidget* make_utilities();
    void make_popovers();
    void add_row(Popover* popover, MultiUserAction action, const char* name, const QString& text);

    QLabel* document_;
    QLabel* document_state_;
    QPushButton* close_document_;
    QPushButton* database_chip_;
    bool is_blocked_ = false; // the chip then offers to connect again
    QPushButton* user_chip_;
    QTabBar* language_;
    Popover* database_popover_;
    QLabel* sentence_ = nullptr;
    Popover* user_popover_;
    std::map<MultiUserAction, QPushButton*> rows_;
};

// The colour that says how the database stands.
Tone mode_tone(const RuntimeModeContext& context);

}
