/*
 * Shows plain text as a rich-text tool tip, cut after 2000 characters; empty text hides the tip.
 */
#include "ui/widgets/look/tool_tip.h"

#include <QToolTip>
#include <algorithm>

namespace orvedo::ui {

void show_tool_tip(const QPoint& place, const QString& text, QWidget* owner)
{
    constexpr int ONE_LINE = 90;
    constexpr int LONGEST = 2000;
    const auto shown = text.size() > LONGEST ? text.left(LONGEST) + "…" : text;
    const bool has_short_lines
        = std::ranges::all_of(shown.split('\n'), [](const QString& line) { return line.size() <= ONE_LINE; });
    // Escaping follows the cut, so no entity is split. One line over 90 characters makes the whole
    // text wrap.
    const auto markup = QString("<p style='white-space:%1'>%2</p>")
                            .arg(has_short_lines ? "pre" : "pre-wrap", shown.toHtmlEscaped());
    QToolTip::showText(place, text.isEmpty() ? QString() : markup, owner);
}

}
