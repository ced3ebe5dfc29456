#include "finance/bank/transaction_list.h"

#include "database/rows.h"

#include <cmath>

namespace orvedo::finance {

namespace {

void read_text(SQLite::Statement& rows, int index, std::string& text)
{
    const auto column = rows.getColumn(index);
    text.assign(column.getText(), static_cast<size_t>(column.getBytes()));
}

}

long long TransactionRow::open_cents() const
{
    return std::max(0LL, std::llround(std::abs(amount) * 100) - std::llround(allocated * 100));
}

const char* link_state_text(LinkState state)
{
    constexpr const char* TEXTS[] = {"Unzugeordnet", "Teilzugeordnet", "Zugeordnet", "Ignoriert"};
    return TEXTS[static_cast<int>(state)];
}

LinkState link_state(const TransactionRow& row)
{
    if (row.ignored)
        return LinkState::ignored;
    if (std::llround(row.allocated * 100) == 0)
        return LinkState::unlinked;
    return row.open_cents() == 0 ? LinkState::linked : LinkState::partial;
}

std::vector<TransactionRow> list_transactions(const database::SQLiteStore& store, long long profile_id)
{
    auto db = store.conn();
    SQLite::Statement rows(db,
        "SELECT t.id, t.amount, coalesce(l.linked, 0), t.booking_date, substr(r.import_time, 1, 10),"
        " coalesce(t.currency, 'EUR'), t.counterparty_name, t.counterparty_iban, t.purpose,"
        " upper(trim(t.status)) = 'IGNORED' FROM bank_transactions t"
        " LEFT JOIN bank_import_runs r ON r.id = t.bank_import_run_id"
        " LEFT JOIN (SELECT bank_transaction_id, SUM(mapped_amount) AS linked FROM bank_tx_links"
        " GROUP BY bank_transaction_id) l ON l.bank_transaction_id = t.id"
        " WHERE ?1 = 0 OR t.bank_profile_id = ?1 ORDER BY t.booking_date DESC, t.id DESC");
    rows.bind(1, static_cast<int64_t>(profile_id));
    constexpr std::string TransactionRow::*TEXTS[]
        = {&TransactionRow::booking_date, &TransactionRow::import_date, &TransactionRow::currency,
            &TransactionRow::counterparty_name, &TransactionRow::counterparty_iban, &TransactionRow::purpose};
    std::vector<TransactionRow> result;
    while (rows.executeStep()) {
        auto& row = result.emplace_back();
        row.id = rows.getColumn(0).getInt64();
        row.amount = rows.getColumn(1).getDouble();
        row.allocated = rows.getColumn(2).getDouble();
        int index = 3;
        for (const auto text : TEXTS)
            read_text(rows, index++, row.*text);
        row.ignored = rows.getColumn(index).getInt() != 0;
    }
    return result;
}

}
