#pragma once

#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>

namespace orvedo::ui::test {

// Does something and presses that button, the first one, of every message that comes up; answers what they
// said.
template <class Act>
std::string accept_messages(Act act, const char* button = "message_ok")
{
    QString said;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&said, button] {
        auto* message = QApplication::activeModalWidget();
        if (!message || message->objectName() != "message")
            return;
        for (const auto* label : message->findChildren<QLabel*>())
            said += label->text() + '\n';
        child<QPushButton>(*message, button)->click();
    });
    timer.start(1);
    act();
    return said.toStdString();
}

}
