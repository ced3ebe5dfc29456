#pragma once

#include <QString>
#include <functional>
#include <future>
#include <string>

class QWidget;

namespace orvedo::ui {

class ModeControl;
class StartupCheck;

// Before any database is opened: whether the user begins without the older one beside the program, when that
// could not be taken over. False: the program ends, and the next start tries again.
bool may_open_database(const std::shared_future<void>& appdata);

// What a start must ask or tell: problems of the settings and the shared database, the login, shortcuts and
// the licence. One after another, since a dialog that ends the program must not do so below another one.
// False when the user does not accept the licence: the program then ends.
bool ask_startup_questions(QWidget* window, ModeControl& mode, StartupCheck& check,
    const std::string& settings_problem, const std::function<void(const QString&)>& open_folder);

// Leads from a damaged database to its last good backup. False when there was nothing to say, or it was said
// before.
bool tell_damaged_database(QWidget* window, ModeControl& mode, StartupCheck& check);

}
