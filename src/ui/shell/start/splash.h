#pragma once

#include <QElapsedTimer>
#include <QWidget>

namespace orvedo::ui {

// Says that the program starts, until the main window takes its place.
class Splash final : public QWidget {
public:
    // Shows and paints itself at once: no event loop runs yet.
    Splash();

    // How long it must stay so that it does not merely flash up.
    int remaining_ms() const;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    QElapsedTimer shown_;
};

}
