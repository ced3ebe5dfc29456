#include "ui/shell/close_questions.h"

#include "foundation/text.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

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
    std::vector<std::string> details;
    if (!mode.shared_db_lock_info.empty())
        details.push_back("Aktueller Lock-Inhaber: " + format_lock_owner(mode.shared_db_lock_info));
    if (const auto path = trimmed(mode.shared_db_path); !path.empty())
        details.push_back("Shared-DB: " + path);
    return "Sie beenden Orvedo mit aktiven Schreibrechten im Shared-Live-Modus.\n\n"
           "Sollen die Schreibrechte jetzt zurückgegeben werden, bevor die Anwendung beendet wird?\n\n"
           "Empfohlen: Ja (verhindert verwaiste Lockouts für andere Nutzer)."
        + to_qt(details.empty() ? "" : "\n\n" + join(details, "\n"));
}

bool confirm_write_release(const RuntimeMode& mode, MultiUserActions& actions, QWidget* window)
{
    if (!holds_shared_write_access(mode))
        return true;
    if (!notify_confirm("Schreibrechte zurückgeben?", write_release_question(mode), window))
        return false;
    const auto released = release(actions);
    return released.ok
        || notify_confirm("Rückgabe fehlgeschlagen",
            "Die Schreibrechte konnten nicht sicher zurückgegeben werden.\n\nFehler: "
                + (released.message.isEmpty() ? "unbekannt" : released.message) + "\n\nTrotzdem beenden?",
            window, {.loses_data = true});
}

}
