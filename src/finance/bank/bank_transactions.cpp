/*
 * Stores booked transactions and reads them back. Storing only inserts: a transaction that is
 * there already stays as it is, and the database's unique constraint is what recognises it.
 * Whatever is read passes through with_direction, so callers see "CREDIT" and "DEBIT" even where a
 * row holds the bank's own word. The lists add up the links of each transaction as they are read.
 */
#include "finance/bank/bank_transactions.h"

#include "database/store_sql.h"
#include "finance/bank/bank_terms.h"

#include <sqlite3.h>

namespace orvedo::finance {

using namespace database;

namespace {

Records with_direction(Records transactions)
{
    for (auto& transaction : transactions)
        transaction["direction"] = normalize_bank_tx_direction(text_at(transaction, "direction"));
    return transactions;
}

}

bool BankTransactions::upsert_bank_transaction(const Json& transaction)
{
    auto row = Json::object();
    // Only these columns are taken over; other keys of the transaction are ignored.
    for (const auto* column : {"bank_profile_id", "bank_import_run_id", "tx_uid", "tx_fingerprint",
             "booking_date", "value_date", "amount", "currency", "direction", "counterparty_name",
             "counterparty_iban", "counterparty_bic", "purpose", "refs_json"})
        row[column] = get(transaction, column);
    if (is_missing(transaction, "currency"))
        row["currency"] = "EUR";
    row["direction"] = normalize_bank_tx_direction(as_text(row["direction"]));
    // Inserting is itself the test for a duplicate, so no other writer can slip in between a test
    // and the insert. The extended error code is needed because the short one is the same for a
    // broken NOT NULL or foreign key.
    try {
        auto db = store_.conn();
        insert_row(db, "bank_transactions", row);
        return true;
    } catch (const SQLite::Exception& error) {
        // The fingerprint is the only thing that must be unique; every other refusal is a fault.
        if (error.getExtendedErrorCode() == SQLITE_CONSTRAINT_UNIQUE)
            return false;
        throw;
    }
}

std::optional<Json> BankTransactions::get_bank_transaction(long long id) const
{
    auto db = store_.conn();
    return first(with_direction(query(db, "SELECT * FROM bank_transactions WHERE id = ?", {id})));
}

// With profile 0 the first half of the condition holds for every row. The left join keeps
// transactions without an import run, with an empty import_time.
Records BankTransactions::list_bank_transactions(long long profile_id) const
{
    auto db = store_.conn();
    return with_direction(query(db,
        "SELECT t.*, r.import_time,"
        " (SELECT COALESCE(SUM(mapped_amount), 0) FROM bank_tx_links WHERE bank_transaction_id = t.id)"
        " AS allocated_amount"
        " FROM bank_transactions t LEFT JOIN bank_import_runs r ON r.id = t.bank_import_run_id"
        " WHERE ?1 = 0 OR t.bank_profile_id = ?1 ORDER BY t.booking_date DESC, t.id DESC",
        {profile_id}));
}

// Here 0 does not stand for all accounts. The amount is compared without its sign: -119.70 with
// 119.60 linked is 11970 against 11960 and is listed; at 119.70 or more it drops out.
Records BankTransactions::list_unmatched_bank_transactions(long long profile_id) const
{
    auto db = store_.conn();
    // In cents: three payments of 39.90 cover 119.70, though their sum as a floating-point number falls
    // short.
    return with_direction(query(db,
        "SELECT * FROM (SELECT t.*,"
        " (SELECT COALESCE(SUM(mapped_amount), 0) FROM bank_tx_links WHERE bank_transaction_id = t.id)"
        " AS allocated_amount"
        " FROM bank_transactions t WHERE t.bank_profile_id = ?)"
        " WHERE ROUND(ABS(amount) * 100) > ROUND(allocated_amount * 100) ORDER BY booking_date DESC, id DESC",
        {profile_id}));
}

}
