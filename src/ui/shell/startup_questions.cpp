#include "ui/shell/startup_questions.h"

#include "database/upkeep/admin.h"
#include "foundation/safe_path.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/store/lost_database.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/start/eula_store.h"
#include "ui/shell/start/first_run_prompt.h"
#include "ui/widgets/dialogs/eula_dialog.h"
#include "ui/widgets/dialogs/newer_copies.h"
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
    if (current_operating_mode(*mode) != LOCAL_SINGLE)
        return;
    if (const auto database = backends.database(); database.read_only)
        notify_warning("Datenbank nur lesbar",
            "Ihre Dokumente können angesehen, aber nicht geändert werden.\n\nDatei: "
                + to_qt(database.db_path) + "\nGrund: " + to_qt(database.reason)
                + "\n\nBitte schließen Sie andere Programme, die die Datei benutzen, prüfen Sie "
                  "Schreibrechte und "
                  "freien Platz, und starten Sie Orvedo neu.",
            window);
    else if (!mode->repository_problem.empty())
        notify_error("Datenbank",
            "Die Datenbank kann nicht gelesen werden. Ihre Dokumente und Stammdaten fehlen deshalb in der "
            "Anzeige.\n\nDatei: "
                + to_qt(backends.database().db_path) + "\nGrund: " + to_qt(mode->repository_problem)
                + "\n\nBitte stellen Sie eine Datensicherung wieder her, bevor Sie weiterarbeiten.",
            window);
}

// Until it is applied or given up, nothing can be saved.
void tell_failed_restore(QWidget* window)
{
    if (database::restore_is_pending()
        && notify_confirm("Wiederherstellung fehlgeschlagen",
            "Die vorgemerkte Datensicherung konnte nicht übernommen werden. Ihre Datenbank ist "
            "unverändert.\n\n"
            "Vielleicht fehlt die Sicherung, ist beschädigt, oder der Platz auf dem Datenträger reicht "
            "nicht. "
            "Solange die Wiederherstellung aussteht, kann nichts gespeichert werden.",
            window,
            {NoticeKind::warning, "Aufgeben und weiterarbeiten", "Beim nächsten Start erneut versuchen"}))
        database::abandon_restore();
}

// An empty database looks like a first start, and the first new invoice would hide the old ones.
void offer_lost_data(QWidget* window, ModeControl& mode)
{
    const auto repository = mode.backends().repositories().sales_repo();
    if (!repository || repository->read_only())
        return;
    const auto backup = sales::find_backup_of_lost_database(*repository);
    if (!backup.empty()
        && notify_confirm("Datenbank leer",
            "Die Datenbank enthält keine Dokumente und Kunden mehr. Ihre Datei wurde wahrscheinlich gelöscht "
            "oder ersetzt.\n\nDie neueste Datensicherung ist: "
                + to_qt(backup.filename()) + "\n\nSoll sie wiederhergestellt werden?",
            window, {NoticeKind::warning, "Wiederherstellen", "Nicht jetzt"})) {
        if (const auto restored = database::restore_db(backup); !restored.ok)
            notify_error("Datensicherung", to_qt(restored.error), window);
        mode.reconnect();
    }
    if (offer_newer_copies(window, *mode.backends().repositories().sales_repo()))
        mode.reconnect();
}

void tell_conflicts(QWidget* window, RuntimeBackends& backends)
{
    const auto repository = backends.repositories().sales_repo();
    if (!repository)
        return;
    for (const auto& refused : repository->get_backend_status().not_taken_over)
        notify_warning("Zwei Fassungen",
            to_qt(sales::get_doc_type_label(refused.doc_type) + " " + refused.doc_id
                + " wurde gespeichert, während die Datenbank nicht erreichbar war. Die Änderung wurde nicht "
                  "übernommen: "
                + refused.reason + ".\n\nBeide Fassungen sind erhalten. Ihre liegt in:\n"
                + from_path(refused.kept_in)),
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
        [&] { tell_failed_restore(window); },
        [&] { tell_damaged_database(window, mode.backends()); },
        [&] { offer_lost_data(window, mode); },
        [&] { tell_conflicts(window, mode.backends()); },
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
