#pragma once

#include "ui/contracts/finance_page.h"
#include "ui/widgets/look/controls.h"

#include <QObject>
#include <vector>

class QStackedWidget;
class QTabBar;

namespace orvedo::ui {

// A bar that shows one of several pages with that page's own tools. The owner lays out the three parts.
class PageSwitch final : public QObject {
public:
    PageSwitch(const char* name, TabLook look, QWidget* owner);

    // `views` are the places to which a jump finds its way here.
    void add(const QString& label, FinancePage* page, std::vector<FinanceView> views);

    QTabBar* bar() const { return bar_; }
    QWidget* tools() const { return tools_; }
    QStackedWidget* pages() const { return pages_; }
    QString current() const;

    void enter();
    void enter_at(const FinanceTarget& target);

    std::function<void()> on_change;

private:
    struct Entry {
        FinancePage* page;
        QWidget* tools;
        std::vector<FinanceView> views;
    };

    void select(int index);

    QTabBar* bar_;
    QWidget* tools_;
    QStackedWidget* pages_;
    std::vector<Entry> entries_;
};

}
