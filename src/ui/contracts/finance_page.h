#pragma once

#include "ui/contracts/finance_access.h"

#include <QWidget>
#include <functional>

class QLabel;

namespace orvedo::ui {

class AppContext;

// An area of the tab "Finanzen": payments, reminders or receipts. The tab shows one at a time and owns the
// title row above it.
class FinancePage : public QWidget {
public:
    using QWidget::QWidget;

    // The user came by himself: what is listed is read anew, with his own search and filters.
    virtual void enter() = 0;
    // He was sent here. The target counts once; his own choices wait while it names something.
    virtual void enter_at(const FinanceTarget& target) = 0;
    // What acts on the whole page, for the right end of the title row. It is asked for once.
    virtual QWidget* make_tools() { return nullptr; }
};

using FinancePageFactory = std::function<FinancePage*(AppContext& app)>;

// What a page says beside its title while it shows one contact only; nothing without a number.
QString contact_filter_text(const std::string& number, const std::string& name);

// The tools of a page whose list a jump narrows: a place for that text, and "↻ Aktualisieren".
struct ListTools {
    QWidget* box;
    QLabel* contact;
};
ListTools make_list_tools(FinancePage& page, std::function<void()> reload);

// A jump from a customer without number lists everything: names are no safe filter.
void warn_of_missing_number(const QString& title, const FinanceTarget& target, QWidget* parent);

void notify_unreadable_invoices(const QString& title, const std::exception& error, QWidget* parent);

}
