#pragma once

#include "foundation/decimal.h"

#include <QLineEdit>
#include <optional>

namespace orvedo::ui {

// An amount of money, typed as "1.234,50", "1234,5" or "1234.50 €" and written as the first once the field is
// left. A text that is no amount, or has parts of a cent, stays and is marked.
class AmountField final : public QLineEdit {
public:
    explicit AmountField(QWidget* parent = nullptr);

    // Nothing when the field is empty or holds no amount.
    std::optional<Decimal> amount() const;
    void set_amount(const std::optional<Decimal>& amount);
    bool is_blank() const { return text().trimmed().isEmpty(); }

private:
    void show_mark();
};

}
