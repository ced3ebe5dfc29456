/*
 * Shows a small centred window during the start and measures how long it has been visible, so that
 * the caller can delay its removal.
 */
#include "ui/shell/start/splash.h"

#include "ui/widgets/look/controls.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScreen>
#include <QVBoxLayout>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int SHORTEST_MS = 350;

}

Splash::Splash() : QWidget(nullptr, Qt::SplashScreen | Qt::WindowStaysOnTopHint)
{
    setObjectName("startup_popup");
    setWindowTitle("Orvedo");
    setFixedSize(420, 110);
    // On a screen of 1920 by 1080 at the origin it lands at 750, 485; on one smaller than the
    // window it starts at the corner.
    if (const auto* screen = QApplication::primaryScreen()) {
        const auto area = screen->geometry();
        move(area.left() + std::max(0, (area.width() - width()) / 2),
            area.top() + std::max(0, (area.height() - height()) / 2));
    }

    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(GAP);
    layout->addStretch();
    layout->addWidget(make_label("Orvedo startet ...", TextRole::card_title), 0, Qt::AlignHCenter);
    layout->addWidget(make_label("Bitte einen Moment warten.", TextRole::muted), 0, Qt::AlignHCenter);
    layout->addStretch();

    show();
    repaint();
    // User input is left out, so that no click is handled in the middle of the start.
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    shown_.start();
}

int Splash::remaining_ms() const
{
    // After 100 ms it answers 250, from 350 ms on 0.
    return std::max(0, SHORTEST_MS - static_cast<int>(shown_.elapsed()));
}

void Splash::closeEvent(QCloseEvent* event)
{
    // A close request has no effect; the owner has to hide or destroy the window.
    event->ignore();
}

}
