#pragma once

#include <QString>
#include <exception>
#include <functional>

class QWidget;

namespace orvedo::ui {

struct FailureText {
    QString title;
    QString start; // what went wrong follows it
};

// Why something failed, in words for the user.
QString reason_of(const std::exception& error);

// Runs what the user asked for. A failure is logged and ends in a message.
void attempt(QWidget* window, const FailureText& failure, const std::function<void()>& operation);

}
