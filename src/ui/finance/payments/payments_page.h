#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"

namespace orvedo::ui {

class PageSwitch;

// "Zahlungen": the bank's transactions, what they settle, and who still owes money.
class PaymentsPage final : public FinancePage {
public:
    explicit PaymentsPage(AppContext& app, QWidget* parent = nullptr);

    void enter() override;
    void enter_at(const FinanceTarget& target) override;

private:
    PageSwitch* views_;
};

}
