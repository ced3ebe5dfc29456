#pragma once

#include <QString>

class QWidget;

namespace orvedo::ui {

// How this workstation stands to the database of the team, in words for the user.
struct TeamStatus {
    QString sentence; // what is going on and what to do now
    QString login; // who is logged in
};

// What the assistant proposes first.
enum class AssistantStart { local, join_team };

// What tabs ask of the work with several workstations, beside `ModeAccess`. Each window tells its own
// failures.
class TeamAccess {
public:
    virtual ~TeamAccess() = default;

    virtual TeamStatus status() const = 0;
    // Why this workstation must keep its mode for now; empty when it may change. Ask when nothing is typed
    // any more: what has just been saved may have to go home first.
    virtual QString refuse_mode_change() = 0;
    // Moves the books to the office share, or joins the team that works there.
    virtual void open_assistant(QWidget* parent, AssistantStart start = AssistantStart::local) = 0;
    // Makes a database fit for several users, without using it yet. Answers which one; empty when none.
    // The mode is what it is probably meant for.
    virtual QString open_preparation(QWidget* parent, const QString& path, const std::string& mode) = 0;
    virtual void open_user_administration(QWidget* parent) = 0;
};

// Tabs that show the state of the team implement it; told after each login, logout and change of the mode, of
// the right to write or of the checkout.
class TeamConsumer {
public:
    virtual ~TeamConsumer() = default;
    virtual void on_team_changed() = 0;
};

}
