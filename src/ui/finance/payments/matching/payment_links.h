#pragma once

#include "finance/bank/payment_link.h"

#include <QString>
#include <functional>
#include <optional>
#include <string>

class QWidget;

// What the user does with the links between payments and documents. Each of these asks first whether writing
// is allowed and tells how it went; true when something has changed.
namespace orvedo::ui {

class AppContext;

// Asks before a document gets more than it leaves open, and before a payment in another currency is linked.
bool link_payment(AppContext& app, finance::PaymentLink link, const QString& success, QWidget* parent);
// Takes away all links of the payment.
bool unlink_payment(AppContext& app, long long transaction_id, QWidget* parent);

// Asks for a part of the open amount; nothing when the user cancels.
std::optional<double> ask_part_amount(double open, double suggestion, QWidget* parent);

// Runs what writes to the database. A database that may only be read is explained to the user and answers
// false; every other failure reaches him with that text before the reason.
bool write_or_explain(AppContext& app, const QString& action, const QString& failure,
    const std::function<void()>& write, QWidget* parent);

}
