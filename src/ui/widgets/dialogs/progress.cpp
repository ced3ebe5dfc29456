#include "ui/widgets/dialogs/progress.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QDialog>
#include <QProgressBar>
#include <QPushButton>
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
    ProgressDialog(QWidget* parent, const QString& title, WorkProgress* progress = nullptr)
        : QDialog(parent), progress_(progress)
    {
        setObjectName("progress");
        setWindowTitle(title);
        setWindowModality(Qt::ApplicationModal);
        setMinimumWidth(WIDTH);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        column->addWidget(make_label(title, TextRole::card_title));
        bar_ = new QProgressBar;
        bar_->setRange(0, 0);
        column->addWidget(bar_);
        if (!progress)
            return;
        bar_->setTextVisible(false);
        auto* row = new QHBoxLayout;
        row->addWidget(what_ = make_label({}, TextRole::muted), 1);
        cancel_ = make_button("cancel_work", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        connect(cancel_, &QPushButton::clicked, this, [this] {
            progress_->cancel();
            cancel_->setEnabled(false);
            what_->setText("Wird abgebrochen…");
        });
        row->addWidget(cancel_);
        column->addLayout(row);
    }

    void show_state()
    {
        if (!progress_ || progress_->cancelled())
            return;
        constexpr int FULL = 1000;
        const auto [what, share] = progress_->state();
        what_->setText(to_qt(what));
        bar_->setRange(0, share > 0.0 ? FULL : 0);
        bar_->setValue(static_cast<int>(share * FULL));
    }

    void reject() override { }

private:
    WorkProgress* progress_;
    QProgressBar* bar_ = nullptr;
    QLabel* what_ = nullptr;
    QPushButton* cancel_ = nullptr;
};

void run(QWidget* parent, const QString& title, const std::function<void()>& work, WorkProgress* progress)
{
    auto running = std::async(std::launch::async, work);
    if (running.wait_for(BLINK) != std::future_status::ready) {
        ProgressDialog dialog(parent, title, progress);
        QTimer poll;
        QObject::connect(&poll, &QTimer::timeout, &dialog, [&] {
            dialog.show_state();
            if (running.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
                dialog.accept();
        });
        poll.start(POLL_MS);
        dialog.exec();
    }
    running.get();
}

}

void WorkProgress::report(const std::string& what, double share_done)
{
    const std::lock_guard lock(mutex_);
    what_ = what;
    share_done_ = share_done;
}

std::pair<std::string, double> WorkProgress::state() const
{
    const std::lock_guard lock(mutex_);
    return {what_, share_done_};
}

void run_with_progress(QWidget* parent, const QString& title, const std::function<void()>& work)
{
    run(parent, title, work, nullptr);
}

void run_with_progress(QWidget* parent, const QString& title, const std::function<void(WorkProgress&)>& work)
{
    WorkProgress progress;
    run(
        parent, title, [&] { work(progress); }, &progress);
}

}
