#pragma once

#include "parties/contact_type.h"
#include "parties/customers.h"
#include "parties/vendors.h"

// Storing what the contact dialogs return.
namespace orvedo::ui {

// The same contact before it was edited, none for a new one. The answer is empty when the contact is stored,
// else it says whose number it is: nothing has changed then. What others have changed since `before` was read
// stays.
std::string save_contact(
    const database::SQLiteStore& store, const parties::Customer* before, const parties::Customer& customer);
std::string save_contact(
    const database::SQLiteStore& store, const parties::Vendor* before, const parties::Vendor& vendor);

bool is_archived(const database::SQLiteStore& store, parties::ContactType type, const std::string& number);

// What other contacts have in common with this one, one German reason each.
std::vector<std::string> duplicate_reasons(
    const database::SQLiteStore& store, const parties::Customer* before, const parties::Customer& customer);
std::vector<std::string> duplicate_reasons(
    const database::SQLiteStore& store, const parties::Vendor* before, const parties::Vendor& vendor);

}
