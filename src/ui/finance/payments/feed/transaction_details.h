#pragma once

#include "database/store.h"
#include "ui/finance/payments/feed/document_preview.h"
#include "ui/widgets/look/info_line.h"

namespace orvedo::ui {

// What is known of one transaction beyond its row in the list.
struct TransactionDetails {
    std::vector<InfoLine> lines;
    std::string import_profile; // which bank's form the statement had; empty when unknown
    std::string more_title; // "DKB Felder:" or "Referenzen:"
    std::vector<InfoLine> more;
    std::vector<Json> links; // `type`, `target_id`, `number`, `amount`, `date`; the oldest first
    PreviewSource preview; // of the first linked document
};

// The lines alone, from a stored transaction.
TransactionDetails describe_transaction(const Json& transaction);

// On a worker. Empty when the transaction is gone.
TransactionDetails read_transaction_details(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, long long transaction_id);

// The number that people call a linked document by; its id when it has none.
std::string linked_document_number(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& target_type, const std::string& target_id);

}
