#pragma once

class QPushButton;
class QWidget;

namespace orvedo::ui {

// Whoever saves and types on means the field that he is in. As long as one of these lives, keys and clicks do
// nothing but answer questions; afterwards the field gets what was typed.
class TypingOn {
public:
    TypingOn();
    ~TypingOn();
    TypingOn(const TypingOn&) = delete;
    TypingOn& operator=(const TypingOn&) = delete;

private:
    class Keeper;
    Keeper& keeper_;
};

// Ctrl+S in the form presses the button, once at a time.
void press_on_save_key(QPushButton* button, QWidget* form);

}
