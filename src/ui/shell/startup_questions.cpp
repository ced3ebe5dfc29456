#include "ui/shell/startup_questions.h"

#include "ui/shell/eula_store.h"
#include "ui/shell/first_run_prompt.h"
#include "ui/shell/mode_control.h"
#include "ui/widgets/dialogs/eula_dialog.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

#include <QPointer>
#include <QWidget>

namespace orvedo::ui {

namespace {

// The window opens on a damaged database too, and looks as if there were no data.
void tell_damaged_database(QWidget* window, const RuntimeBackends& backends)
{
    const auto mode = backends.mode();
    if (current_operating_mode(*mode) == LOCAL_SINGLE && !mode->repository_problem.empty())
        notify_error("Datenbank",
            "Die Datenbank kann nicht gelesen werden. Ihre Dokumente und Stammdaten fehlen deshalb in der "
            "Anzeige.\n\nDatei: "
                + to_qt(backends.database().db_path) + "\nGrund: " + to_qt(mode->repository_problem)
                + "\n\nBitte stellen Sie eine Datensicherung wieder her, bevor Sie weiterarbeiten.",
            window);
}

bool accept_licence(QWidget* window)
{
    if (!needs_acceptance())
        return true;
    if (show_eula_dialog(to_qt(get_eula_text()), window)) {
        mark_accepted();
        return true;
    }
    notify_info("EULA",
        "Ohne Zustimmung zur Lizenzvereinbarung kann Orvedo nicht genutzt werden.\nDas Programm wird "
        "beendet.",
        window);
    return false;
}

}

bool ask_startup_questions(QWidget* window, ModeControl& mode, const std::string& settings_problem,
    const std::function<void(const QString&)>& open_folder)
{
    bool accepted = true;
    const std::function<void()> questions[] = {
        [&] {
            if (!settings_problem.empty())
                notify_warning("Einstellungen",
                    to_qt(settings_problem)
                        + "\n\nDieser Arbeitsplatz arbeitet jetzt mit den Vorgaben auf seiner lokalen "
                          "Datenbank.",
                    window);
        },
        [&] { tell_damaged_database(window, mode.backends()); },
        [&] { mode.show_startup_block(window, open_folder); },
        [&] { mode.start_login(); },
        [&] { offer_shortcuts_once(window); },
        [&] { accepted = accept_licence(window); },
    };
    const QPointer<QWidget> alive(window);
    for (const auto& ask : questions)
        if (alive && alive->isVisible())
            ask();
    return accepted;
}

}
