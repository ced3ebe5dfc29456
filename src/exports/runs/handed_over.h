#pragma once

#include "database/store.h"
#include "sales/worth/invoice_worth.h"

#include <vector>

// What invoices took back of others when they were handed to the tax adviser. Whatever is issued or paid
// afterwards would change that, and with it a month that is in the books.
namespace orvedo::exports {

// Of hand-overs by older versions nothing is known. Throws when the database cannot be asked.
sales::BookedTakings read_booked_takings(const database::SQLiteStore& store);

// As the registry keeps them.
Json to_json(const std::vector<sales::BookedTaking>& takings);

}
