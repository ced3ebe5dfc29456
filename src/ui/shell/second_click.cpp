/*
 * Filters the mouse events of the whole application for one double-click interval and swallows
 * presses near the place where the pointer was at the start.
 */
#include "ui/shell/second_click.h"

#include <QApplication>
#include <QCursor>
#include <QMouseEvent>
#include <QStyleHints>
#include <QTimer>

namespace orvedo::ui {

SecondClick::SecondClick(QObject* parent) : QObject(parent), place_(QCursor::pos())
{
    qApp->installEventFilter(this);
    QTimer::singleShot(QApplication::doubleClickInterval(), this, &QObject::deleteLater);
}

bool SecondClick::eventFilter(QObject* watched, QEvent* event)
{
    if (!watched->isWidgetType())
        return false;
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick: {
        const auto way = static_cast<QMouseEvent*>(event)->globalPosition().toPoint() - place_;
        // The assignment is intended: the release that follows shares the fate of its press. 3
        // across and 4 down count as 7.
        return is_held_ = way.manhattanLength() <= QGuiApplication::styleHints()->mouseDoubleClickDistance();
    }
    case QEvent::MouseButtonRelease:
        return is_held_;
    default:
        return false;
    }
}

}
