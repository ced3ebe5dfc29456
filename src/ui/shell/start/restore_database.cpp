/*
 * Replaces the local database by a backup and leads the user through it. The file work runs under
 * a progress window and is tried a second time, with a damaged backup allowed, only if he agrees.
 * There are three ends: it failed, it is queued for the next start, or it is done; only the last
 * connects the program anew and looks for newer documents.
 */
#include "ui/shell/start/restore_database.h"

#include "database/upkeep/admin.h"
#include "sales/store/lost_database.h"
#include "ui/shell/start/newer_copies.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

database::DbAdminResult restore(QWidget* parent, const std::filesystem::path& source, std::mutex* readers)
{
    database::DbAdminResult result;
    const auto run = [&](database::DamagedCopy damaged) {
        run_with_progress(parent, "Datenbank wird wiederhergestellt …", [&] {
            // Without `readers` the lock is empty and holds nothing. Otherwise it is kept until
            // the copies are released too.
            const auto lock = readers ? std::unique_lock(*readers) : std::unique_lock<std::mutex>();
            result = database::restore_db(source, damaged);
            if (!result.ok)
                return;
            // A queued restore has not reached its place yet, so the staged file stands for the
            // restored one.
            sales::release_copies_of(
                result.backup_path, result.restart_required ? result.staged_path : result.restored_to);
        });
    };
    run(database::DamagedCopy::refuse);
    // A second run overwrites `result`; if the user declines, the first error is kept and
    // reported.
    if (!result.ok && result.damage_may_be_accepted
        && notify_confirm("DB wiederherstellen",
            to_qt(result.error)
                + "\n\nDie jetzige Datenbank ist ebenfalls unbrauchbar. Trotzdem wiederherstellen, was "
                  "lesbar ist?",
            parent))
        run(database::DamagedCopy::accept);
    return result;
}

}

void restore_local_database(
    QWidget* parent, const std::filesystem::path& source, const BindAnew& bind_anew, std::mutex* readers)
{
    const auto result = restore(parent, source, readers);
    if (!result.ok)
        return notify_error("Fehler", "Restore fehlgeschlagen:\n" + to_qt(result.error), parent);
    if (result.restart_required)
        return notify_warning("Neustart erforderlich",
            "Die Datenbank ist aktuell gesperrt.\nDer Restore wurde vorgemerkt und wird beim nächsten Start "
            "angewendet.\nBitte starten Sie die App neu.",
            parent);
    auto repository = bind_anew();
    notify_info("Restore abgeschlossen",
        "Datenbank wurde wiederhergestellt."
            + (result.backup_path.empty()
                    ? QString()
                    : "\n\nDer vorherige Stand liegt hier:\n" + to_qt(result.backup_path)),
        parent);
    // The first connection was needed to compare the documents; a second follows because the
    // takeover may have changed the database.
    if (repository && offer_newer_copies(parent, *repository))
        bind_anew();
}

}
