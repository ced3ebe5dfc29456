/*
 * Splits the width between a list and its panel. A drag is remembered as the list's share, and
 * each resize works out both widths anew from it.
 */
#include "ui/widgets/look/list_panes.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/widget_habits.h"

#include <QResizeEvent>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr double LIST_SHARE = 0.653;
constexpr int LIST_AT_LEAST = 460;
constexpr int PANEL_WIDTH = 452;
constexpr int PANEL_AT_LEAST = 320;

}

ListPanes::ListPanes(QWidget* list, QWidget* panel, QWidget* parent)
    : QSplitter(parent), list_share_(LIST_SHARE), panel_width_(PANEL_WIDTH)
{
    setObjectName("panes");
    setHandleWidth(GAP_CARD);
    setChildrenCollapsible(false);
    addWidget(list);
    addWidget(panel);
    panel->setMinimumWidth(PANEL_AT_LEAST);
    install_sash_throttle(this);
    connect(this, &QSplitter::splitterMoved, this, [this] {
        const auto widths = sizes();
        list_share_ = double(widths[0]) / std::max(1, widths[0] + widths[1]);
    });
}

void ListPanes::prefer_list(int panel_width)
{
    list_share_ = 1.0;
    panel_width_ = panel_width;
}

void ListPanes::resizeEvent(QResizeEvent* event)
{
    QSplitter::resizeEvent(event);
    const int room = width() - handleWidth();
    // With 800 px of room the first share leaves the panel 278, which is raised to 452, then cut
    // to 340 so that the list keeps 460. With 700 the cut would give 240, and the panel's least
    // width of 320 wins.
    int panel = std::max(room - int(room * list_share_), panel_width_);
    panel = std::max(std::min(panel, room - LIST_AT_LEAST), PANEL_AT_LEAST);
    setSizes({room - panel, panel});
}

}
