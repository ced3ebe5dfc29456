#pragma once

#include "database/store.h"

#include <vector>

namespace orvedo::finance {

// Payments made that have something left and no received document, newest first: rows with `id`,
// `booking_date`, `amount`, `currency`, `counterparty_name`, `purpose` and `allocated_amount`. One query;
// throws when the database cannot be read, since an empty list would look like full coverage.
std::vector<Json> read_payments_without_receipt(const database::SQLiteStore& store);

}
