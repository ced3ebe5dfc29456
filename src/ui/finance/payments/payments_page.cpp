/*
 * Builds the payments page from three views behind one PageSwitch and passes both ways of entering
 * on to it. Each view is added with the FinanceView by which a jump finds it. The switch creates
 * its bar, tools and page stack but does not place them, so the constructor has to lay out all
 * three.
 */
#include "ui/finance/payments/payments_page.h"

#include "ui/finance/payments/feed/feed_view.h"
#include "ui/finance/payments/matching/matching_view.h"
#include "ui/finance/payments/open_items_view.h"
#include "ui/finance/payments/page_switch.h"
#include "ui/widgets/look/flow_layout.h"

#include <QBoxLayout>
#include <QStackedWidget>
#include <QTabBar>

namespace orvedo::ui {

PaymentsPage::PaymentsPage(AppContext& app, QWidget* parent)
    : FinancePage(parent), views_(new PageSwitch("payment_views", TabLook::sub, this))
{
    views_->add("Feed", new FeedView(app), {FinanceView::feed});
    views_->add("Abgleich", new MatchingView(app), {FinanceView::matching});
    views_->add("Offene Posten", new OpenItemsView(app), {FinanceView::open_items});

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_CARD);
    // The row starts without a parent; addLayout() below hands it to the column.
    auto* row = new FlowLayout(nullptr, GAP);
    row->addWidget(views_->bar());
    row->addWidget(views_->tools());
    column->addLayout(row);
    column->addWidget(views_->pages(), 1);
}

void PaymentsPage::enter()
{
    views_->enter();
}

void PaymentsPage::enter_at(const FinanceTarget& target)
{
    views_->enter_at(target);
}

}
