#pragma once

#include <QPointer>
#include <QWidget>

namespace orvedo::ui {

// Shows the one window of its kind and brings it to the front; it goes when it is closed.
template <class Window, class... Args>
Window* show_tool_window(QWidget* parent, Args&... args)
{
    static QPointer<Window> window;
    if (!window) {
        window = new Window(parent, args...);
        window->setAttribute(Qt::WA_DeleteOnClose);
    }
    window->show();
    window->raise();
    window->activateWindow();
    return window;
}

}
