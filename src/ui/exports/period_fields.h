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
    // Object names are "<name>_period", "<name>_preset", "<name>_from" and "<name>_to".
    PeriodFields(const char* name, const PeriodTexts& texts, QObject* parent);

    QComboBox* preset() { return preset_; }
    QLineEdit* first() { return first_; }
    QLineEdit* last() { return last_; }

    PeriodTexts texts() const;
    void show_texts(const PeriodTexts& texts);
    void show_preset(const QString& preset);

    // Whether the days stand there as typed, not as the preset gave them.
    bool is_typed() const { return texts() != from_preset_; }
    // The preset ends today, and the program may run for days: works it out anew unless a day was typed.
    void follow_day(Date today = orvedo::today());

private:
    void show_range(const PeriodTexts& range);

    QComboBox* preset_;
    QLineEdit* first_;
    QLineEdit* last_;
    PeriodTexts from_preset_; // what the preset gave last
};

// For an export that starts: the given period, else the global one when a day is missing. Nothing when that
// cannot be used either, or when another month has begun since the user saw the given one: he then knows why,
// and no file was asked for.
std::optional<Period> resolve_period(PeriodFields& given, const PeriodTexts& global, QWidget* parent);

}
