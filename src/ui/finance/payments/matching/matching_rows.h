#pragma once

#include "finance/matching/reconciliation_queue.h"
#include "ui/widgets/lists/list_columns.h"

#include <set>

// What "Abgleich" lists: the bank's transactions as a work queue, and the documents that they may settle.
namespace orvedo::ui {

std::vector<ColumnDef> queue_columns();
std::vector<FilterDef> queue_filters();
std::vector<Json> queue_rows(
    std::span<const finance::TransactionRow> transactions, const finance::Proposals& proposals);

std::vector<ColumnDef> invoice_candidate_columns();
std::vector<ColumnDef> receipt_candidate_columns();
// All of them, settled ones too; `is_candidate` says which are offered.
std::vector<Json> invoice_candidates(
    const database::SQLiteStore& store, const sales::SalesRepository& repository);
std::vector<Json> receipt_candidates(const database::SQLiteStore& store);

// The transaction for which a document is sought.
struct SoughtFor {
    double amount = 0.0; // 0 while none is selected
    std::set<std::string> linked; // ids of the documents that it settles already
};
// Documents with an open amount; for money that flows back, those that were paid.
bool is_candidate(const Json& document, const SoughtFor& transaction);

}
