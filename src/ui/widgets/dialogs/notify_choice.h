#pragma once

#include <QStringList>

class QWidget;

namespace orvedo::ui {

// A message with several ways to go on: the number of the chosen one. Enter takes the first; closing the
// window and Escape take the last.
int notify_choice(
    const QString& title, const QString& msg, const QStringList& choices, QWidget* parent = nullptr);

}
