/*
 * Sums the links of a transaction in an inner query, then filters the outer rows by that sum, so
 * that one statement yields the payments with an open rest and no received document.
 */
#include "finance/incoming/missing_receipts.h"

#include "database/rows.h"
#include "finance/bank/negligible.h"

namespace orvedo::finance {

// A payment of -100.00 with 60.00 allocated leaves 4000 cents to compare with NEGLIGIBLE_CENTS.
// The sign of the amount decides where no direction is stored.
std::vector<Json> read_payments_without_receipt(const database::SQLiteStore& store)
{
    auto db = store.conn();
    // Where there are accounts, transactions without one are left-overs.
    return database::query(db,
        "SELECT t.id, t.booking_date, t.amount, t.currency, t.counterparty_name, t.purpose, allocated_amount"
        " FROM (SELECT *, coalesce((SELECT SUM(abs(l.mapped_amount)) FROM bank_tx_links l"
        " WHERE l.bank_transaction_id = b.id), 0) AS allocated_amount FROM bank_transactions b) t"
        " WHERE (upper(trim(coalesce(t.direction, ''))) IN ('DEBIT', 'DBIT')"
        "  OR (trim(coalesce(t.direction, '')) = '' AND t.amount < 0))"
        " AND ROUND((ABS(t.amount) - allocated_amount) * 100) > ?"
        " AND (t.bank_profile_id IN (SELECT id FROM bank_profiles)"
        "  OR NOT EXISTS (SELECT 1 FROM bank_profiles))"
        " AND NOT EXISTS (SELECT 1 FROM bank_tx_links l WHERE l.bank_transaction_id = t.id"
        "  AND l.target_type IN ('INCOMING_DOC', 'INCOMING'))"
        " ORDER BY t.booking_date DESC, t.id DESC",
        {NEGLIGIBLE_CENTS});
}

}
