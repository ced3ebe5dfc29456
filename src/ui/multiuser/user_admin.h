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

private:
    QWidget* build_actions();
    void refresh_users();
    void show_selected();
    const shared_db::User* selected() const;
    // Runs the change, which owns what it uses, in the background, tells a refusal, reads the list anew.
    void change(const std::function<void(shared_db::UserService& users)>& work);
    // The same for the account that is chosen.
    void change_selected(
        const std::function<void(shared_db::UserService& users, const shared_db::User& user)>& work);

    void create_user();
    void set_role();
    void set_active();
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
