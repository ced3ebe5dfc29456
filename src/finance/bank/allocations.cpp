#include "finance/bank/allocations.h"

#include "database/rows.h"
#include "finance/bank/bank_terms.h"
#include "foundation/json_access.h"

#include <fmt/format.h>

namespace orvedo::finance {

namespace {

constexpr const char* FLOW = "SUM(CAST(ROUND(ABS(l.mapped_amount) * 100) AS INTEGER)"
                             " * CASE WHEN t.amount < 0 THEN -1 ELSE 1 END) FROM bank_tx_links l"
                             " JOIN bank_transactions t ON t.id = l.bank_transaction_id"
                             " WHERE l.target_type IN (?, ?)";

constexpr const char* LINKED
    = "SELECT l.target_id, t.currency, SUM(CAST(ROUND(ABS(l.mapped_amount) * 100) AS INTEGER)"
      " * CASE WHEN t.amount < 0 THEN -1 ELSE 1 END),"
      " SUM((ABS(ABS(t.amount) - ABS(l.mapped_amount)) < 0.015) * CASE WHEN t.amount < 0 THEN -1 ELSE 1 END)"
      " FROM bank_tx_links l JOIN bank_transactions t ON t.id = l.bank_transaction_id"
      " WHERE l.target_type IN (?, ?)";

MoneyFlow money_flow(const database::SQLiteStore& store, const char* target_type)
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    auto db = store.conn();
    SQLite::Statement rows(db, fmt::format("SELECT l.target_id, {} GROUP BY l.target_id", FLOW));
    database::bind_values(rows, {names.front(), names.back()});
    MoneyFlow flow;
    while (rows.executeStep())
        flow.emplace(rows.getColumn(0).getString(), rows.getColumn(1).getInt64());
    return flow;
}

}

long long open_cents(const AmountDue& due, const LinkedMoney& linked)
{
    constexpr long long TOLERANCE = 1;
    const auto open = due.cents < 0 ? linked.cents - due.cents : due.cents - linked.cents;
    return linked.settles || open <= TOLERANCE ? 0 : open;
}

void LinkedPayments::add(SQLite::Statement& rows)
{
    while (rows.executeStep())
        sums_[rows.getColumn(0).getString()].push_back({currency_or_euro(rows.getColumn(1).getString()),
            rows.getColumn(2).getInt64(), rows.getColumn(3).getInt64()});
}

LinkedPayments LinkedPayments::read(SQLite::Database& db, const std::string& target_type)
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    SQLite::Statement rows(db, fmt::format("{} GROUP BY l.target_id, t.currency", LINKED));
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
    SQLite::Statement rows(
        db, fmt::format("{} AND l.target_id = ? GROUP BY l.target_id, t.currency", LINKED));
    database::bind_values(rows, {names.front(), names.back(), target_id});
    LinkedPayments payments;
    payments.add(rows);
    return payments;
}

LinkedMoney LinkedPayments::of(const std::string& target_id, std::string_view currency) const
{
    LinkedMoney money;
    const auto found = sums_.find(target_id);
    if (found == sums_.end())
        return money;
    const auto own = currency_or_euro(currency);
    for (const auto& sum : found->second)
        if (sum.currency == own)
            money.cents += sum.cents;
        else
            money.settles |= sum.whole_payments != 0;
    return money;
}

MoneyFlow money_flow_of_invoices(const database::SQLiteStore& store)
{
    return money_flow(store, TARGET_TYPE_OUTGOING_INVOICE);
}

MoneyFlow money_flow_of_incoming_documents(const database::SQLiteStore& store)
{
    return money_flow(store, TARGET_TYPE_INCOMING_DOC);
}

std::map<std::string, UnmatchedPayments> read_unmatched_payments(const database::SQLiteStore& store)
{
    auto db = store.conn();
    std::map<std::string, UnmatchedPayments> payments;
    for (const Json& row : database::query(db,
             "SELECT t.counterparty_iban AS iban, count(*) AS count, max(substr(t.booking_date, 1, 10)) AS"
             " last_date FROM bank_transactions t LEFT JOIN (SELECT bank_transaction_id,"
             " SUM(mapped_amount) AS linked FROM bank_tx_links GROUP BY bank_transaction_id) l"
             " ON l.bank_transaction_id = t.id WHERE t.amount < 0 AND coalesce(t.counterparty_iban, '') <> ''"
             " AND ROUND(-t.amount * 100) > ROUND(coalesce(l.linked, 0) * 100)"
             " GROUP BY t.counterparty_iban")) {
        const auto iban = normalize_bank_match_iban(text_at(row, "iban"));
        if (iban.empty())
            continue;
        auto& known = payments[iban];
        known.count += as_int(get(row, "count"));
        known.last_date = std::max(known.last_date, text_at(row, "last_date"));
    }
    return payments;
}

}
