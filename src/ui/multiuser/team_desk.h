#pragma once

#include "foundation/worker_queue.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/multiuser/checkout_session.h"
#include "ui/multiuser/team_session.h"
#include "ui/shell/mode_control.h"
#include "ui/widgets/dialogs/notifications.h"

#include <QTimer>

namespace orvedo::ui {

class App;

// The window's side of the work in a team: asks for the login, carries out what the header's menus offer, and
// looks after the session and the lock while the program runs.
class TeamDesk final : public QObject, public MultiUserActions, public TeamAccess {
    Q_OBJECT

public:
    explicit TeamDesk(App& app);
    ~TeamDesk() override;

    bool is_enabled(MultiUserAction action) const override;
    void run(MultiUserAction action) override;
    void look_now() override;
    void start_login() override;
    WriteRelease release_write_access() override;
    bool may_close() override;
    void log_out() override;
    void shut_down() override;

    TeamStatus status() const override;
    QString refuse_mode_change() override;
    void open_assistant(QWidget* parent, AssistantStart start) override;
    QString open_preparation(QWidget* parent, const QString& path, const std::string& mode) override;
    void open_user_administration(QWidget* parent) override;

private:
    std::shared_ptr<const RuntimeMode> mode() const { return control_.mode(); }
    void log_in_again(const QString& title, const QString& reason, NoticeKind kind);
    // Whether there are users already; nothing when the program ends or binds another database.
    std::optional<bool> open_accounts();
    // Without the share: offers the checkout that is open on this PC. Nothing when there is none.
    std::optional<Answer> offer_open_checkout();
    bool choose_other_database();
    // These two are false when the program ends.
    bool ask_for_first_admin();
    bool ask_for_login();
    void greet();
    void look_for_lost_invoices();
    // Asks about unsaved work; false when the user stays.
    bool end_program();

    void request_write();
    void force_write();
    void change_user();
    // Runs it behind a progress window.
    TeamSession::Answer ask_team(const QString& progress, const std::function<TeamSession::Answer()>& work,
        std::chrono::milliseconds longest = std::chrono::seconds(20), const QString& text = {});
    void show_outcome(const char* title, const TeamSession::Answer& answer);
    void change_write_right(const QString& progress, const std::function<TeamSession::Answer()>& work);
    // The stores or the rights have changed.
    void tell_all(const ModeEvent& event = {});

    void run_checkout(CheckoutAction action);
    // Nothing replaces a colleague's work unasked. False when the user leaves it open.
    bool settle_conflicts();
    bool run_behind_progress(CheckoutAction action, const std::string& reason = {});
    void take_checkout_over();
    void open_recovery();
    // What is known may be some seconds old. False when it stays so.
    bool look_at_checkout();
    // Asks about open changes, and whether the working copy goes along. False when the user stays.
    bool leave_checkout(const QString& leave, const QString& stay);
    // Not `ok` when a colleague still cannot take one.
    TeamSession::Answer give_back_checkout();
    void end_session();

    void look();
    void check_in();
    void lose_write();

    App& app_;
    ModeControl& control_;
    std::shared_ptr<TeamSession> session_;
    std::shared_ptr<CheckoutSession> checkout_;
    bool is_asking_ = false; // a login, or why it is needed, is on display
    QTimer look_timer_;
    QTimer session_timer_;
    QtDispatcher dispatcher_;
    WorkerQueue looker_{&dispatcher_}; // of its own: the chip tells when the share holds up all others
    WorkerQueue worker_{&dispatcher_}; // last: no result arrives any more once it has ended
};

// Call it when the main window stands.
void install_team_desk(App& app);

}
