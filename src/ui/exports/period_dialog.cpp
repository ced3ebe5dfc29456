/*
 * Asks for a period in a modal dialog, runs the export from there and returns the days the user
 * typed, as the proposal for the next time. The start button resolves the fields and runs the
 * export while the dialog is still open; only a written export closes it.
 */
#include "ui/exports/period_dialog.h"

#include "ui/exports/period_fields.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int WIDTH = 450;
constexpr int BUTTON_WIDTH = 120;
constexpr int CAPTION_WIDTH = 72;
constexpr int FIELD_WIDTH = 130;

QString own_or(const QString& own, const QString& usual)
{
    return own.isEmpty() ? usual : own;
}

QHBoxLayout* make_row(const QString& caption, QWidget* field)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    auto* label = make_label(caption, TextRole::muted);
    label->setFixedWidth(CAPTION_WIDTH);
    row->addWidget(label);
    row->addWidget(field);
    row->addStretch();
    return row;
}

}

PeriodTexts show_period_dialog(
    ExportRunner& runner, const ExportAction& action, const PeriodQuestion& question, QWidget* parent)
{
    // The parent window can be destroyed while exec() or the export runs, and the dialog goes with
    // it. The QPointer then turns null, which the checks below rely on. `parent` itself must not
    // be null.
    const QPointer<QDialog> dialog = new QDialog(parent->window());
    dialog->setObjectName("period_dialog");
    dialog->setWindowTitle(own_or(action.dialog_title, action.name));
    dialog->setFixedWidth(WIDTH);
    auto* column = new QVBoxLayout(dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_ROW);
    column->addWidget(make_label(own_or(action.dialog_heading, action.name), TextRole::card_title));
    if (!action.note.isEmpty()) {
        auto* note = make_label(action.note, TextRole::caption);
        note->setWordWrap(true);
        column->addWidget(note);
    }
    column->addSpacing(GAP_SMALL);

    const auto range = preset_to_range(from_qt(question.preset));
    // The proposal wins if both days are filled, or if the preset has no range, as with "Custom".
    // Otherwise the preset decides: an empty proposal with "Monat" on 2026-05-20 gives 2026-05-01
    // to 2026-05-20.
    const bool is_filled = question.proposed.is_complete() || !range.is_complete();
    auto* fields = new PeriodFields("dialog", is_filled ? question.proposed : range, dialog);
    fields->show_preset(question.preset);
    for (QWidget* field : {static_cast<QWidget*>(fields->preset()), static_cast<QWidget*>(fields->first()),
             static_cast<QWidget*>(fields->last())})
        field->setFixedWidth(FIELD_WIDTH);
    column->addLayout(make_row("Zeitraum:", fields->preset()));
    column->addLayout(make_row("Von (ISO):", fields->first()));
    column->addLayout(make_row("Bis (ISO):", fields->last()));
    QCheckBox* option = nullptr;
    if (!action.option.isEmpty())
        column->addLayout(make_row({}, option = named(new QCheckBox(action.option), "export_option")));
    column->addSpacing(GAP_SMALL);

    const auto start_text = action.target.suffix == ".zip" ? "ZIP erzeugen…" : "Exportieren…";
    auto* start = make_button("start_export", own_or(action.dialog_start, start_text), Tone::normal,
        Emphasis::filled, Place::dialog);
    auto* cancel = make_button("cancel_export", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    buttons->addStretch();
    for (auto* button : {start, cancel}) {
        button->setMinimumWidth(BUTTON_WIDTH);
        buttons->addWidget(button);
    }
    start->setDefault(true);
    column->addLayout(buttons);

    QObject::connect(cancel, &QPushButton::clicked, dialog, &QDialog::reject);
    // Capturing locals by reference works because exec() below keeps this function on the stack as
    // long as the button can be clicked.
    QObject::connect(start, &QPushButton::clicked, dialog, guarded("export.dialog", [&] {
        const auto period = resolve_period(*fields, question.global, dialog);
        if (!period)
            return;
        const auto end = runner.run_export_action(
            action, {*period, question.company_id, option && option->isChecked()}, dialog);
        // Any other end leaves the dialog open with its entries, so the user can try again.
        if (dialog && end == ExportEnd::written)
            dialog->accept();
    }));
    dialog->exec();
    // A dialog that was destroyed leaves the proposal unchanged. Otherwise typed days are returned
    // even after cancelling, and empty texts if nothing was typed.
    auto typed = question.proposed;
    if (dialog)
        typed = fields->is_typed() ? fields->texts() : PeriodTexts();
    // The fields belong to the dialog, so their texts had to be read before this.
    delete dialog.data();
    return typed;
}

}
