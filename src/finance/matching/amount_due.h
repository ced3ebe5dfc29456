#pragma once

#include "finance/bank/allocations.h"
#include "foundation/json.h"
#include "sales/store/sales_repository.h"

#include <optional>

// What documents ask for, for all who link payments to them.
namespace orvedo::finance {

// What has to be paid of a received document: never the gross amount where a payable one is stored. Below
// zero for a refund, 0 when no amount is known.
double receipt_amount(const Json& document);
AmountDue receipt_due(const Json& document);

class AmountsDue {
public:
    // All invoices and received documents, as they stand now. Meant for a worker.
    static AmountsDue read(const database::SQLiteStore& store, const sales::SalesRepository& repository);

    // Nothing for a document that is gone.
    std::optional<AmountDue> of(const std::string& target_type, const std::string& target_id) const;

private:
    std::unordered_map<std::string, AmountDue> invoices_;
    std::unordered_map<std::string, AmountDue> receipts_;
};

}
