#pragma once

class QPoint;
class QString;
class QWidget;

namespace orvedo::ui {

// Shows the text as it stands, or takes the last tip away when it is empty. Qt alone would guess whether a
// text is markup, and open what a customer named "Fa <img src=…>" names. Tips set with `setToolTip` come here
// too.
void show_tool_tip(const QPoint& place, const QString& text, QWidget* owner);

}
