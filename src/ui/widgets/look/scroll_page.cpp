#include "ui/widgets/look/scroll_page.h"

#include "ui/widgets/look/controls.h"

#include <QApplication>
#include <QBoxLayout>
#include <QScrollBar>
#include <QTimer>

namespace orvedo::ui {

namespace {

constexpr int SCROLL_BAR_WIDTH = 12;

}

ScrollPage::ScrollPage(QWidget* parent) : QScrollArea(parent)
{
    auto* page = new QWidget;
    column_ = new QVBoxLayout(page);
    column_->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    column_->setSpacing(GAP_CARD);
    setWidgetResizable(true);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setWidget(page);
    // A scroll area follows the Tab key only while it moves within the area. What has just been unfolded gets
    // its place later.
    connect(qApp, &QApplication::focusChanged, this,
        [this] { QTimer::singleShot(0, this, [this] { show_focus(); }); });
    // The bar takes its width from the page's margin, so that the cards keep theirs.
    connect(verticalScrollBar(), &QScrollBar::rangeChanged, this, [this](int, int last) {
        column_->setContentsMargins(GAP_PAGE, 0, last > 0 ? GAP_PAGE - SCROLL_BAR_WIDTH : GAP_PAGE, GAP_PAGE);
    });
}

void ScrollPage::show_focus()
{
    auto* focused = QApplication::focusWidget();
    if (focused && widget()->isAncestorOf(focused) && focused->visibleRegion().isEmpty())
        ensureWidgetVisible(focused);
}

}
