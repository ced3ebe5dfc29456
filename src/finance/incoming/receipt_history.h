#pragma once

#include "database/store.h"

#include <string>
#include <vector>

namespace orvedo::finance {

struct ReceiptHistoryRow {
    std::string ts; // UTC, as it is stored
    std::string action;
    std::string details;
};
// All that was recorded about a received document and its payments, newest first.
std::vector<ReceiptHistoryRow> read_receipt_history(
    const database::SQLiteStore& store, const std::string& document_id);

}
