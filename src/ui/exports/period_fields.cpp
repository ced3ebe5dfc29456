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
    preset_->setObjectName(QString(name) + "_preset");
    preset_->setAccessibleName("Zeitraum");
    preset_->setFixedWidth(PRESET_WIDTH);
    for (const auto* preset : PERIOD_PRESETS)
        preset_->addItem(preset);
    connect(preset_, &QComboBox::textActivated, this, [this](const QString& preset) {
        const auto range = preset_to_range(from_qt(preset));
        if (range.is_complete())
            show_texts(range);
    });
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
}

std::optional<Period> resolve_period(const PeriodTexts& given, const PeriodTexts& global, QWidget* parent)
{
    const auto& texts = given.is_complete() ? given : global;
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
