#include "ui/editor/presets.h"

#include "foundation/legacy/core_files.h"
#include "foundation/log.h"
#include "sales/document/lifecycle.h"
#include "sales/files/picked_files.h"
#include "sales/form/form_presets.h"
#include "sales/form/preset_files.h"
#include "sales/parties/change/draft_parties.h"
#include "sales/parties/present_parties.h"
#include "ui/editor/document_number.h"
#include "ui/editor/save.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

sales::PresetFolder form_presets(const ShownDocument& shown)
{
    const auto& type = shown.record().current_doc_type; // the page may still show the document before
    if (type == sales::DocumentType::OFFER)
        return sales::PresetFolder(get_preset_dir(PresetKind::offer));
    return sales::PresetFolder(
        get_preset_dir(type == sales::DocumentType::OC ? PresetKind::oc : PresetKind::invoice));
}

sales::PresetFolder positions_presets()
{
    return sales::PresetFolder(get_preset_dir(PresetKind::positions));
}

QStringList names_in(const sales::PresetFolder& folder, bool with_hidden = false)
{
    QStringList names;
    for (const auto& name : folder.names(with_hidden))
        names << to_qt(name);
    return names;
}

// Nothing when the file is missing or damaged; the user has been told.
std::optional<Json> read(const sales::PresetFolder& folder, const QString& name, QWidget* parent)
{
    auto file = folder.read(from_qt(name));
    if (file.ok())
        return std::move(file.value);
    const auto path = to_qt(folder.path()) + '/' + name + ".json";
    if (file.status == JsonFile::Status::missing)
        notify_warning("Preset nicht gefunden", "Die Datei " + path + " existiert nicht.", parent);
    else
        notify_error("Fehler", "Preset konnte nicht geladen werden:\n" + to_qt(file.error), parent);
    return {};
}

bool may_replace_contents(ShownDocument& shown, const QString& preset)
{
    const bool is_new = shown.form().current_doc_id.empty() && !shown.has_unsaved_changes()
        && customer_key(shown.parties()).empty();
    if (is_new
        || notify_confirm("Preset laden?",
            "Das Preset „" + preset + "“ ersetzt Kunde, Texte, Anhänge und andere Angaben des Dokuments.",
            shown.window(), {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true}))
        return true;
    shown.refresh_lists(); // the list shows no choice again
    return false;
}

std::optional<Json> read_positions(const QString& name, QWidget* parent)
{
    auto file = positions_presets().read(from_qt(name));
    if (file.ok())
        return std::move(file.value);
    const auto preset = "Positions-Preset '" + name + "' ";
    notify_error("Fehler",
        file.status == JsonFile::Status::missing
            ? preset + "wurde nicht gefunden."
            : preset + "konnte nicht geladen werden:\n" + to_qt(file.error),
        parent);
    return {};
}

struct PresetQuestion {
    QString title;
    QString former_name;
    QString failure;
};

// Answers the name under which it was saved; empty when it was not.
QString ask_and_write(const sales::PresetFolder& folder, const PresetQuestion& question, const Json& preset,
    ShownDocument& shown)
{
    const auto choice
        = PresetSaveDialog(question.title, names_in(folder, true), question.former_name, shown.window())
              .ask();
    if (!choice)
        return {};
    try {
        folder.write(from_qt(choice->name), preset);
        sales::keep_picked_files(preset);
        shown.app().notify(choice->overwrite ? "Preset '" + choice->name + "' wurde aktualisiert."
                                             : "Neues Preset '" + choice->name + "' erstellt.",
            Notice::ok);
        shown.refresh_lists();
        return choice->name;
    } catch (const std::exception& error) {
        LOG.error("Preset nicht gespeichert: {}", error.what());
        notify_error("Fehler", question.failure + reason_of(error), shown.window());
        return {};
    }
}

}

QStringList preset_names(const ShownDocument& shown)
{
    return names_in(form_presets(shown));
}

void load_preset(ShownDocument& shown, const QString& name)
{
    if (name.isEmpty() || name == NO_PRESET)
        return;
    const auto preset = read(form_presets(shown), name, shown.window());
    if (!preset || !may_replace_contents(shown, name))
        return;
    auto form = shown.form();
    auto parties = shown.parties();
    try {
        sales::load_preset(shown.app().repositories().repo().get(), *preset, form, parties);
    } catch (const std::exception& error) {
        notify_error(
            "Fehler", QString("Preset konnte nicht geladen werden:\n") + reason_of(error), shown.window());
        return;
    }
    shown.set_parties(parties, ChangedBy::program);
    shown.replace_form(std::move(form));
    shown.named_invoice_changed(); // or the way in which it is corrected
    renew_proposed_number(shown);
    shown.app().notify("Preset '" + name + "' wurde geladen.", Notice::ok);
}

void save_preset(ShownDocument& shown)
{
    if (!take_in_fields(shown))
        return;
    const auto& form = shown.form();
    const auto name = ask_and_write(form_presets(shown),
        {to_qt(form.current_doc_type) + "-Preset speichern", to_qt(form.preset_name),
            "Preset konnte nicht gespeichert werden:\n"},
        sales::collect_preset_data(form, shown.parties()), shown);
    if (!name.isEmpty())
        shown.change_form(
            [&](sales::EditorForm& changed) { changed.preset_name = from_qt(name); }, ChangedBy::program);
}

QStringList positions_preset_names()
{
    return names_in(positions_presets(), true);
}

void load_positions_preset(ShownDocument& shown, const QString& name)
{
    if (name.isEmpty() || name == NO_PRESET)
        return;
    const auto preset = read_positions(name, shown.window());
    if (!preset)
        return;
    auto rows = sales::rows_of_preset(*preset);
    if (!rows) {
        notify_error("Fehler", "Positions-Preset '" + name + "' enthält keine gültigen Positionsdaten.",
            shown.window());
        return;
    }
    if (sales::has_described_position(shown.form().positions)
        && !notify_confirm("Positionen ersetzen?",
            "Das Preset „" + name + "“ ersetzt die Positionen, die schon eingetragen sind.", shown.window(),
            {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true})) {
        shown.refresh_lists(); // the list shows no choice again
        return;
    }
    shown.change_form([&](sales::EditorForm& form) { form.positions = std::move(*rows); });
}

void save_positions_preset(ShownDocument& shown)
{
    const auto& positions = shown.form().positions;
    if (!sales::has_described_position(positions)) {
        notify_warning("Warnung", "Keine Positionen zum Speichern vorhanden", shown.window());
        return;
    }
    ask_and_write(positions_presets(),
        {"Positions-Preset speichern", {}, "Positions-Preset speichern fehlgeschlagen: "},
        sales::positions_preset(positions), shown);
}

}
