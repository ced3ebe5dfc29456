/*
 * Keeps a tab bar, a row of tools and a stack of pages on one index, with entries_ holding the
 * pages in tab order. A user's tab change selects the page and then enters it, while add() selects
 * without entering. enter_at() takes the first entry that lists the target's view and does nothing
 * when there is none.
 */
#include "ui/finance/payments/page_switch.h"

#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QSignalBlocker>
#include <QStackedWidget>
#include <QTabBar>
#include <algorithm>

namespace orvedo::ui {

PageSwitch::PageSwitch(const char* name, TabLook look, QWidget* owner)
    : QObject(owner), bar_(named(new QTabBar, name)), tools_(new QWidget), pages_(new QStackedWidget)
{
    set_tab_look(bar_, look);
    auto* row = new QHBoxLayout(tools_);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    row->addStretch();
    tools_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    connect(bar_, &QTabBar::currentChanged, this, guarded("finance.page", [this](int index) {
        select(index);
        enter();
    }));
    // Another click on the open page reads it anew, too.
    connect(bar_, &QTabBar::tabBarClicked, this, guarded("finance.page", [this](int index) {
        // tabBarClicked comes before the bar changes its tab, so a click on another tab fails this
        // test and is entered once, through currentChanged.
        if (index == bar_->currentIndex())
            enter();
    }));
}

void PageSwitch::add(const QString& label, FinancePage* page, std::vector<FinanceView> views)
{
    auto* tools = page->make_tools();
    if (tools)
        tools_->layout()->addWidget(tools);
    entries_.push_back({page, tools, std::move(views)});
    pages_->addWidget(page);
    // The first addTab() makes its tab current. Unblocked, that would enter the page while its
    // owner is still being built.
    const QSignalBlocker quiet(bar_);
    bar_->addTab(label);
    select(bar_->currentIndex());
}

QString PageSwitch::current() const
{
    return bar_->tabText(bar_->currentIndex());
}

void PageSwitch::select(int index)
{
    for (size_t i = 0; i < entries_.size(); ++i)
        if (entries_[i].tools)
            entries_[i].tools->setVisible(int(i) == index);
    pages_->setCurrentIndex(index);
    if (on_change)
        on_change();
}

void PageSwitch::enter()
{
    // An empty bar has the current index -1, which the cast would turn into a huge one.
    if (!entries_.empty())
        entries_[size_t(bar_->currentIndex())].page->enter();
}

void PageSwitch::enter_at(const FinanceTarget& target)
{
    const auto leads_there = [&](const Entry& entry) {
        return std::ranges::find(entry.views, target.view) != entry.views.end();
    };
    const auto entry = std::ranges::find_if(entries_, leads_there);
    if (entry == entries_.end())
        return;
    {
        // Otherwise currentChanged would enter the page without the target before enter_at() below
        // does so with it.
        const QSignalBlocker quiet(bar_);
        bar_->setCurrentIndex(int(entry - entries_.begin()));
    }
    select(bar_->currentIndex());
    entry->page->enter_at(target);
}

}
