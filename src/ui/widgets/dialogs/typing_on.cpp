#include "ui/widgets/dialogs/typing_on.h"

#include "ui/widgets/look/form_binding.h"

#include <QApplication>
#include <QBasicTimer>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QShortcut>
#include <QThread>
#include <map>
#include <memory>
#include <vector>

namespace orvedo::ui {

namespace {

constexpr int LOOK_MS = 10;
constexpr int PAUSE_MS = 300; // between two letters of one who does not look up

// Nothing for what is no text field.
QVariant text_in(const QWidget* field)
{
    return field ? field->inputMethodQuery(Qt::ImSurroundingText) : QVariant();
}

bool is_text(const QKeyEvent& key)
{
    return key.key() == Qt::Key_Backspace || (!key.text().isEmpty() && key.text().front().isPrint());
}

// Held for the next key, or the second Ctrl+S of somebody in a hurry.
bool means_nothing(const QKeyEvent& key)
{
    return (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) || key.key() >= Qt::Key_AltGr
        || key.matches(QKeySequence::Save);
}

bool is_typed_in(const QWidget& field, const QKeyEvent& key)
{
    switch (key.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter: // in a single line it presses a button
        return field.inputMethodHints().testFlag(Qt::ImhMultiLine);
    default:
        return is_text(key);
    }
}

}

class TypingOn::Keeper final : public QObject {
public:
    // Works one after the other, and one within the other, are one time for him who types.
    static Keeper& begin()
    {
        auto& keeper = of(QApplication::activeModalWidget());
        if (!keeper)
            keeper = new Keeper;
        ++keeper->running_;
        return *keeper;
    }
    void end()
    {
        --running_;
        level_ = QThread::currentThread()->loopLevel();
        wait_.start(LOOK_MS, this);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::KeyPress:
        case QEvent::InputMethod:
        case QEvent::MouseButtonPress:
            if (!takes(*event))
                return false;
            input_.emplace_back(event->clone());
            last_.start();
            event->accept();
            return true;
        case QEvent::ShortcutOverride: // a key that is taken is no shortcut
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseButtonRelease:
        case QEvent::ContextMenu:
        case QEvent::Drop:
        case QEvent::Close:
            if (!takes(*event))
                return false;
            event->setAccepted(event->type() != QEvent::Close && event->type() != QEvent::Drop);
            return true;
        default:
            return false;
        }
    }
    // Questions that follow from the work run in event loops of their own.
    void timerEvent(QTimerEvent*) override
    {
        if (running_ > 0 || QThread::currentThread()->loopLevel() > level_)
            return;
        wait_.stop();
        deliver();
        deleteLater();
    }

private:
    Keeper() : field_(QApplication::focusWidget()), text_(text_in(field_))
    {
        last_.start();
        qApp->installEventFilter(this);
    }
    static QPointer<Keeper>& of(const QWidget* in_front)
    {
        static std::map<const QWidget*, QPointer<Keeper>> keepers;
        return keepers[in_front];
    }
    bool takes(const QEvent& event)
    {
        if (QApplication::activeModalWidget() == in_front_) {
            if (running_ == 0)
                deliver(); // before what comes now
            return running_ > 0;
        }
        // Nobody answers a question by a space in the middle of a sentence.
        const bool is_key = event.type() == QEvent::KeyPress || event.type() == QEvent::ShortcutOverride;
        return is_key && is_text(static_cast<const QKeyEvent&>(event)) && !last_.hasExpired(PAUSE_MS);
    }
    // As if it were typed now, up to the first key or click that leads elsewhere: what follows was meant for
    // there.
    void deliver()
    {
        if (of(in_front_) == this)
            of(in_front_).clear(); // the field changes now
        const auto input = std::exchange(input_, {});
        if (!field_ || !field_->isVisible() || field_->window()->focusWidget() != field_
            || text_in(field_) != text_)
            return; // another document may be shown by now
        for (const auto& event : input) {
            auto* field = field_ ? field_->window()->focusWidget() : nullptr; // another one after Tab
            if (!text_in(field).isValid() || event->type() == QEvent::MouseButtonPress)
                return;
            if (event->type() == QEvent::KeyPress) {
                const auto& key = static_cast<const QKeyEvent&>(*event);
                if (!is_text(key) && means_nothing(key))
                    continue;
                if (!is_typed_in(*field, key))
                    return;
            }
            QCoreApplication::sendEvent(field, event.get());
        }
    }

    const QPointer<QWidget> field_;
    const QVariant text_; // of the field, as it stood
    const QWidget* in_front_ = QApplication::activeModalWidget();
    std::vector<std::unique_ptr<QEvent>> input_;
    QElapsedTimer last_; // key
    int running_ = 0;
    int level_ = 0; // of the event loop in which the work began
    QBasicTimer wait_;
};

TypingOn::TypingOn() : keeper_(Keeper::begin()) { }

TypingOn::~TypingOn()
{
    keeper_.end();
}

void press_on_save_key(QPushButton* button, QWidget* form)
{
    auto* key = new QShortcut(QKeySequence::Save, form);
    key->setContext(Qt::WidgetWithChildrenShortcut);
    QObject::connect(key, &QShortcut::activated, button, [button, form] {
        if (QApplication::activeModalWidget()) // typed twice, it comes when the first has opened a question
            return;
        finish_typing(*form);
        const TypingOn typing_on;
        button->click();
    });
}

}
