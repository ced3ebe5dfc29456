#pragma once

#include "ui/einvoice/cards/form_totals.h"
#include "ui/widgets/look/controls.h"

class QBoxLayout;
class QGridLayout;

namespace orvedo::ui {

// Section 8: the sums of the invoice and its VAT, worked out anew with each change.
class TotalsCard final : public Card {
public:
    TotalsCard();
    void show_totals(const FormTotals& totals);

private:
    std::vector<QLabel*> values_;
    QGridLayout* taxes_;
};

// Section 8a: what was paid before; it is there only when something was.
class PrepaymentsCard final : public Card {
public:
    PrepaymentsCard();
    void show_totals(const FormTotals& totals);
    // The sums stand beside the payments where there is room, else below.
    void set_wide(bool wide);

private:
    QBoxLayout* parts_;
    QGridLayout* rows_;
    std::vector<QLabel*> sums_;
};

}
