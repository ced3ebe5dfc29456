/*
 * Starts the delay only once the queued call has reached the dispatcher's own thread, so the wait
 * there comes on top of it.
 */
#include "ui/contracts/dispatcher.h"

#include <QTimer>

namespace orvedo::ui {

void QtDispatcher::after(int delay_ms, std::function<void()> work)
{
    QMetaObject::invokeMethod(
        this,
        [this, delay_ms, work = std::move(work)]() mutable {
            QTimer::singleShot(delay_ms, this, std::move(work));
        },
        Qt::QueuedConnection);
}

}
