/*
 * Settles whether the program may end while this workstation can write to the shared database. The
 * mode alone decides whether there is anything to ask; only after consent is the right released
 * through the actions. A failed release leads to a second question, so a broken database does not
 * hold the user in the program.
 */
#include "ui/shell/close_questions.h"

#include "foundation/text.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

// Turns an exception into a result that is not ok and carries its text, so confirm_write_release
// has one path for both kinds of failure.
WriteRelease release(MultiUserActions& actions)
{
    try {
        return actions.release_write_access();
    } catch (const std::exception& e) {
        return {false, e.what()};
    }
}

}

bool holds_shared_write_access(const RuntimeMode& mode)
{
    return is_shared_live(current_operating_mode(mode)) && mode.shared_db_enabled
        && !mode.shared_db_read_only;
}

QString write_release_question(const RuntimeMode& mode)
{
    return "Sie beenden Orvedo mit aktiven Schreibrechten im Shared-Live-Modus.\n\n"
           "Sollen die Schreibrechte jetzt zurückgegeben werden, bevor die Anwendung beendet wird? Ein "
           "Kollege kann dann schreiben.\n\nShared-DB: "
        + to_qt(trimmed(mode.shared_db_path));
}

bool confirm_write_release(const RuntimeMode& mode, MultiUserActions& actions, QWidget* window)
{
    // Out of reach it cannot be given back; this user's next request takes it up again.
    if (!holds_shared_write_access(mode) || !mode.shared_db_answers)
        return true;
    if (!notify_confirm("Schreibrechte zurückgeben?", write_release_question(mode), window,
            {.ok_text = "Zurückgeben und beenden", .cancel_text = "Nicht beenden"}))
        return false;
    const auto released = release(actions);
    // The second question appears only when the release failed; confirming it ends the program
    // with the right not given back.
    return released.ok
        || notify_confirm("Rückgabe fehlgeschlagen",
            "Die Schreibrechte konnten nicht sicher zurückgegeben werden.\n\nFehler: "
                + (released.message.isEmpty() ? "unbekannt" : released.message) + "\n\nTrotzdem beenden?",
            window, {.loses_data = true});
}

}
