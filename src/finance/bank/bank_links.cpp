/*
 * Reads and changes the rows of bank_tx_links, each of which gives an amount of one bank
 * transaction to one document. OF_TARGET, filled by target_values, finds a document's links under
 * today's word for its type and under the older one. Methods that return link rows translate the
 * type to today's word on the way out. Changes run inside a transaction and leave the rules to
 * link_payment and remove_payment_link.
 */
#include "finance/bank/bank_links.h"

#include "database/store_sql.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::finance {

using namespace database;

namespace {

// Expects the table under the alias l. The numbered places let a query add its own conditions from
// ?4 on.
constexpr const char* OF_TARGET = "l.target_type IN (?1, ?2) AND l.target_id = ?3";

// The values of OF_TARGET.
Values target_values(std::string_view target_type, const std::string& target_id)
{
    // A type without an older word has one name, which then fills both places: front and back are
    // the same. "INCOMING" gives "INCOMING_DOC" and "INCOMING".
    const auto names = get_bank_link_target_type_aliases(target_type);
    return {names.front(), names.back(), target_id};
}

Records with_target_type(Records links)
{
    for (auto& link : links)
        link["target_type"] = normalize_bank_link_target_type(text_at(link, "target_type"));
    return links;
}

// Tries the read-only connection first and falls back to the ordinary one when SQLite refuses it,
// with the same waiting time for both.
SQLite::Database fast_connection(const SQLiteStore& store)
{
    constexpr double WAIT_SEC = 2.0;
    try {
        return store.conn_readonly_fast(WAIT_SEC);
    } catch (const SQLite::Exception&) {
        return store.conn(WAIT_SEC);
    }
}

}

long long BankLinks::create_bank_tx_link(const PaymentLink& link, const std::optional<AmountDue>& due) const
{
    return in_transaction(store_, [&](SQLite::Database& db) { return link_payment(db, link, due); });
}

void BankLinks::delete_bank_tx_link(long long link_id) const
{
    in_transaction(store_, [&](SQLite::Database& db) { remove_payment_link(db, link_id); });
}

void BankLinks::delete_links_of_bank_tx(long long tx_id) const
{
    // The ids are read in full before the first link goes, so removing rows does not disturb the
    // loop. Each goes through remove_payment_link, as a plain DELETE would pass over its rules.
    in_transaction(store_, [&](SQLite::Database& db) {
        for (const Json& link :
            query(db, "SELECT id FROM bank_tx_links WHERE bank_transaction_id = ? ORDER BY id", {tx_id}))
            remove_payment_link(db, get(link, "id").get<long long>());
    });
}

// Of links 7 and 12 between the same payment and document, 7 is deleted plainly and 12 goes
// through remove_payment_link, which so runs once for the pair. Without a link nothing happens.
void BankLinks::delete_bank_tx_link_by_target(
    long long tx_id, const std::string& target_id, const std::string& target_type) const
{
    in_transaction(store_, [&](SQLite::Database& db) {
        auto values = target_values(target_type, target_id);
        // The order of the values has to follow the numbers in the SQL: the transaction is ?4, and
        // the newest link, known only after the first query, becomes ?5.
        values.emplace_back(tx_id);
        const auto condition = fmt::format("{} AND l.bank_transaction_id = ?4", OF_TARGET);
        const auto newest
            = query_value(db, fmt::format("SELECT max(id) FROM bank_tx_links l WHERE {}", condition), values);
        if (newest.is_null())
            return;
        // An older version may have made the link a second time, under the older word for its type.
        values.push_back(newest);
        execute(db, fmt::format("DELETE FROM bank_tx_links AS l WHERE {} AND l.id <> ?5", condition), values);
        remove_payment_link(db, newest.get<long long>());
    });
}

// One row for each link, so a payment linked twice is listed twice. A link whose transaction is
// gone drops out here, while get_bank_tx_links_for_target keeps it, without date and purpose.
Records BankLinks::list_bank_transactions_for_target(
    const std::string& target_type, const std::string& target_id) const
{
    auto db = store_.conn();
    auto transactions = query(db,
        fmt::format("SELECT t.*, l.mapped_amount, l.created_at AS link_created_at FROM bank_tx_links l"
                    " JOIN bank_transactions t ON t.id = l.bank_transaction_id WHERE {}"
                    " ORDER BY t.booking_date DESC, l.id DESC",
            OF_TARGET),
        target_values(target_type, target_id));
    for (auto& transaction : transactions)
        transaction["direction"] = normalize_bank_tx_direction(text_at(transaction, "direction"));
    return transactions;
}

Records BankLinks::get_links_for_bank_tx(long long tx_id) const
{
    auto db = store_.conn();
    return with_target_type(query(
        db, "SELECT * FROM bank_tx_links WHERE bank_transaction_id = ? ORDER BY created_at, id", {tx_id}));
}

// Within a transaction the links stay in order of creation. A transaction without links has no
// entry, so look it up with find or contains.
std::map<long long, Records> BankLinks::get_links_by_bank_tx() const
{
    auto db = store_.conn();
    std::map<long long, Records> links;
    for (auto& link : with_target_type(query(db, "SELECT * FROM bank_tx_links ORDER BY created_at, id")))
        links[link["bank_transaction_id"].get<long long>()].push_back(std::move(link));
    return links;
}

Records BankLinks::get_bank_tx_links_for_target(
    const std::string& target_type, const std::string& target_id) const
{
    auto db = store_.conn();
    return with_target_type(query(db,
        fmt::format("SELECT l.*, t.booking_date, t.purpose FROM bank_tx_links l"
                    " LEFT JOIN bank_transactions t ON t.id = l.bank_transaction_id WHERE {} ORDER BY l.id",
            OF_TARGET),
        target_values(target_type, target_id)));
}

// Counts links and not payments: one stored under both type words counts twice.
int BankLinks::count_bank_tx_links_for_target(
    const std::string& target_type, const std::string& target_id) const
{
    auto db = store_.conn();
    return as_int(query_value(db, fmt::format("SELECT COUNT(*) FROM bank_tx_links l WHERE {}", OF_TARGET),
        target_values(target_type, target_id)));
}

// The keys of the answer are the trimmed ids: " 12", "12" and "" give the single key "12". Each
// starts at 0 and keeps it if the query finds no link.
std::map<std::string, double> BankLinks::sum_allocated_for_invoices(
    const std::vector<std::string>& invoice_ids) const
{
    std::map<std::string, double> sums;
    auto ids = Json::array();
    for (const auto& id : invoice_ids)
        if (const auto wanted = trimmed(id); !wanted.empty() && sums.emplace(wanted, 0.0).second)
            ids.push_back(wanted);
    if (sums.empty())
        return sums;

    auto db = fast_connection(store_);
    // The ids travel as one JSON list in a single bound value, so their number does not run into
    // SQLite's limit on parameters. Grouping by id alone adds up links under both type words.
    const auto rows = query(db,
        "SELECT target_id, SUM(mapped_amount) AS paid FROM bank_tx_links WHERE target_type IN (?, ?)"
        " AND target_id IN (SELECT value FROM json_each(?)) GROUP BY target_id",
        {TARGET_TYPE_OUTGOING_INVOICE, "INVOICE", ids});
    for (const auto& row : rows)
        sums[text_at(row, "target_id")] = number_at(row, "paid");
    return sums;
}

double BankLinks::sum_allocated_for_invoice(const std::string& invoice_id) const
{
    const auto sums = sum_allocated_for_invoices({invoice_id});
    // Takes the only entry instead of looking up invoice_id, because the key has been trimmed. A
    // blank id leaves no entry and gives 0.
    return sums.empty() ? 0.0 : sums.begin()->second;
}

// Unlike the sums for invoices, this one takes the id as it stands, blanks included. SUM over no
// links is NULL, hence as_number.
double BankLinks::sum_allocated_for_incoming_document(const std::string& doc_id) const
{
    auto db = store_.conn();
    return as_number(
        query_value(db, fmt::format("SELECT SUM(l.mapped_amount) FROM bank_tx_links l WHERE {}", OF_TARGET),
            target_values(TARGET_TYPE_INCOMING_DOC, doc_id)));
}

}
