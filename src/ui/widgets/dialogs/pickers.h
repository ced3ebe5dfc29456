#pragma once

#include <QStringList>
#include <optional>

class QWidget;

namespace orvedo::ui {

// A date as "2026-01-31", an empty text when the user cleared it, nothing when he cancelled.
std::optional<QString> pick_date(QWidget* parent, const QString& initial_value = {},
    const QString& title = QStringLiteral("Datum waehlen"), bool allow_clear = true);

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
