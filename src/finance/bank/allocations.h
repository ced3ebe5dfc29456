#pragma once

#include "database/store.h"

#include <map>
#include <string>
#include <unordered_map>

// What the links between bank transactions and documents add up to: one query each, however long the lists.
namespace orvedo::finance {

// Money received less money paid, in cents, by the id of the linked document. A returned direct debit takes
// back what the payment brought.
using MoneyFlow = std::unordered_map<std::string, long long>;
MoneyFlow money_flow_of_invoices(const database::SQLiteStore& store);
MoneyFlow money_flow_of_incoming_documents(const database::SQLiteStore& store);
// Of one document, as it stands now.
long long money_flow_of(
    const database::SQLiteStore& store, const std::string& target_type, const std::string& target_id);

// Payments made that no document covers yet.
struct UnmatchedPayments {
    int count = 0;
    std::string last_date; // 2026-01-31
};
// By the receiver's IBAN as `normalize_bank_match_iban` writes it.
std::map<std::string, UnmatchedPayments> read_unmatched_payments(const database::SQLiteStore& store);

}
