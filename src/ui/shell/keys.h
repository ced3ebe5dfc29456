#pragma once

#include <QKeySequence>
#include <functional>
#include <map>

class QShortcut;
class QWidget;

namespace orvedo::ui {

// The keys of one window. Binding a key again replaces its former action: two shortcuts on one key would
// cancel each other. While the user types in a field, or a dialog is open, the keys are not the window's.
class ShortcutMap {
public:
    explicit ShortcutMap(QWidget* window) : window_(window) { }

    void bind(const QKeySequence& keys, std::function<void()> action);

private:
    QWidget* window_;
    std::map<QKeySequence, QShortcut*> shortcuts_;
};

// True for fields into which text is typed.
bool is_text_input(const QWidget* widget);

}
