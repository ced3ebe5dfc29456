/*
 * Lists the accounts of the team's database beside a panel that shows the chosen one and changes
 * its role, active state or password, or adds a new account. Reads and changes go through
 * ask_share_with_progress; a change takes its service from users_to_manage, writes an audit entry
 * and is followed by refresh_users, which rebuilds the list. The pieces share selected_id_, an
 * account id and not a row, because rows may shift when the list is read anew. A role or active
 * state that differs from the stored one counts as unsaved, and choosing another account or
 * closing goes through settle_unsaved first.
 */
#include "ui/multiuser/user_admin.h"

#include "database/failure_text.h"
#include "ui/multiuser/account_dialogs.h"
#include "ui/multiuser/share_progress.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QListWidget>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr const char* TITLE = "Benutzerverwaltung";
// Same order as the texts in show_selected, which fills the value labels by index.
constexpr const char* DETAILS[] = {"Username:", "Anzeigename:", "Rolle:", "Aktiv:", "Passwortwechsel nötig:"};

QString yes_or_no(bool value)
{
    return value ? "Ja" : "Nein";
}

}

UserAdminDialog::UserAdminDialog(QWidget* parent, std::shared_ptr<TeamSession> team)
    : QDialog(parent), team_(std::move(team))
{
    setObjectName("user_admin");
    setWindowTitle(TITLE);
    setMinimumSize(720, 500);
    // Qt deletes the dialog when it closes, so it has to be created with new.
    setAttribute(Qt::WA_DeleteOnClose);

    list_ = named(new QListWidget, "users");
    connect(list_, &QListWidget::currentRowChanged, this,
        guarded("user_admin.choose", [this](int row) { choose(row); }));
    auto* users = new QVBoxLayout;
    users->setSpacing(GAP);
    users->addWidget(make_label("Benutzer", TextRole::section_title));
    users->addWidget(list_, 1);

    auto* columns = new QHBoxLayout;
    columns->setSpacing(GAP_PAGE);
    columns->addLayout(users, 1);
    columns->addWidget(build_actions(), 1);

    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    close->setMinimumWidth(140);
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label(TITLE, TextRole::total));
    column->addLayout(columns, 1);
    column->addWidget(close, 0, Qt::AlignRight);
    // Comes last because show_selected writes to the widgets that build_actions makes.
    refresh_users();
}

QWidget* UserAdminDialog::build_actions()
{
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(make_label("Aktionen", TextRole::section_title));
    details_ = new FormColumn;
    for (const char* caption : DETAILS) {
        values_.push_back(make_label({}));
        details_->add(caption, values_.back());
    }
    column->addWidget(details_);
    column->addWidget(make_line());

    // The builder is used only within this function and may capture by reference. The click
    // handler lives on with the button, so it copies the method pointer; a bool result of set_role
    // or set_active is dropped there.
    const auto add_button
        = [&](QBoxLayout* row, const char* name, const char* text, int width, Tone tone, auto action) {
              auto* button = make_button(name, text, tone);
              button->setFixedWidth(width);
              connect(button, &QPushButton::clicked, this,
                  guarded("user_admin", [this, action] { (this->*action)(); }));
              row->addWidget(button);
          };
    role_ = named(new QComboBox, "role");
    // These are the stored role names themselves: show_selected looks them up by text, unsaved
    // compares them and set_role writes them unchanged.
    role_->addItems({"viewer", "editor", "admin"});
    auto* role = new QHBoxLayout;
    role->addWidget(make_label("Rolle", TextRole::muted));
    role->addWidget(role_, 1);
    add_button(role, "set_role", "Rolle setzen", 140, Tone::normal, &UserAdminDialog::set_role);
    column->addLayout(role);
    active_ = named(new QCheckBox("Aktiv"), "active");
    auto* active = new QHBoxLayout;
    active->addWidget(active_, 1);
    add_button(active, "set_active", "Status speichern", 140, Tone::normal, &UserAdminDialog::set_active);
    column->addLayout(active);
    column->addWidget(make_line());
    add_button(column, "create_user", "Benutzer anlegen", 200, Tone::normal, &UserAdminDialog::create_user);
    add_button(column, "reset_password", "Passwort zurücksetzen", 200, Tone::quiet,
        &UserAdminDialog::reset_password);
    add_button(column, "refresh", "Aktualisieren", 200, Tone::quiet, &UserAdminDialog::refresh_users);
    column->addStretch();
    return box;
}

// Keeps the chosen account and its unsaved choices across the reading. If the reading fails, the
// old list and choices stay as they are.
void UserAdminDialog::refresh_users()
{
    std::vector<shared_db::User> users;
    try {
        users = ask_share_with_progress(
            this, "Benutzer werden gelesen …", [team = team_] { return team->users()->list_users(); });
    } catch (const std::exception& error) {
        notify_error(TITLE,
            "Benutzerliste konnte nicht gelesen werden:\n" + to_qt(database::describe_failure(error)), this);
        return;
    }
    // Taken before users_ is replaced, so that the widgets are compared with the values they were
    // filled from. Compared with the new list, a role changed elsewhere would look like a choice
    // made here.
    const auto wanted = selected_id_;
    const auto chosen = unsaved();
    // Clearing and filling the list moves the current row; without the blocker that would call
    // choose and could ask about unsaved choices halfway through.
    const QSignalBlocker quiet(list_);
    list_->clear();
    users_ = std::move(users);
    // Falls back to the first account when the former one is gone, and to -1 for an empty list.
    // With account 7 chosen and the ids 3, 4, 7 read, the row becomes 2.
    int row = users_.empty() ? -1 : 0;
    for (size_t i = 0; i < users_.size(); ++i) {
        const auto& user = users_[i];
        list_->addItem(
            QString("%1 [%2] (%3)")
                .arg(to_qt(user.username), to_qt(user.role), user.is_active ? "aktiv" : "inaktiv"));
        if (wanted == user.id)
            row = static_cast<int>(i);
    }
    list_->setCurrentRow(row);
    selected_id_ = row >= 0 ? std::optional(users_[row].id) : std::nullopt;
    show_selected();
    // Another account is shown now, so the choices made for the former one must not be laid over
    // it.
    if (selected_id_ != wanted)
        return;
    if (chosen.role)
        role_->setCurrentText(*chosen.role);
    if (chosen.active)
        active_->setChecked(*chosen.active);
}

// The list has already moved to the new row while selected_id_ still names the former account,
// which is the one settle_unsaved asks about. The wanted id is taken first, since saving may
// replace users_ and make the row number stale.
void UserAdminDialog::choose(int row)
{
    const auto wanted = row >= 0 ? std::optional(users_[row].id) : std::nullopt;
    if (settle_unsaved()) // which may read the list anew
        selected_id_ = wanted;
    // Sets the row to whatever selected_id_ now names: back to the former account if the user
    // stays, or to none if the wanted one has vanished. Blocked, or this would call choose again.
    const QSignalBlocker quiet(list_);
    const auto shown
        = std::ranges::find(users_, selected_id_, [](const auto& each) { return std::optional(each.id); });
    list_->setCurrentRow(shown == users_.end() ? -1 : int(shown - users_.begin()));
    // When the user stays, the fields are left alone, because filling them would wipe out the
    // unsaved choices.
    if (selected_id_ == wanted)
        show_selected();
}

UserAdminDialog::Unsaved UserAdminDialog::unsaved() const
{
    Unsaved result;
    const auto* user = selected();
    if (user && role_->currentText() != to_qt(user->role))
        result.role = role_->currentText();
    if (user && active_->isChecked() != user->is_active)
        result.active = active_->isChecked();
    return result;
}

bool UserAdminDialog::settle_unsaved()
{
    const auto chosen = unsaved();
    if (!chosen.role && !chosen.active)
        return true;
    const auto answer = ask_to_save(TITLE,
        "Was Sie für „" + to_qt(selected()->username) + "“ geändert haben, ist nicht gespeichert.", this);
    // No discards the choices and lets the caller go on; an answer that is neither yes nor no
    // means staying.
    if (answer != Answer::yes)
        return answer == Answer::no;
    // The role is saved first, and a failure there skips the active state. If both changed, say
    // viewer to editor and active to inactive, set_role reads the list anew, but refresh_users
    // puts the unticked box back, so set_active still sends inactive.
    return (!chosen.role || set_role()) && (!chosen.active || set_active());
}

// Qt leads accept, reject and the window's close button through here, so one check covers every
// one of these ways out.
void UserAdminDialog::done(int result)
{
    if (settle_unsaved())
        QDialog::done(result);
}

// An empty selected_id_ matches no account, as each id is compared as a filled optional. The
// pointer leads into users_ and dangles once refresh_users has replaced it.
const shared_db::User* UserAdminDialog::selected() const
{
    const auto user
        = std::ranges::find(users_, selected_id_, [](const auto& each) { return std::optional(each.id); });
    return user == users_.end() ? nullptr : &*user;
}

void UserAdminDialog::show_selected()
{
    const auto* user = selected();
    const QString texts[] = {user ? to_qt(user->username) : "Kein Benutzer ausgewählt.",
        !user                            ? ""
            : user->display_name.empty() ? "-"
                                         : to_qt(user->display_name),
        user ? to_qt(user->role) : "", user ? yes_or_no(user->is_active) : "",
        user ? yes_or_no(user->must_change_password) : ""};
    for (size_t i = 0; i < values_.size(); ++i)
        values_[i]->setText(texts[i]);
    if (user) {
        role_->setCurrentText(to_qt(user->role));
        active_->setChecked(user->is_active);
    }
}

bool UserAdminDialog::change(const std::function<void(shared_db::UserService& users)>& work)
{
    // The administrator check in users_to_manage runs with each change, and its refusal is caught
    // here like a database error. On failure the list is not read anew, so the choices stay in the
    // widgets for another try.
    try {
        ask_share_with_progress(
            this, "Benutzer werden gespeichert …", [team = team_, work] { work(team->users_to_manage()); });
    } catch (const std::exception& error) {
        notify_warning(TITLE, to_qt(database::describe_failure(error)), this);
        return false;
    }
    refresh_users();
    return true;
}

bool UserAdminDialog::change_selected(
    const std::function<void(shared_db::UserService& users, const shared_db::User& user)>& work)
{
    // The account is copied because the pointer from selected would not outlive a new reading of
    // the list.
    if (const auto* user = selected())
        return change([work, user = *user](shared_db::UserService& users) { work(users, user); });
    notify_warning(TITLE, "Bitte zuerst einen Benutzer auswählen.", this);
    return false;
}

void UserAdminDialog::create_user()
{
    // The callback answers with an empty text for success and otherwise with the message to show.
    const bool created = ask_new_user(this, [this](const NewAccount& account) -> QString {
        try {
            ask_share_with_progress(this, "Benutzer wird angelegt …",
                [team = team_, name = from_qt(account.username), display_name = from_qt(account.display_name),
                    role = from_qt(account.role), password = from_qt(account.password)] {
                    const auto id = team->users_to_manage().create_user(name, display_name, role, password);
                    // Reached only once the account exists, so a refused creation leaves no audit
                    // entry. The details name the user and role but not the password.
                    team->audit(
                        "user_created", "auth", std::to_string(id), {{"username", name}, {"role", role}});
                });
            return {};
        } catch (const std::exception& error) {
            return to_qt(database::describe_failure(error));
        }
    });
    if (created)
        refresh_users();
}

bool UserAdminDialog::set_role()
{
    // The role is read from the widget here, before the background work starts, so that work
    // touches no widget.
    return change_selected(
        [team = team_, role = from_qt(role_->currentText())](auto& users, const auto& user) {
            users.set_role(user.id, role);
            team->audit("user_role_changed", "auth", std::to_string(user.id),
                {{"username", user.username}, {"role", role}}, "admin_ui");
        });
}

bool UserAdminDialog::set_active()
{
    return change_selected([team = team_, active = active_->isChecked()](auto& users, const auto& user) {
        users.set_active(user.id, active);
        team->audit(active ? "user_activated" : "user_deactivated", "auth", std::to_string(user.id),
            {{"username", user.username}, {"is_active", active}}, "admin_ui");
    });
}

void UserAdminDialog::reset_password()
{
    if (!selected()) {
        // Used only for its warning: with no account chosen, the empty function is not called.
        change_selected({});
        return;
    }
    const auto user = *selected();
    const bool changed = ask_new_password(this, {}, [&](const QString& password) -> QString {
        try {
            ask_share_with_progress(
                this, "Passwort wird gespeichert …", [team = team_, user, text = from_qt(password)] {
                    team->users_to_manage().set_password(user.id, text, true, team->session_id());
                    team->audit("password_reset", "auth", std::to_string(user.id),
                        {{"username", user.username}}, "admin_ui");
                });
            return {};
        } catch (const std::exception& error) {
            return to_qt(database::describe_failure(error));
        }
    });
    if (changed)
        refresh_users();
}

}
