/*
 * Builds two settings cards, one for the look of PDFs and one for the theme of the program, and
 * hands PDF choices that are not yet stored to the application. The PDF card takes its inputs from
 * SettingsFields, which ties them to the form of the record; publish_pdf_choices later reads that
 * same form and passes on what the record reports as changed. The theme card goes past the form
 * and writes straight to the settings store.
 */
#include "ui/settings/pdf_cards.h"

#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/settings/settings_fields.h"
#include "ui/settings/theme_editor.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int CHOICE_WIDTH = 160;

// The field is both source and target: its text gives the starting colour, and the picked one goes
// back into it as text, so whatever listens to the field hears of a pick just as it hears of
// typing.
void pick_color(QLineEdit* field)
{
    const auto typed = field->text().trimmed();
    // Half-typed text such as "#12" is no usable colour, so the dialog then starts from the
    // fallback.
    const QColor start(is_hex_color(from_qt(typed)) ? typed : "#70BFCB");
    const auto picked = QColorDialog::getColor(start, field->window(), "Akzentfarbe wählen");
    // A cancelled dialog returns an invalid colour; without this check its name would overwrite
    // what the user had typed.
    if (picked.isValid())
        field->setText(picked.name());
}

QWidget* make_accent_row(QLineEdit* accent)
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    auto* choose = make_icon_button("choose_accent", "…", "Akzentfarbe wählen", Tone::quiet);
    // With the field as context object, Qt drops the connection when the field is destroyed, so
    // the captured pointer isn't used after that.
    QObject::connect(
        choose, &QPushButton::clicked, accent, guarded("settings.accent", [accent] { pick_color(accent); }));
    row->addWidget(accent);
    row->addWidget(make_swatch(accent));
    row->addWidget(choose);
    row->addStretch();
    return box;
}

void store_theme(const QString& theme_id, QWidget* parent)
{
    try {
        const auto id = from_qt(theme_id);
        // Both keys get the same id in one call, so that a reader of either one finds the same
        // theme.
        SettingsStore(get_config_path())
            .set_settings({{std::string(settings::THEME_ID.path), id}, {LEGACY_SCENE_KEY, id}});
        notify_info("Theme gespeichert",
            "Theme-Auswahl wurde gespeichert.\nBitte die Anwendung neu starten, um das Theme anzuwenden.",
            parent);
    } catch (const std::exception& error) {
        notify_error(
            "Fehler", QString("Theme konnte nicht gespeichert werden:\n") + reason_of(error), parent);
    }
}

}

Card* make_pdf_card(SettingsFields& fields, AppContext& app)
{
    auto* card = new Card("PDF & Darstellung");
    auto* language = fields.choice("pdf.language", {"DE", "EN"});
    auto* theme = fields.choice("pdf.theme", {"Custom"});
    for (auto* box : {language, theme})
        box->setMinimumWidth(CHOICE_WIDTH);
    auto* edit_theme = make_button("edit_pdf_theme", "Theme anpassen …");
    QObject::connect(edit_theme, &QPushButton::clicked, card, guarded("settings.edit_theme", [&fields, card] {
        // Starts from the accent in the form, which may be an edit not stored yet. An empty result
        // leaves form and record untouched.
        const auto accent = edit_pdf_theme(fields.record().form().accent, card);
        if (!accent)
            return;
        // It is one colour in both places, and stored with the others.
        fields.record().form().accent = *accent;
        // Marks just the accent as stored, so other pending edits on the page keep counting as
        // changes. The form has to hold the new colour before show_record, which fills the widgets
        // from it.
        fields.record().mark_stored(
            {.file = {{std::string(settings::PDF_ACCENT.path), *accent}}, .table = {}});
        fields.show_record();
    }));
    // The button belongs to "Custom" alone. The box starts with that one code, so the button is
    // rightly visible at first; show_record can add another stored code, and the text change that
    // follows its selection hides the button.
    const auto offer = [edit_theme, theme] { edit_theme->setVisible(theme->currentText() == "Custom"); };
    QObject::connect(theme, &QComboBox::currentTextChanged, edit_theme, offer);
    auto* choices = new FlowLayout(nullptr, GAP_PAGE);
    choices->addWidget(captioned("PDF-Sprache:", language));
    choices->addWidget(captioned("PDF-Theme:", theme));
    choices->addWidget(captioned(" ", edit_theme));
    auto* accent = fields.line("pdf.accent_color", 110);
    accent->setPlaceholderText("#003CFF");
    choices->addWidget(captioned("Accent (HEX):", make_accent_row(accent)));
    card->body()->addLayout(choices);
    card->body()->addWidget(fields.flag("pdf.payment_qr_enabled", "Rechnungs-QR-Code (EPC/SEPA) anzeigen"));
    card->body()->addWidget(
        fields.flag("pdf.default_pdfa_enabled", "PDF standardmäßig als PDF/A erzeugen (Normal-PDFs)"));
    // Qt emits activated only when the user picks an entry, so filling the box from the record
    // does not reach the application through here. The handler keeps a reference to app, which
    // must therefore outlive the card.
    QObject::connect(language, &QComboBox::activated, card,
        guarded(
            "settings.pdf_language", [language, &app] { app.set_pdf_language(language->currentText()); }));
    return card;
}

Card* make_theme_card()
{
    auto* card = new Card("UI-Theme");
    auto* themes = named(new QComboBox, "ui_theme");
    themes->setMinimumWidth(CHOICE_WIDTH);
    themes->addItem("Light", "default");
    themes->addItem("Dark", "dark");
    const auto stored = normalize_theme_id(SettingsStore(get_config_path()).get(settings::THEME_ID));
    // The index follows the order of the addItem calls above: "default" is 0 and "dark" is 1. Any
    // id other than "dark" shows as Light, and a new entry needs its own case here.
    themes->setCurrentIndex(stored == "dark" ? 1 : 0);
    auto* row = new FlowLayout;
    row->addWidget(captioned("UI-Theme:", themes));
    card->body()->addLayout(row);
    // Connected to activated and not to an index change, so that setting the stored choice above
    // does not write it back and announce it as saved.
    QObject::connect(themes, &QComboBox::activated, card,
        guarded("settings.theme", [themes, card] { store_theme(themes->currentData().toString(), card); }));
    return card;
}

void publish_pdf_choices(SettingsFields& fields, AppContext& app)
{
    const auto& record = fields.record();
    const auto& form = record.form();
    auto& choices = app.pdf_choices();
    // Starts from nothing on each call, so a choice that was published earlier and has since been
    // undone or stored does not linger.
    choices = {};
    if (record.is_changed("pdf.theme"))
        choices.theme = form.pdf_theme;
    // A changed accent that is not a valid hex colour stays unset, so a half-typed value doesn't
    // reach the printing code.
    if (record.is_changed("pdf.accent_color") && is_hex_color(trimmed(form.accent)))
        choices.accent = trimmed(form.accent);
    if (record.is_changed("pdf.payment_qr_enabled"))
        choices.payment_qr_enabled = form.payment_qr;
    if (record.is_changed("pdf.default_pdfa_enabled"))
        choices.default_pdfa_enabled = form.pdfa;
}

}
