#pragma once

#include "ui/finance/payments/feed/bank_accounts.h"
#include "ui/widgets/lists/own_choices.h"

#include <QComboBox>

namespace orvedo::ui {

// "Bankprofil": the account whose transactions a view lists. `activated` tells of the user's choice.
class AccountBox final : public QComboBox {
public:
    explicit AccountBox(QWidget* parent = nullptr);

    void show_accounts(const AccountChoice& choice);
    long long account() const; // 0 while there is none
    // For a jump: the user's own account waits until he comes by himself.
    void set_choice_aside();
    void take_choice_back();

    QSize sizeHint() const override;

private:
    void choose(long long account);

    OwnChoices own_;
};

}
