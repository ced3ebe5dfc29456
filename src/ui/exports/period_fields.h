#pragma once

#include "foundation/period.h"
#include "ui/exports/period_choice.h"

#include <QObject>
#include <optional>

class QComboBox;
class QLineEdit;
class QWidget;

namespace orvedo::ui {

// The three controls that choose a period. Their owner lays them out.
class PeriodFields final : public QObject {
public:
    // Object names are "<name>_preset", "<name>_from" and "<name>_to".
    PeriodFields(const char* name, const PeriodTexts& texts, QObject* parent);

    QComboBox* preset() { return preset_; }
    QLineEdit* first() { return first_; }
    QLineEdit* last() { return last_; }

    PeriodTexts texts() const;
    void show_texts(const PeriodTexts& texts);
    void show_preset(const QString& preset);

private:
    QComboBox* preset_;
    QLineEdit* first_;
    QLineEdit* last_;
};

// The given period, else the global one when a day is missing. Nothing when that cannot be used either: the
// user then knows why, and no file was asked for.
std::optional<Period> resolve_period(const PeriodTexts& given, const PeriodTexts& global, QWidget* parent);

}
