#pragma once

#include "foundation/settings/checkout_summary.h"

#include <QFrame>
#include <vector>

class QLabel;

namespace orvedo::ui {

// Where the team checkout of this workstation stands, for whoever helps the user. Only shown, never asked:
// the actions are in the menu of the database chip.
class CheckoutPanel final : public QFrame {
public:
    explicit CheckoutPanel(QWidget* parent = nullptr);

    // What the last look at the checkout has found.
    void show_summary(const CheckoutSummary& summary);

private:
    std::vector<QLabel*> values_;
};

}
