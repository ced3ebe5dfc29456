#pragma once

class QComboBox;
class QLineEdit;
class QPushButton;
class QSplitter;

namespace orvedo::ui {

// For the whole program, once: the wheel scrolls the page instead of changing a field that nobody is in,
// Enter presses the button that has the focus, a held Enter or a double click presses a button once,
// placeholders keep a colour that reads, tool tips show their text as it stands, and Ctrl+F leads to the
// nearest search field. A dialog opens in its first field.
void install_widget_habits();

// Where Ctrl+F leads.
QLineEdit* make_search_field(const char* name);

// For a button that is pressed several times in a row, like that of a zoom.
void count_each_click(QPushButton* button);

// For a list whose choice acts at once, like a status: keys open it first, so that walking past an entry does
// not choose it.
void open_before_choosing(QComboBox* list);
// Before it opens: its list is as wide as the entries, which a narrow field would cut.
void widen_entries(QComboBox* list);

// Lets a drag move the sash at most once per interval, since each move lays out both panes anew.
void install_sash_throttle(QSplitter* splitter, int delay_ms = 30);

}
