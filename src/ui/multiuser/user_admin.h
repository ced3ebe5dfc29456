#pragma once

#include "shared_db/users.h"
#include "ui/multiuser/team_session.h"
#include "ui/widgets/look/controls.h"

#include <QDialog>
#include <optional>

class QCheckBox;
class QComboBox;
class QLabel;
class QListWidget;

namespace orvedo::ui {

// The accounts of the team's database: who may log in, and what he may do.
class UserAdminDialog final : public QDialog {
public:
    UserAdminDialog(QWidget* parent, std::shared_ptr<TeamSession> team);

    // Stays when the user wants to go on with what he has chosen.
    void done(int result) override;

private:
    QWidget* build_actions();
    void refresh_users();
    void show_selected();
    const shared_db::User* selected() const;
    // Another account is chosen; the former one stays when there is something left to do.
    void choose(int row);
    // What is chosen for the account but not stored.
    struct Unsaved {
        std::optional<QString> role;
        std::optional<bool> active;
    };
    Unsaved unsaved() const;
    // Asks what shall become of it. False when the user stays.
    bool settle_unsaved();
    // Runs the change, which owns what it uses, in the background, tells a refusal, reads the list anew.
    bool change(const std::function<void(shared_db::UserService& users)>& work);
    // The same for the account that is chosen.
    bool change_selected(
        const std::function<void(shared_db::UserService& users, const shared_db::User& user)>& work);

    void create_user();
    bool set_role();
    bool set_active();
    void reset_password();

    std::shared_ptr<TeamSession> team_;
    std::vector<shared_db::User> users_;
    std::optional<long long> selected_id_;
    QListWidget* list_;
    FormColumn* details_ = nullptr;
    std::vector<QLabel*> values_;
    QComboBox* role_ = nullptr;
    QCheckBox* active_ = nullptr;
};

}
