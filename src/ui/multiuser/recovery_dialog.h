#pragma once

#include "ui/multiuser/checkout_session.h"

#include <optional>

class QWidget;

namespace orvedo::ui {

// Whether the user can do anything about the checkout.
bool has_way_out(const RuntimeMode& mode);
// Shows where the checkout stands. Answers what the user wants to do about it.
std::optional<CheckoutAction> ask_recovery(QWidget* parent, const RuntimeMode& mode);

}
