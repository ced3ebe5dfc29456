#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <optional>

class QWidget;

// The small windows that ask for names and passwords. Each hands what was entered to `submit`, which answers
// what is wrong: that stands in red in the window, which stays. An empty answer closes it. They return false
// when the user has cancelled.
namespace orvedo::ui {

using SubmitLogin = std::function<QString(const QString& username, const QString& password)>;
bool ask_login(QWidget* parent, const QStringList& known_users, const SubmitLogin& submit);

struct NewAccount {
    QString username;
    QString display_name;
    QString role; // "admin", "editor" or "viewer"
    QString password;
};
using SubmitAccount = std::function<QString(const NewAccount& account)>;
bool ask_first_admin(QWidget* parent, const SubmitAccount& submit);
bool ask_new_user(QWidget* parent, const SubmitAccount& submit);

// Why a colleague's right is taken; at least ten characters.
std::optional<QString> ask_takeover_reason(QWidget* parent);

bool ask_new_password(QWidget* parent, const QString& explanation,
    const std::function<QString(const QString& password)>& submit);

}
