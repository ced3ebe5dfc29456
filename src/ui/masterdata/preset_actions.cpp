/*
 * Runs the dialogs around saving and deleting a preset and leaves the form itself to the caller's
 * callbacks. Saving turns the name entered into a key for `store`; deleting removes the preset
 * first and then calls `on_removed`. After either, the tab is told that its lists have changed,
 * and then the user gets the message.
 */
#include "ui/masterdata/preset_actions.h"

#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_presets.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/look/qt_text.h"

#include <QComboBox>

namespace orvedo::ui {

void PresetActions::save(const std::function<std::string(const parties::PartyKey& place)>& store) const
{
    tab.attempt(kind + " konnte nicht gespeichert werden:\n", [&] {
        const auto entries = presets.entries();
        QStringList labels;
        for (const auto& entry : entries)
            labels << to_qt(entry.label);
        const auto choice = PresetSaveDialog(kind + " speichern", labels, list->currentText(), &tab).ask();
        if (!choice)
            return;
        // labels and entries run side by side, so a position in one holds for the other: the
        // second label gives entries[1].key with all its parts. A name that is not in the list
        // gives -1, and so a key with the name alone.
        const auto index = labels.indexOf(choice->name);
        const auto name = to_qt(
            store(index < 0 ? parties::PartyKey{.name = from_qt(choice->name)} : entries[size_t(index)].key));
        tab.tell_lists_changed();
        if (choice->overwrite)
            notify_info("Überschrieben", kind + " '" + name + "' wurde aktualisiert.", &tab);
        else
            notify_info("Gespeichert", "Neues " + kind + " '" + name + "' erstellt.", &tab);
    });
}

void PresetActions::remove(const std::function<void()>& on_removed) const
{
    const auto name = list->currentText();
    // Read before the question and the removal, since on_removed may refill the list.
    const auto preset = chosen_party(list);
    if (name.isEmpty()) {
        notify_warning("Hinweis", "Kein Preset geladen.", &tab);
        return;
    }
    if (!notify_confirm("Preset löschen?",
            kind + " '" + name
                + "' wirklich aus Presets löschen?\n\nHinweis: Daten in der Datenbank bleiben erhalten!",
            &tab, {.loses_data = true}))
        return;
    tab.attempt("Preset konnte nicht gelöscht werden:\n", [&] {
        // With false the preset was not in the file, so form and list stay as they are.
        if (!presets.remove(preset)) {
            notify_info("Hinweis", "Preset '" + name + "' nicht gefunden.", &tab);
            return;
        }
        on_removed();
        tab.tell_lists_changed();
        notify_info("Gelöscht", kind + " '" + name + "' aus Presets entfernt.", &tab);
    });
}

}
