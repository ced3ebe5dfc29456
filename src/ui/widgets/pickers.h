#pragma once

#include <QStringList>
#include <optional>

class QLineEdit;
class QWidget;

namespace orvedo::ui {

// A date as "2026-01-31", an empty text when the user cleared it, nothing when he cancelled.
std::optional<QString> pick_date(QWidget* parent, const QString& initial_value = {},
    const QString& title = QStringLiteral("Datum waehlen"), bool allow_clear = true);

// A field for a date with the calendar inside it. The title is that of the picker: "Dokumentdatum wählen".
QLineEdit* make_date_field(const char* name, const QString& picker_title);

struct OptionQuestion {
    QString title;
    QString prompt;
    QStringList options;
    QString initial;
    bool always_ask = false; // also about a single option
};
// One of the options; nothing when the user cancels. Without a choice to make it answers at once.
std::optional<QString> ask_option_dialog(QWidget* parent, const OptionQuestion& question);

}
