/*
 * Lays out two foldable cards, one for general defaults and one for the dunning stages. The fields
 * come from SettingsFields under the path of their setting; the code here adds captions, widths
 * and accessible names and neither reads nor writes a settings file itself. Its one action is the
 * folder picker, which puts the chosen path into the text line.
 */
#include "ui/settings/general_cards.h"

#include "finance/dunning/dunning_rules.h"
#include "foundation/safe_path.h"
#include "ui/settings/settings_fields.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int FIELD_HEIGHT = 28;

// The dialog starts in the typed folder if there is one, or else at what "~" expands to. A
// cancelled dialog returns an empty string, and the field then keeps its text.
void choose_folder(QLineEdit* field)
{
    std::error_code error;
    const auto typed = expand_path(from_qt(field->text().trimmed()));
    // With the error code, is_directory answers false for a path it can't look at instead of
    // throwing, so a bad entry only changes where the dialog starts.
    const auto start = std::filesystem::is_directory(typed, error) ? typed : expand_path("~");
    const auto chosen
        = QFileDialog::getExistingDirectory(field->window(), "Standard-Speicherort wählen", to_qt(start));
    if (!chosen.isEmpty())
        field->setText(chosen);
}

// Ties the caption to its field for keyboard and screen reader. The accessible name is the caption
// without colons: "Standard-Speicherort:" becomes "Standard-Speicherort". The removal works in
// place, hence the copy of the caption.
QLabel* caption_of(const QString& caption, QWidget* field)
{
    auto* label = make_label(caption, TextRole::muted);
    label->setBuddy(field);
    field->setAccessibleName(QString(caption).remove(':'));
    return label;
}

}

Card* make_general_card(SettingsFields& fields)
{
    auto* card = new Card("Allgemeine Einstellungen");
    card->make_foldable("settings.general");
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(GAP_PAGE);
    grid->setVerticalSpacing(GAP);
    // The column of the fields takes the spare width, and the captions keep theirs.
    grid->setColumnStretch(1, 1);

    auto* days = fields.line("due_days", 72);
    auto* first = new FlowLayout(nullptr, GAP_PAGE);
    first->addWidget(days);
    first->addWidget(fields.flag("use_default_intro", "Standardtexte verwenden"));
    first->addWidget(fields.flag("use_default_payment", "Standard-Vorbefüllung"));
    grid->addWidget(caption_of("Zahlungsziel (Tage):", days), 0, 0);
    grid->addLayout(first, 0, 1);

    auto* folder = fields.line("default_export_dir");
    auto* choose = make_icon_button("choose_export_folder", "…", "Standard-Speicherort wählen");
    // The field is the context of the connection, so the slot can't run once the field it writes
    // to is gone.
    QObject::connect(choose, &QPushButton::clicked, folder,
        guarded("settings.export_folder", [folder] { choose_folder(folder); }));
    auto* second = new QHBoxLayout;
    second->setSpacing(GAP);
    second->addWidget(folder);
    second->addWidget(choose);
    grid->addWidget(caption_of("Standard-Speicherort:", folder), 1, 0);
    grid->addLayout(second, 1, 1);
    card->body()->addLayout(grid);
    return card;
}

// Row 0 of the grid holds the headings, so the number of a stage is also its grid row. A further
// column has to be added to heads, to row and to the limit of both column loops.
Card* make_dunning_card(SettingsFields& fields)
{
    auto* card = new Card("Mahnwesen-Standards");
    card->make_foldable("settings.dunning", false);
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(GAP_CARD);
    grid->setVerticalSpacing(GAP);
    // The two text columns share the width that the others leave, three parts to two: of 500
    // pixels about 300 go to the introduction and 200 to the closing text.
    grid->setColumnStretch(3, 3);
    grid->setColumnStretch(4, 2);
    const char* heads[]
        = {"Stufe", "Mahngebühr (EUR)", "Fristtage", "Standard-Einleitung", "Standard-Schlusstext"};
    for (int column = 0; column < 5; ++column)
        grid->addWidget(make_label(heads[column], TextRole::heading), 0, column,
            column == 1 || column == 2 ? Qt::AlignRight : Qt::AlignLeft);
    for (int stage = 1; stage <= finance::OWN_STAGES; ++stage) {
        const auto number = std::to_string(stage);
        const auto name = "Stufe " + QString::number(stage);
        // For stage 2 the key "fee_stage" gives "dunning.defaults.dunning_fee_stage2". The inner
        // brackets are needed: they make a std::string first, whereas a literal and a const char*
        // can't be added.
        const auto place = [&](const char* key) { return "dunning.defaults.dunning_" + (key + number); };
        auto* label = make_label(name);
        // The cells are aligned at the top and the paragraphs may be taller than one line. The
        // fixed height centres the label's text within one line's height and not within the whole
        // row.
        label->setFixedHeight(FIELD_HEIGHT);
        QWidget* row[] = {label, fields.line(place("fee_stage").c_str()),
            fields.line(place("deadline_days_stage").c_str(), 72),
            fields.paragraph(place("intro_text_stage").c_str()),
            fields.paragraph(place("closing_text_stage").c_str())};
        // A field is named after its heading and its stage, such as "Fristtage, Stufe 2", as it
        // has no caption of its own. Column 0 is the label itself and keeps its text as its name.
        for (int column = 0; column < 5; ++column) {
            if (column > 0)
                row[column]->setAccessibleName(QString(heads[column]) + ", " + name);
            grid->addWidget(row[column], stage, column, Qt::AlignTop);
        }
    }
    card->body()->addLayout(grid);

    auto* interest = new FlowLayout(nullptr, GAP);
    auto* mode = fields.choice(
        "dunning.defaults.dunning_interest_default_mode", {"off", "amount", "annual_rate_pa"});
    mode->setMinimumWidth(140);
    auto* rate = fields.line("dunning.defaults.dunning_interest_default_rate_pa", 84);
    rate->setPlaceholderText("% p.a.");
    // The visible "% p.a." stands behind the field and isn't tied to it, so the name is set here.
    rate->setAccessibleName("Verzugszinsen in Prozent im Jahr");
    interest->addWidget(caption_of("Verzugszinsen-Default", mode));
    interest->addWidget(mode);
    interest->addWidget(rate);
    interest->addWidget(make_label("% p.a.", TextRole::muted));
    interest->addWidget(fields.flag(
        "dunning.defaults.dunning_interest_allow_manual_amount", "Manuelle Betragseingabe zulassen"));
    card->body()->addLayout(interest);
    return card;
}

}
