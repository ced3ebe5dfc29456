#pragma once

#include "sales/form/outdated_parties.h"

// A reminder is a letter of today about an invoice that names both parties as they were.
namespace orvedo::ui {

// The user's company writes as it is today and wants the money on today's account, unless the invoice named
// an account of its own. The claim stays taxed as it was.
void take_present_company(Json& invoice, const database::SQLiteStore& store);

void take_customer(Json& invoice, const sales::PresentCustomer& customer);

}
