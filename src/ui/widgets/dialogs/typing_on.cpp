#include "ui/widgets/dialogs/typing_on.h"

#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/form_binding.h"

#include <QApplication>
#include <QDialog>
#include <QElapsedTimer>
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
constexpr const char* IS_FORESEEN = "is_foreseen";

// Nothing for what is no text field.
QVariant text_in(const QWidget* field)
{
    return field ? field->inputMethodQuery(Qt::ImSurroundingText) : QVariant();
}

// 0 for what is none.
int key_of(const QEvent& event)
{
    return event.type() == QEvent::KeyPress ? static_cast<const QKeyEvent&>(event).key() : 0;
}

bool is_enter(const QEvent& event)
{
    return key_of(event) == Qt::Key_Return || key_of(event) == Qt::Key_Enter;
}

bool is_space(const std::unique_ptr<QEvent>& event)
{
    return key_of(*event) == Qt::Key_Space;
}

// A letter with an accent may come from the input method.
bool is_text(const QEvent& event)
{
    if (event.type() == QEvent::InputMethod) {
        const auto& input = static_cast<const QInputMethodEvent&>(event);
        return !input.commitString().isEmpty() || !input.preeditString().isEmpty();
    }
    if (event.type() != QEvent::KeyPress)
        return false;
    const auto& key = static_cast<const QKeyEvent&>(event);
    return key.key() == Qt::Key_Backspace
        || (!key.text().isEmpty() && key.text().front().isPrint() && key.modifiers() != Qt::AltModifier);
}

// Held for the next key, or the second Ctrl+S of somebody in a hurry.
bool means_nothing(const QKeyEvent& key)
{
    return (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) || key.key() == Qt::Key_AltGr
        || key.matches(QKeySequence::Save);
}

// Within a field, or from one to the next.
bool is_typed(const QEvent& event)
{
    switch (key_of(event)) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Delete:
    case Qt::Key_Home:
    case Qt::Key_End:
    case Qt::Key_Left:
    case Qt::Key_Right:
        return true;
    default:
        return event.type() == QEvent::InputMethod || is_text(event);
    }
}

// Lives as long as the save, with all its questions.
class TypingOn final : public QObject {
public:
    TypingOn() : field_(QApplication::focusWidget()), text_(text_in(field_))
    {
        pause_.setSingleShot(true);
        pause_.start(PAUSE_MS);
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
            await_pause(object);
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
            if (const int since = int(last_input_.restart()); !has_pressed_button())
                pause_.start(std::clamp(2 * since, PAUSE_MS, LONGEST_PAUSE_MS));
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
    void await_pause(QObject* question)
    {
        while (pause_.isActive() && !is_answered(*question))
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        if (is_answered(*question)) {
            QCoreApplication::postEvent(question, input_.front().release());
            input_.erase(input_.begin());
        }
        typed_before_ = input_.size();
        pause_.start(PAUSE_MS);
    }
    // By the Enter right behind Ctrl+S. Where that begins a new line, it does so when something follows.
    bool is_answered(const QObject& question) const
    {
        if (!question.property(IS_FORESEEN).toBool() || input_.empty() || !is_enter(*input_.front()))
            return false;
        const bool takes_lines = field_ && field_->inputMethodHints().testFlag(Qt::ImhMultiLine);
        return !takes_lines || (input_.size() == 1 && !pause_.isActive());
    }
    // Nobody answers a question by a space in the middle of a sentence, and no button by a letter. Nor does
    // he type over a name that is proposed to him; an empty field he may have waited for, and types on in it.
    bool answers_blindly(const QEvent& event)
    {
        if (event.type() != QEvent::KeyPress && event.type() != QEvent::InputMethod)
            return false;
        const auto* focus = QApplication::focusWidget();
        const auto text = text_in(focus);
        if (text.isValid() && text.toString().isEmpty()) {
            pause_.stop();
            return false;
        }
        const bool is_letter = key_of(event) != Qt::Key_Space && qobject_cast<const QPushButton*>(focus);
        if (is_text(event) && (is_letter || pause_.isActive()))
            return true;
        if (has_pressed_button())
            input_.resize(typed_before_);
        return false;
    }
    // Who types nothing but spaces since the question came is waiting for its button.
    bool has_pressed_button() const
    {
        return qobject_cast<const QPushButton*>(QApplication::focusWidget())
            && std::all_of(input_.begin() + ptrdiff_t(typed_before_), input_.end(), is_space);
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
            if (!text_in(field).isValid() || !is_typed(*event))
                return;
            QCoreApplication::sendEvent(field, event.get());
        }
    }

    static inline const TypingOn* current_ = nullptr;
    const QPointer<QWidget> field_;
    const QVariant text_; // of the field, as it stood
    std::vector<std::unique_ptr<QEvent>> input_;
    size_t typed_before_ = 0; // the question came
    QElapsedTimer last_input_;
    QTimer pause_; // runs while he types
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

void mark_foreseen(QDialog& question)
{
    question.setProperty(IS_FORESEEN, true);
}

bool is_typed_on()
{
    return TypingOn::keeps_keyboard();
}

}
