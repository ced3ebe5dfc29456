#pragma once

#include "parties/customers.h"
#include "parties/vendors.h"

#include <optional>

class QWidget;

namespace orvedo::ui {

// Let the user fill in a contact, starting with what it holds. The result has a number, a name and the code
// of a country, its texts without blanks around them; nothing when he cancels. Nothing is stored. What he has
// typed before and could not save is asked about like what he types now.
std::optional<parties::Customer> edit_customer(
    QWidget* parent, parties::Customer customer, bool is_typed = false);
std::optional<parties::Vendor> edit_vendor(QWidget* parent, parties::Vendor vendor, bool is_typed = false);

}
