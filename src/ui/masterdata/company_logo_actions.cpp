/*
 * Builds the logo row of the company form and lets the user choose, show or remove the logo.
 * Choosing copies the picture with store_logo first and only then hands the new path to set_logo;
 * removing hands it an empty path and leaves the file alone. set_logo brings the path to the
 * database, the presets and the forms, and its answer decides whether the message adds that the
 * database does not have it yet.
 */
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/desktop.h"
#include "ui/masterdata/company_actions.h"
#include "ui/masterdata/company_logo.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/masterdata/party_sections.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr const char* NOT_STORED
    = "\n\nIn der Datenbank steht das noch nicht, weil Sie dort gerade nicht schreiben dürfen.";

}

void CompanyActions::build_logo_row()
{
    auto* column = add_company_sections(*panel_, forms_.company);
    // Nobody types a path here: the buttons write it through set_logo, and the binding shows it.
    auto* logo = named(new QLineEdit, "f_logo_path");
    logo->setReadOnly(true);
    panel_->binding().bind(logo, forms_.company.logo_path);
    auto* field = new QWidget;
    auto* row = new QHBoxLayout(field);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_ROW);
    row->addWidget(logo, 1);
    const std::tuple<const char*, const char*, const char*, Tone, void (CompanyActions::*)()> actions[] = {
        {"choose_logo", "📁", "Logo auswählen oder zeigen", Tone::normal, &CompanyActions::choose_logo},
        {"remove_logo", "🗑️", "Logo entfernen", Tone::warning, &CompanyActions::remove_logo},
    };
    for (const auto& [name, symbol, description, tone, action] : actions) {
        auto* button = make_icon_button(name, symbol, description, tone);
        QObject::connect(
            button, &QPushButton::clicked, panel_, guarded(name, [this, action] { (this->*action)(); }));
        row->addWidget(button);
    }
    column->add("Logo:", field);
}

void CompanyActions::choose_logo()
{
    // While the logo's file exists, the button only shows it in its folder. Another picture can be
    // chosen once the reference is removed or the file is gone.
    if (const auto file = find_logo_file(forms_.company.logo_path)) {
        platform::show_in_folder(*file);
        return;
    }
    const auto picture = QFileDialog::getOpenFileName(&tab_, "Firmenlogo auswählen", {},
        "Bild-Dateien (*.png *.jpg *.jpeg *.gif *.bmp);;Alle Dateien (*.*)");
    if (picture.isEmpty())
        return;
    // The name becomes part of the file name. The chosen preset goes before the name in the form,
    // which may be half typed.
    const auto chosen = from_qt(preset_list_->currentText());
    const auto company = chosen.empty() ? trimmed(forms_.company.name) : chosen;
    if (company.empty()) {
        notify_warning("Hinweis", "Bitte erst Firmenprofil laden oder Namen eingeben.", &tab_);
        return;
    }
    tab_.attempt("Logo konnte nicht gespeichert werden:\n", [&] {
        // Throws when the copy fails, so no profile gets a path without a picture.
        const auto logo = store_logo(path_from_qt(picture), company);
        const bool is_stored = set_logo(logo);
        notify_info("Erfolg",
            "Logo gespeichert:\n" + to_qt(get_data_dir() / to_path(logo)) + (is_stored ? "" : NOT_STORED),
            &tab_);
    });
}

void CompanyActions::remove_logo()
{
    if (!notify_confirm("Logo entfernen?", "Logo-Referenz wirklich entfernen?\n(Datei bleibt erhalten)",
            &tab_, {.loses_data = true}))
        return;
    tab_.attempt("Fehler beim Entfernen:\n", [this] {
        const bool is_stored = set_logo({});
        notify_info(
            "Entfernt", QString("Logo-Referenz wurde entfernt.") + (is_stored ? "" : NOT_STORED), &tab_);
    });
}

// In the form, the open document, the presets and the database: that field alone. False when the database
// knows the company and may not be written.
bool CompanyActions::set_logo(const std::string& logo_path)
{
    const auto& filled = forms_.filled_company;
    // Looked up by profile id and by the name the database had, not by the one typed since.
    auto stored = find_stored({{}, forms_.active_company_profile_id, trimmed(filled.database.name), {}});
    const bool may_write = tab_.app().may_write();
    if (stored && may_write) {
        stored->logo_path = logo_path;
        parties::Companies(*tab_.store()).upsert_company(*stored);
    }
    // Differs from the filled preset in the logo alone, so other typed fields do not slip into the
    // presets. It has to happen before change_forms, which sets the new path in the filled state
    // as well.
    auto with_logo = filled.presets;
    with_logo.logo_path = logo_path;
    update_presets(with_logo.name, filled.presets, with_logo);
    tab_.change_forms(
        [&](sales::PartyForms& forms) {
            forms.company.logo_path = forms.filled_company.presets.logo_path = logo_path;
            // Without the right to write, the filled database state keeps the old path, as the
            // database itself does.
            if (may_write)
                forms.filled_company.database.logo_path = logo_path;
        },
        is_beside() ? ChangedBy::program : ChangedBy::user);
    if (!is_beside())
        tab_.tell_neighbours([](PartyConsumer& tab) { tab.on_company_logo_changed(); });
    // A company the database does not know counts as done: there was nothing to write.
    return !stored || may_write;
}

}
