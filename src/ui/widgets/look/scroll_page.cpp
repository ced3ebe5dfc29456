#include "ui/widgets/look/scroll_page.h"

#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QScrollBar>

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
    // The bar takes its width from the page's margin, so that the cards keep theirs.
    connect(verticalScrollBar(), &QScrollBar::rangeChanged, this, [this](int, int last) {
        column_->setContentsMargins(GAP_PAGE, 0, last > 0 ? GAP_PAGE - SCROLL_BAR_WIDTH : GAP_PAGE, GAP_PAGE);
    });
}

}
