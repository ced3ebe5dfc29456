/*
 * Builds the list of bank transactions for one account or for all, and tells how far documents
 * cover each of them. list_transactions first loads the link sums and the import days into maps,
 * then walks the transactions, looks both up by id, and sorts at the end. The state is not stored
 * in the row but worked out on demand: waits_for_document asks link_state, which rests on
 * open_cents and the ignored flag.
 */
#include "finance/bank/transaction_list.h"

#include "database/rows.h"
#include "finance/bank/negligible.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>

namespace orvedo::finance {

namespace {

// The query must yield the key in column 0 and the value in column 1. Of a repeated key the first
// row stays, as emplace does not overwrite.
template <class Value>
std::unordered_map<long long, Value> read_pairs(SQLite::Database& db, const char* sql)
{
    SQLite::Statement rows(db, sql);
    std::unordered_map<long long, Value> pairs;
    while (rows.executeStep())
        if constexpr (std::is_same_v<Value, double>)
            pairs.emplace(rows.getColumn(0).getInt64(), rows.getColumn(1).getDouble());
        else
            pairs.emplace(rows.getColumn(0).getInt64(), rows.getColumn(1).getString());
    return pairs;
}

// Assigns into the existing string, so that a buffer used for row after row can keep its memory.
void read_text(SQLite::Statement& rows, int index, std::string& text)
{
    const auto column = rows.getColumn(index);
    text.assign(column.getText(), static_cast<size_t>(column.getBytes()));
}

}

long long TransactionRow::open_cents() const
{
    // Both sides are rounded to cents before the subtraction, so that binary fractions leave no
    // stray cent: -119.00 with 100.00 allocated gives 11900 - 10000 = 1900. If more is allocated
    // than the amount, the result is 0.
    return std::max(0LL, std::llround(std::abs(amount) * 100) - std::llround(allocated * 100));
}

const char* link_state_text(LinkState state)
{
    // Indexed by the enum's value: the order must stay that of LinkState.
    constexpr const char* TEXTS[] = {"Unzugeordnet", "Teilzugeordnet", "Zugeordnet", "Ignoriert"};
    return TEXTS[static_cast<int>(state)];
}

LinkState link_state(const TransactionRow& row)
{
    if (row.ignored)
        return LinkState::ignored;
    // Asked before the allocated sum, so that a transaction of 0.00 counts as linked although
    // nothing is allocated to it.
    if (is_negligible(row.open_cents()))
        return LinkState::linked;
    return is_negligible(std::llround(row.allocated * 100)) ? LinkState::unlinked : LinkState::partial;
}

bool waits_for_document(const TransactionRow& row)
{
    const auto state = link_state(row);
    return state == LinkState::unlinked || state == LinkState::partial;
}

std::vector<TransactionRow> list_transactions(const database::SQLiteStore& store, long long profile_id)
{
    auto db = store.conn();
    const auto links = read_pairs<double>(
        db, "SELECT bank_transaction_id, SUM(mapped_amount) FROM bank_tx_links GROUP BY bank_transaction_id");
    const auto runs
        = read_pairs<std::string>(db, "SELECT id, substr(import_time, 1, 10) FROM bank_import_runs");

    // Joined and sorted here: SQLite would carry all texts through its sorter. The plus keeps it from jumping
    // about in the file along an index.
    SQLite::Statement rows(db,
        "SELECT id, amount, bank_import_run_id, booking_date, currency, counterparty_name, counterparty_iban,"
        " purpose, status FROM bank_transactions WHERE ?1 = 0 OR +bank_profile_id = ?1");
    rows.bind(1, static_cast<int64_t>(profile_id));
    // In the order of the query's columns 3 to 7; the status follows as column 8. A change to
    // either list must be made in both.
    constexpr std::string TransactionRow::*TEXTS[]
        = {&TransactionRow::booking_date, &TransactionRow::currency, &TransactionRow::counterparty_name,
            &TransactionRow::counterparty_iban, &TransactionRow::purpose};
    std::vector<TransactionRow> found;
    std::string status;
    while (rows.executeStep()) {
        auto& row = found.emplace_back();
        row.id = rows.getColumn(0).getInt64();
        row.amount = rows.getColumn(1).getDouble();
        if (const auto linked = links.find(row.id); linked != links.end())
            row.allocated = linked->second;
        if (const auto run = runs.find(rows.getColumn(2).getInt64()); run != runs.end())
            row.import_date = run->second;
        int index = 3;
        for (const auto text : TEXTS)
            read_text(rows, index++, row.*text);
        if (row.currency.empty())
            row.currency = "EUR";
        read_text(rows, index, status);
        // An exact "OPEN" is settled by the comparison alone; any other status is trimmed and
        // upper-cased first.
        row.ignored = status != "OPEN" && to_upper(trimmed(status)) == "IGNORED";
    }

    std::vector<size_t> order(found.size());
    std::iota(order.begin(), order.end(), size_t(0));
    // Sorts places instead of the rows themselves. The views point into `found`, so its rows may
    // be moved only after the sort. Dates in ISO form compare as text; on the same day the higher
    // id comes first.
    std::ranges::sort(order, std::greater{}, [&](size_t place) {
        return std::pair(std::string_view(found[place].booking_date), found[place].id);
    });
    std::vector<TransactionRow> result;
    result.reserve(found.size());
    for (const auto place : order)
        result.push_back(std::move(found[place]));
    return result;
}

}
