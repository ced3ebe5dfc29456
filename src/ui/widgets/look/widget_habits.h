#pragma once

class QSplitter;

namespace orvedo::ui {

// For the whole program, once: the wheel scrolls the page instead of changing a field that nobody is in,
// Enter presses the button that has the focus, and placeholders keep a colour that reads.
void install_widget_habits();

// Lets a drag move the sash at most once per interval, since each move lays out both panes anew.
void install_sash_throttle(QSplitter* splitter, int delay_ms = 30);

}
