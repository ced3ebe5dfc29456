#pragma once

#include "ui/finance/payments/feed/bank_accounts.h"

#include <QComboBox>

namespace orvedo::ui {

// "Bankprofil": the account whose transactions a view lists. `activated` tells of the user's choice.
class AccountBox final : public QComboBox {
public:
    explicit AccountBox(QWidget* parent = nullptr);

    void show_accounts(const AccountChoice& choice);
    long long account() const; // 0 while there is none
    // Until the user chooses one.
    void choose_all();

    QSize sizeHint() const override;
};

}
