/*
 * Ties keys to actions and decides at each key press whether the action may run.
 */
#include "ui/shell/keys.h"

#include "ui/widgets/look/slots.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QShortcut>
#include <QTextEdit>

namespace orvedo::ui {

bool is_text_input(const QWidget* widget)
{
    // A combo box counts only if its text can be edited; one that merely offers a list does not
    // block the keys.
    if (const auto* choice = qobject_cast<const QComboBox*>(widget))
        return choice->isEditable();
    return qobject_cast<const QLineEdit*>(widget) || qobject_cast<const QTextEdit*>(widget)
        || qobject_cast<const QPlainTextEdit*>(widget) || qobject_cast<const QAbstractSpinBox*>(widget);
}

void ShortcutMap::bind(const QKeySequence& keys, std::function<void()> action, While when)
{
    // For a new key the map yields null, and deleting null does nothing.
    delete shortcuts_[keys];
    auto* shortcut = new QShortcut(keys, window_);
    shortcut->setAutoRepeat(false);
    shortcuts_[keys] = shortcut;
    QObject::connect(
        shortcut, &QShortcut::activated, window_, guarded("shortcut", [action = std::move(action), when] {
            // The focus is read when the key is pressed, not when it is bound.
            const bool is_typing = is_text_input(QApplication::focusWidget());
            if (!QApplication::activeModalWidget() && (when == While::always || !is_typing))
                action();
        }));
}

}
