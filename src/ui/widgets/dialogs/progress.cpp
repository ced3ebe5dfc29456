/*
 * Runs work on a second thread while the calling thread keeps handling events and waits for the
 * end. Both forms of run_with_progress() start the work with std::async and pass its future to
 * wait_for(), which first waits a moment without a dialog and then shows one that polls the
 * future. Progress connects the two sides through one shared State: the work writes its text and
 * share there, the dialog reads them at each poll, and the wish to cancel travels back as a flag.
 * The work is never stopped by force; it has to look at the flag itself.
 */
#include "ui/widgets/dialogs/progress.h"

#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QEventLoop>
#include <QProgressBar>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTimer>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <mutex>

namespace orvedo::ui {

namespace {

// Up to 150 ms are spent without a dialog, in steps of 5 ms with events handled in between, so at
// most 30 rounds. After that the dialog looks every 30 ms.
constexpr std::chrono::milliseconds BLINK(150);
constexpr std::chrono::milliseconds LOOK(5);
constexpr int POLL_MS = 30;
constexpr int WIDTH = 360;
constexpr int WIDE = 460; // with a text that changes
constexpr int TEXT_LINES = 3;
constexpr int BAR_STEPS = 1000;

// Sentences wrap; only the name of a file may be longer than the line.
QString fitting(const QString& text, const QFontMetrics& metrics)
{
    auto lines = text.split('\n');
    for (auto& line : lines) {
        // Each word is shortened by itself, so a sentence keeps its spaces and can wrap, while a
        // word wider than the dialog's inner width loses its middle.
        auto words = line.split(' ');
        for (auto& word : words)
            word = metrics.elidedText(word, Qt::ElideMiddle, WIDE - 2 * GAP_PAGE);
        line = words.join(' ');
    }
    return lines.join('\n');
}

}

// Shared by all copies of a Progress. The mutex guards text and share_done; cancelled is atomic,
// so work can ask for it in a tight loop without a lock.
struct Progress::State {
    std::atomic<bool> cancelled = false;
    std::mutex mutex;
    std::string text;
    double share_done = -1; // below 0: nobody knows
};

Progress::Progress() : state_(std::make_shared<State>()) { }

void Progress::report(const std::string& text) const
{
    const std::lock_guard lock(state_->mutex);
    state_->text = text;
}

void Progress::report(double share_done) const
{
    const std::lock_guard lock(state_->mutex);
    // The clamp keeps a negative share from being taken for "nobody knows": -0.2 becomes 0, and
    // 1.5 becomes 1.
    state_->share_done = std::clamp(share_done, 0.0, 1.0);
}

void Progress::report(const std::string& text, double share_done) const
{
    // No lock may be held here, because both calls take the mutex and it is not recursive.
    report(text);
    report(share_done);
}

bool Progress::is_cancelled() const
{
    return state_->cancelled;
}

// Closing it means "Abbrechen"; it stays until the work has ended.
class ProgressDialog final : public QDialog {
public:
    ProgressDialog(QWidget* parent, const QString& title, const QString& headline, const Progress& progress,
        bool can_cancel)
        : QDialog(parent), progress_(progress), text_(make_label({}, TextRole::muted)), bar_(new QProgressBar)
    {
        setObjectName("progress");
        setWindowTitle(title);
        if (can_cancel || !is_typed_on())
            setWindowModality(Qt::ApplicationModal);
        else { // the keyboard stays where it is
            setAttribute(Qt::WA_ShowWithoutActivating);
            setWindowFlag(Qt::WindowDoesNotAcceptFocus);
        }
        setFixedWidth(can_cancel ? WIDE : WIDTH);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        auto* heading = make_label(headline, TextRole::card_title);
        heading->setWordWrap(true);
        column->addWidget(heading);
        // A range from 0 to 0 makes the bar show activity without an amount, until refresh()
        // learns of a share.
        bar_->setRange(0, 0);
        bar_->setTextVisible(false);
        column->addWidget(bar_);
        // Without cancelling there is no text to show either. cancel_ stays null, by which
        // reject() knows that the work cannot be stopped.
        if (!can_cancel) {
            text_->hide();
            return;
        }
        text_->setWordWrap(true);
        text_->setAlignment(Qt::AlignLeft | Qt::AlignTop);
        // Room for three lines from the start keeps the dialog from changing its height with each
        // short text.
        text_->setMinimumHeight(TEXT_LINES * text_->fontMetrics().lineSpacing());
        column->addWidget(text_);
        cancel_ = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        connect(cancel_, &QPushButton::clicked, this, [this] { reject(); });
        column->addWidget(cancel_, 0, Qt::AlignRight);
        refresh();
    }

    void refresh()
    {
        const std::lock_guard lock(progress_.state_->mutex);
        const auto& state = *progress_.state_;
        text_->setText(fitting(to_qt(state.text), text_->fontMetrics()));
        if (state.share_done >= 0) {
            bar_->setRange(0, BAR_STEPS);
            // Half of the work, 0.5, stands at step 500 of 1000.
            bar_->setValue(int(state.share_done * BAR_STEPS));
        }
    }

    // Escape and the close button of the window arrive here, too. The base class is not called, so
    // the dialog stays open until the poll in wait_for() accepts it.
    void reject() override
    {
        if (!cancel_)
            return;
        progress_.state_->cancelled = true;
        cancel_->setEnabled(false);
        cancel_->setText("Wird abgebrochen …");
    }

private:
    Progress progress_;
    QLabel* text_;
    QProgressBar* bar_;
    QPushButton* cancel_ = nullptr;
};

namespace {

// As long as no dialog stands before the windows, none of them may be closed under the work. A question that
// the work itself asks can be.
class KeepWindowsOpen final : public QObject {
public:
    KeepWindowsOpen() { qApp->installEventFilter(this); }
    bool eventFilter(QObject*, QEvent* event) override
    {
        // Only closing is held back, and only while the same modal widget, or none, is in front as
        // at the start. A question opened since then changes that and can be closed.
        if (event->type() != QEvent::Close || QApplication::activeModalWidget() != in_front_)
            return false;
        event->ignore();
        return true;
    }

private:
    const QWidget* in_front_ = QApplication::activeModalWidget();
};

// What is done within a blink shows no dialog. Until then the window paints, but takes no input.
bool ends_within_a_blink(const std::future<void>& running)
{
    const KeepWindowsOpen keep_open;
    using Clock = std::chrono::steady_clock;
    for (const auto end = Clock::now() + BLINK; Clock::now() < end;) {
        if (running.wait_for(LOOK) == std::future_status::ready)
            return true;
        // A key that is held back can have lost its Shift by the time it comes.
        QCoreApplication::processEvents(
            is_typed_on() ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
    }
    return false;
}

// A count and not a flag: events handled during one wait can start another, and the end of the
// inner one must not report that the outer is over.
int waits = 0; // one within the other

void wait_for(std::future<void>& running, QWidget* parent, const QString& title, const QString& heading,
    const Progress& progress, bool can_cancel)
{
    // Taken back on every way out, also when running.get() throws.
    const QScopedValueRollback count(waits, waits + 1);
    if (!ends_within_a_blink(running)) {
        ProgressDialog dialog(parent, title, heading, progress, can_cancel);
        QEventLoop loop;
        QObject::connect(&dialog, &QDialog::finished, &loop, &QEventLoop::quit);
        QTimer poll;
        QObject::connect(&poll, &QTimer::timeout, &dialog, [&] {
            if (running.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
                dialog.accept();
            else
                dialog.refresh();
        });
        poll.start(POLL_MS);
        // Shown with a loop of its own, since QDialog::exec() would make the dialog modal even
        // where the constructor chose otherwise.
        dialog.show();
        loop.exec();
        // The loop can also end because the application quits. The work is then asked to stop if
        // it can be, and get() below still waits for it.
        if (running.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            dialog.reject(); // the program has to end
    }
    // Throws here what the work has thrown, after the dialog is gone.
    running.get();
}

}

void run_with_progress(
    QWidget* parent, const QString& title, const std::function<void()>& work, const QString& heading)
{
    // Without launch::async the work could be deferred until get(); the future would then never
    // become ready for the polls.
    auto running = std::async(std::launch::async, work);
    wait_for(running, parent, title, heading.isEmpty() ? title : heading, Progress(), false);
}

bool run_with_progress(QWidget* parent, const QString& title,
    const std::function<void(const Progress&)>& work, const QString& heading)
{
    const Progress progress;
    auto running = std::async(std::launch::async, work, progress);
    wait_for(running, parent, title, heading.isEmpty() ? title : heading, progress, true);
    // False as soon as cancelling was asked for, even if the work ran to its end all the same.
    return !progress.is_cancelled();
}

// The count is a plain int, so ask only on the thread that waits, not from the work.
bool is_work_running()
{
    return waits > 0;
}

}
