#include "ui/widgets/dialogs/typing_on.h"

#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/form_binding.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QDialog>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QShortcut>
#include <QTimer>
#include <algorithm>
#include <memory>
#include <vector>

namespace orvedo::ui {

namespace {

// No letter takes longer to one who does not look up, or looks for each key.
constexpr int PAUSE_MS = 500, LONGEST_PAUSE_MS = 1500;

// Nothing for what is no text field.
QVariant text_in(const QWidget* field)
{
    return field ? field->inputMethodQuery(Qt::ImSurroundingText) : QVariant();
}

bool is_text(const QKeyEvent& key)
{
    return key.key() == Qt::Key_Backspace
        || (!key.text().isEmpty() && key.text().front().isPrint() && key.modifiers() != Qt::AltModifier);
}

// Held for the next key, or the second Ctrl+S of somebody in a hurry.
bool means_nothing(const QKeyEvent& key)
{
    return (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) || key.key() == Qt::Key_AltGr
        || key.matches(QKeySequence::Save);
}

bool is_typed_in(const QWidget& field, const QEvent& event)
{
    if (event.type() != QEvent::KeyPress)
        return event.type() == QEvent::InputMethod;
    const auto& key = static_cast<const QKeyEvent&>(event);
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

// Lives as long as the save, with all its questions.
class TypingOn final : public QObject {
public:
    TypingOn() : field_(QApplication::focusWidget()), text_(text_in(field_))
    {
        last_input_.start();
        current_ = this;
        qApp->installEventFilter(this);
    }
    ~TypingOn() override
    {
        qApp->removeEventFilter(this);
        current_ = nullptr;
        deliver();
    }
    static bool keeps_keyboard() { return current_ && !QApplication::activeModalWidget(); }

protected:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        if (event->type() == QEvent::Show && is_question(object))
            await_pause();
        if (QApplication::activeModalWidget() && !answers_blindly(*event))
            return false;
        switch (event->type()) {
        case QEvent::KeyPress:
            if (means_nothing(static_cast<const QKeyEvent&>(*event)))
                return true;
            [[fallthrough]];
        case QEvent::InputMethod:
        case QEvent::MouseButtonPress:
        case QEvent::TouchBegin:
            input_.emplace_back(event->clone());
            pause_.setRemainingTime(
                std::clamp(2 * int(last_input_.restart()), PAUSE_MS, LONGEST_PAUSE_MS));
            return true;
        case QEvent::ShortcutOverride: // a key that is taken is no shortcut
            event->accept();
            return true;
        case QEvent::Close:
        case QEvent::DragEnter:
        case QEvent::DragMove:
        case QEvent::Drop:
            event->ignore();
            return true;
        default:
            return event->isInputEvent();
        }
    }

private:
    static bool is_question(const QObject* object)
    {
        const auto* dialog = qobject_cast<const QDialog*>(object);
        return dialog && dialog->isModal() && !QApplication::activeModalWidget();
    }
    // It is not on display yet. Letters that are on their way to the form would be lost behind it.
    void await_pause()
    {
        QEventLoop typing;
        while (!pause_.hasExpired()) {
            QTimer::singleShot(int(pause_.remainingTime()) + 1, &typing, &QEventLoop::quit);
            if (typing.exec() < 0)
                break; // the program ends
        }
        pause_.setRemainingTime(PAUSE_MS);
    }
    // Nobody answers a question by a space in the middle of a sentence, and no button by a letter. Nor does
    // he type over a name that is proposed to him; an empty field he may have waited for.
    bool answers_blindly(const QEvent& event) const
    {
        const auto* focus = QApplication::focusWidget();
        const auto text = text_in(focus);
        if (event.type() != QEvent::KeyPress || (text.isValid() && text.toString().isEmpty()))
            return false;
        const auto& key = static_cast<const QKeyEvent&>(event);
        const bool is_letter = key.key() != Qt::Key_Space && qobject_cast<const QPushButton*>(focus);
        return is_text(key) && (is_letter || !pause_.hasExpired());
    }
    // As if it were typed now, up to the first key or click that leads elsewhere: what follows was meant for
    // there.
    void deliver() const
    {
        if (!field_ || !field_->isVisible() || field_->window()->focusWidget() != field_
            || text_in(field_) != text_)
            return; // another document may be shown by now
        for (const auto& event : input_) {
            auto* field = field_ ? field_->window()->focusWidget() : nullptr; // another one after Tab
            if (!text_in(field).isValid() || !is_typed_in(*field, *event))
                return;
            QCoreApplication::sendEvent(field, event.get());
        }
    }

    static inline const TypingOn* current_ = nullptr;
    const QPointer<QWidget> field_;
    const QVariant text_; // of the field, as it stood
    std::vector<std::unique_ptr<QEvent>> input_;
    QElapsedTimer last_input_;
    QDeadlineTimer pause_{PAUSE_MS};
};

QString half_a_code()
{
    const auto* box = qobject_cast<CodeBox*>(QApplication::focusWidget());
    return box && box->is_begun() ? box->currentText() : QString();
}

}

void press_on_save_key(QPushButton* button, QWidget* form)
{
    auto* key = new QShortcut(QKeySequence::Save, form);
    key->setContext(Qt::WidgetWithChildrenShortcut);
    auto* pause = new QTimer(key);
    pause->setSingleShot(true);
    QObject::connect(pause, &QTimer::timeout, key, &QShortcut::activated);
    QObject::connect(button, &QPushButton::pressed, pause, &QTimer::stop); // by the mouse, too
    QObject::connect(key, &QShortcut::activated, button, [button, form, pause, code = QString()]() mutable {
        if (QApplication::activeModalWidget()) // typed twice, it comes when the first has opened a question
            return;
        // The rest of it may follow, also after a second Ctrl+S.
        if (const auto half = half_a_code(); !half.isEmpty() && (pause->isActive() || half != code)) {
            code = half;
            return pause->start(2 * PAUSE_MS);
        }
        code.clear();
        finish_typing(*form);
        const TypingOn typing_on;
        button->click();
    });
}

bool is_typed_on()
{
    return TypingOn::keeps_keyboard();
}

}
