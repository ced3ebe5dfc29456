#pragma once

#include "database/rows.h"

namespace orvedo::sales {

// Some databases keep the positions of offers in a table `offer_lines` as well, under the row number of the
// offer. Without such a table nothing happens, and a failure leaves the offer as it is.
void write_offer_lines(SQLite::Database& db, int64_t offer_row, const Json& snapshot);

}
