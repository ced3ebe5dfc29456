#pragma once

#include <QKeySequence>
#include <functional>
#include <map>

class QShortcut;
class QWidget;

namespace orvedo::ui {

// The keys of one window. Binding a key again replaces its former action: two shortcuts on one key would
// cancel each other. While a dialog is open, the keys are not the window's.
class ShortcutMap {
public:
    explicit ShortcutMap(QWidget* window) : window_(window) { }

    // Keys that mean something in a field, like Ctrl+X, stay the field's while the user types there.
    enum class While { not_typing, always };
    void bind(const QKeySequence& keys, std::function<void()> action, While when = While::not_typing);

private:
    QWidget* window_;
    std::map<QKeySequence, QShortcut*> shortcuts_;
};

// True for fields into which text is typed.
bool is_text_input(const QWidget* widget);

}
