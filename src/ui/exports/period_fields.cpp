/*
 * Builds the preset box and the two day fields, keeps them in step and turns them into the period
 * of an export. Picking a preset writes its range into the day fields, and from_preset_ remembers
 * that range, so that a later comparison tells typed days from preset ones. resolve_period runs
 * when an export starts: it first lets an untyped range catch up with today, then parses the
 * fields or falls back to the global days.
 */
#include "ui/exports/period_fields.h"

#include "exports/runs/export_job.h"
#include "exports/runs/export_period.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"

#include <QComboBox>
#include <QLineEdit>

namespace orvedo::ui {

namespace {

constexpr int PRESET_WIDTH = 110;
constexpr int DAY_WIDTH = 104;

QLineEdit* make_day_field(const QString& name, const char* description)
{
    auto* field = new QLineEdit;
    field->setObjectName(name);
    field->setAccessibleName(description);
    field->setFixedWidth(DAY_WIDTH);
    return field;
}

}

PeriodFields::PeriodFields(const char* name, const PeriodTexts& texts, QObject* parent)
    : QObject(parent), preset_(new QComboBox), first_(make_day_field(QString(name) + "_from", "Von")),
      last_(make_day_field(QString(name) + "_to", "Bis"))
{
    setObjectName(QString(name) + "_period");
    preset_->setObjectName(QString(name) + "_preset");
    preset_->setAccessibleName("Zeitraum");
    preset_->setFixedWidth(PRESET_WIDTH);
    for (const auto* preset : PERIOD_PRESETS)
        preset_->addItem(preset);
    // textActivated reports a choice by the user and not a change made in code, so show_preset can
    // select an entry without overwriting the days.
    connect(preset_, &QComboBox::textActivated, this,
        [this](const QString& preset) { show_range(preset_to_range(from_qt(preset))); });
    // The first entry added is the current one, hence its range as the baseline. Texts handed in
    // that differ from it count as typed from the start.
    from_preset_ = preset_to_range(PERIOD_PRESETS.front());
    show_texts(texts);
}

PeriodTexts PeriodFields::texts() const
{
    return {from_qt(first_->text().trimmed()), from_qt(last_->text().trimmed())};
}

void PeriodFields::show_texts(const PeriodTexts& texts)
{
    first_->setText(to_qt(texts.first));
    last_->setText(to_qt(texts.last));
}

void PeriodFields::show_preset(const QString& preset)
{
    select_entry(preset_, preset);
    from_preset_ = preset_to_range(from_qt(preset));
}

// "Custom" has none and leaves the days as they are.
void PeriodFields::show_range(const PeriodTexts& range)
{
    from_preset_ = range;
    if (range.is_complete())
        show_texts(range);
}

void PeriodFields::follow_day(Date today)
{
    if (!is_typed())
        show_range(preset_to_range(from_qt(preset_->currentText()), today));
}

std::optional<Period> resolve_period(PeriodFields& given, const PeriodTexts& global, QWidget* parent)
{
    const auto seen = given.texts();
    given.follow_day();
    const auto own = given.texts();
    // Compares the first day alone. If just the last day moved on, say from the 14th to the 15th,
    // the export goes on with the new one.
    if (own.first != seen.first) {
        notify_warning("Hinweis",
            QString("Inzwischen hat ein neuer Zeitraum begonnen: %1 bis %2.\n\nBitte prüfen Sie die Tage und "
                    "starten Sie den Export dann noch einmal.")
                .arg(to_qt(own.first), to_qt(own.last)),
            parent);
        return std::nullopt;
    }
    // One missing day is enough to drop both own days; the two sources are not mixed.
    const auto& texts = own.is_complete() ? own : global;
    if (!texts.is_complete()) {
        notify_warning("Hinweis", "Bitte den globalen Zeitraum im Export-Tab vollständig angeben.", parent);
        return std::nullopt;
    }
    try {
        return exports::read_period(texts.first, texts.last);
    } catch (const exports::ExportError& error) {
        notify_warning("Hinweis", error.what(), parent);
        return std::nullopt;
    }
}

}
