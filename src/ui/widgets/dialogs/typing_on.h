#pragma once

class QDialog;
class QPushButton;
class QWidget;

namespace orvedo::ui {

// Ctrl+S in the form presses the button, once at a time; the rest of a code is waited for. Whoever types on
// meanwhile means the field that he is in: it gets the text when everything is done, and questions come when
// he pauses.
void press_on_save_key(QPushButton* button, QWidget* form);

// A question that comes with every such save: whoever knows it presses Enter before it is there.
void mark_foreseen(QDialog& question);

// True while such a save keeps what is typed: no progress may take the keyboard then, and nothing else comes
// through to the windows.
bool is_typed_on();

}
