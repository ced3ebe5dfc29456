#include "ui/editor/presets.h"

#include "foundation/legacy_core.h"
#include "foundation/log.h"
#include "sales/form_presets.h"
#include "sales/lifecycle.h"
#include "sales/preset_files.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/notifications.h"
#include "ui/widgets/qt_text.h"
#include "ui/widgets/save_as_dialogs.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

sales::PresetFolder form_presets(const DocumentEditor& editor)
{
    const auto type = from_qt(editor.current_doc_type());
    if (type == sales::DocumentType::OFFER)
        return sales::PresetFolder(get_preset_dir(PresetKind::offer));
    return sales::PresetFolder(
        get_preset_dir(type == sales::DocumentType::OC ? PresetKind::oc : PresetKind::invoice));
}

sales::PresetFolder positions_presets()
{
    return sales::PresetFolder(get_preset_dir(PresetKind::positions));
}

QStringList names_in(const sales::PresetFolder& folder)
{
    QStringList names;
    for (const auto& name : folder.names())
        names << to_qt(name);
    return names;
}

// Nothing when the file is missing or damaged; the user has been told.
std::optional<Json> read(const sales::PresetFolder& folder, const QString& name, QWidget* parent)
{
    auto file = folder.read(from_qt(name));
    if (file.ok())
        return std::move(file.value);
    notify_warning("Preset nicht geladen", "Das Preset '" + name + "' kann nicht gelesen werden.", parent);
    return {};
}

void ask_and_write(
    const sales::PresetFolder& folder, const QString& title, const Json& preset, DocumentEditor& editor)
{
    const auto choice = PresetSaveDialog(title, names_in(folder), {}, &editor).ask();
    if (!choice)
        return;
    try {
        folder.write(from_qt(choice->name), preset);
        editor.app().notify(choice->overwrite ? "Preset '" + choice->name + "' wurde aktualisiert."
                                              : "Neues Preset '" + choice->name + "' erstellt.",
            Notice::ok);
    } catch (const std::exception& error) {
        LOG.error("Preset nicht gespeichert: {}", error.what());
        notify_error("Fehler", QString("Preset konnte nicht gespeichert werden:\n") + error.what(), &editor);
    }
    editor.refresh_lists();
}

}

QStringList preset_names(const DocumentEditor& editor)
{
    return names_in(form_presets(editor));
}

void load_preset(DocumentEditor& editor, const QString& name)
{
    if (name.isEmpty() || name == NO_PRESET)
        return;
    const auto preset = read(form_presets(editor), name, &editor);
    if (!preset)
        return;
    auto form = editor.form();
    auto parties = editor.parties();
    try {
        sales::load_preset_data(*preset, form, parties);
    } catch (const std::exception& error) {
        notify_error("Fehler", QString("Preset konnte nicht geladen werden:\n") + error.what(), &editor);
        return;
    }
    editor.set_parties(parties);
    editor.change_form([&](sales::EditorForm& changed) { changed = std::move(form); });
    editor.app().notify("Preset '" + name + "' wurde geladen.", Notice::ok);
}

void save_preset(DocumentEditor& editor)
{
    ask_and_write(form_presets(editor), "Preset speichern",
        sales::collect_preset_data(editor.form(), editor.parties()), editor);
}

QStringList positions_preset_names()
{
    return names_in(positions_presets());
}

void load_positions_preset(DocumentEditor& editor, const QString& name)
{
    if (name.isEmpty() || name == NO_PRESET)
        return;
    const auto preset = read(positions_presets(), name, &editor);
    if (!preset)
        return;
    auto rows = sales::rows_of_preset(*preset);
    if (!rows) {
        notify_warning(
            "Preset nicht geladen", "Das Preset '" + name + "' enthält keine Positionen.", &editor);
        return;
    }
    editor.change_form([&](sales::EditorForm& form) { form.positions = std::move(*rows); });
}

void save_positions_preset(DocumentEditor& editor)
{
    ask_and_write(positions_presets(), "Positionen speichern",
        sales::positions_preset(editor.form().positions), editor);
}

}
