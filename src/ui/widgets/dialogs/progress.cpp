#include "ui/widgets/dialogs/progress.h"

#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QDialog>
#include <QProgressBar>
#include <QTimer>

#include <chrono>
#include <future>

namespace orvedo::ui {

namespace {

constexpr std::chrono::milliseconds BLINK(150);
constexpr int POLL_MS = 30;
constexpr int WIDTH = 360;

// It cannot be closed: the work goes on until it is done.
class ProgressDialog final : public QDialog {
public:
    ProgressDialog(QWidget* parent, const QString& title) : QDialog(parent)
    {
        setObjectName("progress");
        setWindowTitle(title);
        setWindowModality(Qt::ApplicationModal);
        setMinimumWidth(WIDTH);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        column->addWidget(make_label(title, TextRole::card_title));
        auto* bar = new QProgressBar;
        bar->setRange(0, 0);
        column->addWidget(bar);
    }

    void reject() override { }
};

}

void run_with_progress(QWidget* parent, const QString& title, const std::function<void()>& work)
{
    auto running = std::async(std::launch::async, work);
    if (running.wait_for(BLINK) != std::future_status::ready) {
        ProgressDialog dialog(parent, title);
        QTimer poll;
        QObject::connect(&poll, &QTimer::timeout, &dialog, [&] {
            if (running.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
                dialog.accept();
        });
        poll.start(POLL_MS);
        dialog.exec();
    }
    running.get();
}

}
