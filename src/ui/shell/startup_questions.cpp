/*
 * Leads the user through what he must be told or asked at the start, one dialog after another. A
 * fixed list runs from the settings through trouble with the database to login, shortcuts and
 * licence; whether the database may be opened at all is a separate question that needs no window.
 * The steps share the mode control, whose connection is renewed after a restore or a takeover, and
 * the startup check, which gives out its finding of damage only once.
 */
#include "ui/shell/startup_questions.h"

#include "database/backups.h"
#include "database/upkeep/bootstrap.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/start/eula_store.h"
#include "ui/shell/start/first_run_prompt.h"
#include "ui/shell/start/newer_copies.h"
#include "ui/shell/start/restore_database.h"
#include "ui/shell/start/startup_check.h"
#include "ui/widgets/dialogs/eula_dialog.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QPointer>
#include <QWidget>

namespace orvedo::ui {

namespace {

// The window opens on a database that it cannot read or write, and looks as if all were well.
void tell_unusable_database(QWidget* window, ModeControl& mode, StartupCheck& check)
{
    const auto state = mode.mode();
    const auto database = mode.backends().database();
    // What follows speaks of the local database and its file, so in the other modes nothing is
    // said.
    if (current_operating_mode(*state) != LOCAL_SINGLE)
        return;
    const bool is_usable = !database.read_only && state->repository_problem.empty();
    // Only a database that already shows a problem is worth waiting for: damage may be the cause,
    // and then the better message can be given. A usable one does not hold up the start while its
    // check is still running.
    if (!is_usable)
        run_with_progress(window, "Die Datenbank wird geprüft …", [&] { check.ok(); });
    // Taking the damage would wait, hence the look at is_done first. Once damage has been told,
    // the two messages below are left out, as that one names the cause and offers the remedy.
    if (check.is_done() && tell_damaged_database(window, mode, check))
        return;
    if (database.read_only)
        notify_warning("Datenbank nur lesbar",
            "Ihre Dokumente können angesehen, aber nicht geändert werden.\n\nDatei: "
                + to_qt(database.db_path) + "\nGrund: " + to_qt(database.reason)
                + "\n\nBitte schließen Sie andere Programme, die die Datei benutzen, und prüfen Sie "
                  "Schreibrechte und freien Platz. Danach lässt sich wieder speichern.",
            window);
    else if (!is_usable)
        notify_error("Datenbank",
            "Die Datenbank kann nicht gelesen werden. Ihre Dokumente und Stammdaten fehlen deshalb in der "
            "Anzeige.\n\nDatei: "
                + to_qt(database.db_path) + "\nGrund: " + to_qt(state->repository_problem)
                + "\n\nBitte stellen Sie eine Datensicherung wieder her, bevor Sie weiterarbeiten.",
            window);
}

// The function keeps a reference to `mode` and must not outlive it. The store is fetched after the
// reconnect, so that it belongs to the new connection.
BindAnew binding_of(ModeControl& mode)
{
    return [&mode] {
        mode.reconnect();
        return mode.backends().repositories().sales_repo();
    };
}

// Until it is applied or given up, nothing can be saved.
void tell_failed_restore(QWidget* window, RuntimeBackends& backends)
{
    if (database::restore_is_pending()
        && notify_confirm("Wiederherstellung fehlgeschlagen",
            "Die vorgemerkte Datensicherung konnte nicht übernommen werden. Ihre Datenbank ist "
            "unverändert.\n\n"
            "Vielleicht fehlt die Sicherung, ist beschädigt, oder der Platz auf dem Datenträger reicht "
            "nicht. Solange die Wiederherstellung aussteht, kann nichts gespeichert werden.",
            window,
            {NoticeKind::warning, "Aufgeben und weiterarbeiten", "Beim nächsten Start erneut versuchen"})) {
        database::abandon_restore();
        // Once the restore is given up, the present database stays in use and is bound to its
        // copies. This is done only for a local store that works on the database, not for a shared
        // one.
        if (const auto repository = backends.repositories().sales_repo();
            repository && repository->use_db() && !repository->shared_mode())
            sales::bind_to_copies(*repository);
    }
}

// An empty database looks like a first start, and the first new invoice would hide the old ones.
void offer_lost_data(QWidget* window, ModeControl& mode)
{
    const auto repository = mode.backends().repositories().sales_repo();
    // While a restore is pending nothing is offered: it would replace the database, and with it
    // whatever had been taken over here.
    if (!repository || repository->read_only() || database::restore_is_pending())
        return;
    const auto backup = sales::find_backup_of_lost_database(*repository);
    // Without a backup, or when the user declines it, the copies are offered instead. After a yes
    // they are not offered here, because restore_local_database does that itself once it is done.
    if (!backup.empty()
        && notify_confirm("Datenbank leer",
            "Die Datenbank enthält keine Dokumente und Kunden mehr. Ihre Datei wurde wahrscheinlich gelöscht "
            "oder ersetzt.\n\nDie neueste Datensicherung ist: "
                + to_qt(backup.filename()) + "\n\nSoll sie wiederhergestellt werden?",
            window, {NoticeKind::warning, "Wiederherstellen", "Nicht jetzt"}))
        restore_local_database(window, backup, binding_of(mode));
    else if (offer_newer_copies(window, *repository))
        mode.reconnect();
}

// What stayed behind when an older database was taken over.
void tell_merge_losses(QWidget* window)
{
    constexpr size_t NAMED = 12;
    auto [source, names] = database::read_merge_losses();
    if (names.empty())
        return;
    // Of 15 names 3 are cut off and 12 stay; of 5 none is cut. Taking the smaller number first
    // keeps the unsigned subtraction from going below zero.
    const auto others = names.size() - std::min(names.size(), NAMED);
    names.resize(names.size() - others);
    notify_warning("Ältere Datenbank übernommen",
        "Einiges wurde nicht übernommen: was hier schon unter derselben Nummer oder demselben Namen steht, "
        "und was sich nicht zusammenführen lässt.\n\n"
            + to_qt(join(names, "\n")) + (others > 0 ? QString("\nund %1 weitere").arg(others) : QString())
            + "\n\nDie ältere Datenbank ist unverändert:\n" + to_qt(source),
        window);
    // Comes after the message, so that the list is still there if the program ends before it was
    // shown.
    database::forget_merge_losses();
}

void tell_refused_merge(QWidget* window)
{
    const auto older = database::read_refused_merge();
    if (older.empty())
        return;
    notify_warning("Ältere Datenbank",
        "Die Datenbank der früheren Installation konnte nicht übernommen werden. Vermutlich ist sie "
        "beschädigt, oder der Platz auf dem Datenträger reicht nicht.\n\nDatei: "
            + to_qt(older)
            + "\n\nIhre jetzigen Daten betrifft das nicht, und Sie können weiterarbeiten. Haben Sie eine "
              "Sicherung der älteren Datenbank, legen Sie sie an deren Stelle: Orvedo versucht es bei jedem "
              "Start erneut.",
        window);
    // Drops only the note that was just shown. The takeover is tried again at each start, and a
    // new failure can be told again.
    database::forget_refused_merge();
}

void tell_conflicts(QWidget* window, RuntimeBackends& backends)
{
    const auto repository = backends.repositories().sales_repo();
    if (!repository)
        return;
    // Each refused document gets its own dialog, because reason and place of the kept version
    // differ. Nothing is cleared here: what the backend still reports at the next start is shown
    // again.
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
        // Written before the answer is given: if this throws, the function does not return true.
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

// False only when the user chooses to quit. The dialog has no parent, as this is decided before
// the database is opened.
bool may_open_database(const std::shared_future<void>& appdata)
{
    // Looks before waiting, so that a start without a refused database is not held up. The look is
    // repeated after the wait, when the first answer may be out of date.
    if (database::find_refused_first_database().empty())
        return true;
    appdata.wait(); // it may be about to be taken over
    const auto refused = database::find_refused_first_database();
    if (refused.empty())
        return true;
    if (!notify_confirm("Ältere Datenbank",
            "Die Datenbank der früheren Installation kann nicht übernommen werden. Sie ist beschädigt, oder "
            "der Platz auf dem Datenträger reicht nicht.\n\nDatei: "
                + to_qt(refused)
                + "\n\nOhne sie beginnt Orvedo mit einer leeren Datenbank. Die ältere bleibt unverändert. "
                  "Haben Sie eine Sicherung von ihr, stellen Sie sie danach in den Einstellungen wieder her.",
            nullptr, {NoticeKind::warning, "Ohne sie beginnen", "Beenden"}))
        return false;
    // The decision has to stand before the folders and the database are prepared anew; otherwise
    // the preparation would meet the same refused database.
    database::begin_without_first_database();
    StartupCheck::prepare();
    return true;
}

// True means that the user was told, whether or not he restored a backup, so that the caller can
// keep back its own message.
bool tell_damaged_database(QWidget* window, ModeControl& mode, StartupCheck& check)
{
    // The mode has to be tested first: take_damage waits for the check and is true only once, and
    // that must not be used up in a mode where the message is not shown.
    if (current_operating_mode(*mode.mode()) != LOCAL_SINGLE || !check.take_damage())
        return false;
    std::filesystem::path backup;
    run_with_progress(
        window, "Eine Datensicherung wird gesucht …", [&] { backup = database::find_good_backup(); });
    const auto damaged
        = "Die Datenbank ist beschädigt. Dokumente können in der Anzeige fehlen, und Speichern kann "
          "misslingen.\n\nDatei: "
        + to_qt(get_db_path());
    // Without a good backup only the folder that was searched is named. Otherwise the restore is
    // offered, with the time of the backup or, where that is not known, its file name.
    if (backup.empty())
        notify_error("Datenbank beschädigt",
            damaged + "\n\nIn diesem Ordner liegt keine unbeschädigte Datensicherung:\n"
                + to_qt(get_db_backup_dir())
                + "\n\nHaben Sie eine an anderer Stelle, stellen Sie sie in den Einstellungen mit „DB "
                  "wiederherstellen“ wieder her.",
            window);
    else if (notify_confirm("Datenbank beschädigt",
                 damaged + "\n\nDie letzte unbeschädigte Datensicherung ist vom "
                     + to_qt(text_or(database::backup_time(backup), from_path(backup.filename())))
                     + ". Soll sie jetzt wiederhergestellt werden? Die beschädigte Datei bleibt erhalten.",
                 window, {NoticeKind::error, "Jetzt wiederherstellen", "Nicht jetzt"}))
        restore_local_database(window, backup, binding_of(mode));
    return true;
}

bool ask_startup_questions(QWidget* window, ModeControl& mode, StartupCheck& check,
    const std::string& settings_problem, const std::function<void(const QString&)>& open_folder)
{
    // Becomes false only when the licence is declined. A question that fails, or is skipped
    // because the window is gone, leaves it true.
    bool accepted = true;
    // The order matters: a failed restore is settled first, because offer_lost_data does nothing
    // while one is pending, and the state of the database is cleared up before the login. Each
    // entry fetches the backends only when its turn comes, so it sees a connection that an earlier
    // one has renewed.
    const std::function<void()> questions[] = {
        [&] {
            if (!settings_problem.empty())
                notify_warning("Einstellungen",
                    to_qt(settings_problem)
                        + "\n\nDieser Arbeitsplatz arbeitet jetzt mit den Vorgaben auf seiner lokalen "
                          "Datenbank.",
                    window);
        },
        [&] { tell_failed_restore(window, mode.backends()); },
        [&] { tell_unusable_database(window, mode, check); },
        [&] { tell_merge_losses(window); },
        [&] { tell_refused_merge(window); },
        [&] { offer_lost_data(window, mode); },
        [&] { tell_conflicts(window, mode.backends()); },
        [&] { mode.show_startup_block(window, open_folder); },
        [&] { mode.start_login(); },
        [&] { offer_shortcuts_once(window); },
        [&] { accepted = accept_licence(window); },
    };
    // A dialog runs an event loop of its own, in which the window may be closed or destroyed. The
    // pointer then turns null, and the remaining questions are skipped instead of reaching for a
    // window that is gone.
    const QPointer<QWidget> alive(window);
    for (const auto& ask : questions)
        if (alive && alive->isVisible())
            guarded("startup_question", ask)(); // one that fails must not keep the login from coming
    return accepted;
}

}
