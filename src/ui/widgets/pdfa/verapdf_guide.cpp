/*
 * Asks the user in a loop until a probe finds veraPDF or he cancels. `guide_to_verapdf` leads
 * through the steps, and each probe runs behind a progress display. A chosen path is only stored
 * in the settings; it counts from the next probe, which the user starts himself.
 */
#include "ui/widgets/pdfa/verapdf_guide.h"

#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "pdf/files/verapdf.h"
#include "pdf/files/verapdf_command.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QFileDialog>
#include <algorithm>

namespace orvedo::ui {

namespace {

// How many of the places looked at the warning names, so that it stays short.
constexpr size_t NAMED_LOCATIONS = 5;

pdf::VerapdfProbe look_for_verapdf(QWidget* window)
{
    // Filled from within the callback, so this relies on `run_with_progress` returning only when
    // the work is done.
    pdf::VerapdfProbe probe;
    run_with_progress(window, "veraPDF wird gesucht...",
        [&] { probe = pdf::PdfaValidationService().probe_verapdf(std::chrono::seconds(3)); });
    return probe;
}

QString what_is_missing(const pdf::VerapdfProbe& probe)
{
    return "PDF/A-Validierung erfordert veraPDF.\nOhne Installation ist diese Funktion nicht nutzbar.\n"
           "Orvedo lädt keine Installationsdateien herunter.\n\n"
           "Bitte Download manuell über die offizielle veraPDF-Seite durchführen:\n"
        + to_qt(probe.install_hint_short) + "\n" + to_qt(probe.install_hint_url);
}

void choose_verapdf(QWidget* window)
{
    const auto chosen = QFileDialog::getOpenFileName(window, "veraPDF ausführbare Datei auswählen", {},
        "veraPDF / Java-Artefakte (*.exe *.cmd *.bat *.jar);;Alle Dateien (*)");
    // Closed without a choice, the file dialog gives an empty path, and the stored setting stays
    // as it was.
    if (chosen.isEmpty())
        return;
    try {
        // A failure while normalizing or while storing ends in the same message, and the note of
        // success below is skipped.
        SettingsStore(get_config_path())
            .set(settings::VERAPDF_COMMAND, pdf::normalized_verapdf_command(from_qt(chosen)));
    } catch (const std::exception& error) {
        return notify_error(
            "veraPDF", "Der Pfad konnte nicht gespeichert werden:\n" + reason_of(error), window);
    }
    notify_info(
        "veraPDF Pfad gesetzt", "veraPDF-Pfad wurde gesetzt.\nBitte jetzt „Erneut prüfen“ wählen.", window);
}

void tell_where_it_was_looked_for(const pdf::VerapdfProbe& probe, QWidget* window)
{
    QString text
        = "veraPDF wurde weiterhin nicht gefunden.\nBitte Installation/Pfad prüfen und erneut versuchen.\n\n";
    const auto& locations = probe.checked_locations;
    if (!locations.empty())
        text += "Geprüft:\n";
    // Of eight places five are named; with two the smaller number keeps the loop inside the list.
    for (size_t i = 0; i < std::min(NAMED_LOCATIONS, locations.size()); ++i)
        text += "- " + to_qt(locations[i]) + "\n";
    notify_warning("veraPDF noch nicht gefunden",
        text + "\nDetails siehe Hilfe → E-Rechnung → Voraussetzungen.", window);
}

}

bool guide_to_verapdf(QWidget* window)
{
    // Probed before the first question, so that whoever has veraPDF sees no question at all.
    auto probe = look_for_verapdf(window);
    while (!probe.found) {
        // Yes and no only carry the two labels here: yes sets a path, no probes again.
        const auto answer = notify_question("veraPDF erforderlich", what_is_missing(probe), window,
            {.yes = "Pfad setzen...", .no = "Erneut prüfen"});
        if (answer == Answer::cancel)
            return false;
        if (answer == Answer::yes) {
            choose_verapdf(window);
            // The old probe still says that nothing was found, so the question comes back, and its
            // other button is the one that the note asks for.
            continue;
        }
        probe = look_for_verapdf(window);
        if (!probe.found)
            tell_where_it_was_looked_for(probe, window);
    }
    return true;
}

}
