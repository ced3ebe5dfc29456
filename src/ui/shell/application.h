#pragma once

#include "ui/shell/start/display_scaling.h"
#include "ui/shell/tab_host.h"

#include <QApplication>
#include <QTimer>
#include <QTranslator>
#include <functional>

namespace orvedo::ui {

class App;

// The program's event loop. An exception that an event lets out is recorded, and the program goes on.
class Application final : public QApplication {
public:
    Application(int& argc, char** argv);
    bool notify(QObject* receiver, QEvent* event) override;

private:
    Application(int& argc, char** argv, const DisplayScaling& while_qt_starts);

    QTranslator german_;
    QTimer idle_;
};

// Shows the main window with these tabs and returns when it has been closed. `on_app_ready` runs once the
// window stands. A start that fails ends with a message.
void run(const TabFactories& factories, const std::function<void(App&)>& on_app_ready = {});

}
