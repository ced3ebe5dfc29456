/*
 * Works out how much of a document is paid by linked bank transactions, and which outgoing
 * payments still lack a link. The read functions run one statement, and add turns its rows into
 * payments in signed cents by target id. A caller takes the sum for one document from of and
 * passes it to open_cents with the amount due.
 */
#include "finance/bank/allocations.h"

#include "database/rows.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/negligible.h"
#include "foundation/json_access.h"

#include <cmath>

namespace orvedo::finance {

namespace {

// A link has its time in UTC, a document in local time. Where none can be read, it was archived long ago.
// CASE keeps SQLite from looking at the document of each payment: AND works out both of its sides.
constexpr const char* LINKED
    = "SELECT l.target_id, t.currency, substr(t.booking_date, 1, 10), t.amount, l.mapped_amount,"
      " CASE WHEN t.amount < 0 THEN EXISTS (SELECT 1 FROM snapshots s WHERE s.doc_type = 'INVOICE'"
      " AND s.doc_id = l.target_id AND s.status = 'ARCHIVED' AND l.created_at >= coalesce(datetime(coalesce("
      "CASE WHEN json_valid(s.payload_json) THEN s.payload_json ->> '$.meta.status_updated_at' END,"
      " s.updated_at), 'utc'), '')) END"
      " FROM bank_tx_links l JOIN bank_transactions t ON t.id = l.bank_transaction_id"
      " WHERE l.target_type IN (?, ?)";

}

// Both signs give a positive rest: 10000 due with 4000 linked leaves 6000, and -5000 due with
// -2000 linked leaves 3000.
long long open_cents(const AmountDue& due, const LinkedMoney& linked)
{
    const auto open = due.cents < 0 ? linked.cents - due.cents : due.cents - linked.cents;
    return linked.settles || is_negligible(open) ? 0 : open;
}

void LinkedPayments::add(SQLite::Statement& rows)
{
    while (rows.executeStep()) {
        // Rounding is needed because 19.99 * 100 lies just below 1999 as a double. The link's own
        // sign is dropped and that of the transaction used. Columns are read by position, so their
        // order in LINKED matters.
        const auto amount = std::llround(rows.getColumn(3).getDouble() * 100);
        const auto linked = std::llround(std::abs(rows.getColumn(4).getDouble()) * 100);
        payments_[rows.getColumn(0).getString()].push_back({currency_or_euro(rows.getColumn(1).getString()),
            rows.getColumn(2).getString(), amount < 0 ? -linked : linked,
            is_negligible(std::abs(amount) - linked), rows.getColumn(5).getInt() != 0});
    }
}

LinkedPayments LinkedPayments::read(SQLite::Database& db, const std::string& target_type)
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    SQLite::Statement rows(db, LINKED);
    // The statement has two places for names; with a single alias, front and back are the same.
    database::bind_values(rows, {names.front(), names.back()});
    LinkedPayments payments;
    payments.add(rows);
    return payments;
}

LinkedPayments LinkedPayments::read(const database::SQLiteStore& store, const std::string& target_type)
{
    auto db = store.conn();
    return read(db, target_type);
}

LinkedPayments LinkedPayments::read(
    SQLite::Database& db, const std::string& target_type, const std::string& target_id)
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    // Can be appended because LINKED ends inside its WHERE clause.
    SQLite::Statement rows(db, std::string(LINKED) + " AND l.target_id = ?");
    database::bind_values(rows, {names.front(), names.back(), target_id});
    LinkedPayments payments;
    payments.add(rows);
    return payments;
}

// The span points into this object: it must not outlive it or be kept across another add.
std::span<const LinkedPayment> LinkedPayments::list(const std::string& target_id) const
{
    const auto found = payments_.find(target_id);
    return found == payments_.end() ? std::span<const LinkedPayment>() : found->second;
}

LinkedMoney LinkedPayments::of(const std::string& target_id, std::string_view currency) const
{
    LinkedMoney money;
    const auto own = currency_or_euro(currency);
    // Foreign amounts are not converted. A euro invoice with one whole dollar payment has 0 cents
    // linked but is settled; if that payment came back, 1 - 1 = 0 and it is open again.
    int whole_payments = 0; // in another currency, less those that came back
    for (const auto& payment : list(target_id))
        if (payment.currency == own)
            money.cents += payment.cents;
        else if (payment.is_whole)
            whole_payments += payment.cents < 0 ? -1 : 1;
    money.settles = whole_payments != 0;
    return money;
}

std::map<std::string, UnmatchedPayments> read_unmatched_payments(const database::SQLiteStore& store)
{
    auto db = store.conn();
    std::map<std::string, UnmatchedPayments> payments;
    // Links are summed per transaction before the join, so a payment split over several counts
    // once. One of -100.00 with 60.00 linked is 4000 cents short.
    for (const Json& row : database::query(db,
             "SELECT t.counterparty_iban AS iban, count(*) AS count, max(substr(t.booking_date, 1, 10)) AS"
             " last_date FROM bank_transactions t LEFT JOIN (SELECT bank_transaction_id,"
             " SUM(mapped_amount) AS linked FROM bank_tx_links GROUP BY bank_transaction_id) l"
             " ON l.bank_transaction_id = t.id WHERE t.amount < 0 AND coalesce(t.counterparty_iban, '') <> ''"
             " AND ROUND(-t.amount * 100) > ROUND(coalesce(l.linked, 0) * 100) + ?"
             " GROUP BY t.counterparty_iban",
             {NEGLIGIBLE_CENTS})) {
        const auto iban = normalize_bank_match_iban(text_at(row, "iban"));
        if (iban.empty())
            continue;
        // The query groups by the IBAN as written; spellings that normalize alike meet here,
        // adding their counts and keeping the later date.
        auto& known = payments[iban];
        known.count += as_int(get(row, "count"));
        known.last_date = std::max(known.last_date, text_at(row, "last_date"));
    }
    return payments;
}

}
