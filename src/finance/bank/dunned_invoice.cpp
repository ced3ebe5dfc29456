/*
 * Finds the id under which an invoice is stored when leading zeros may have been lost: the exact
 * id first, then one that matches without its zeros, else the id as given.
 */
#include "finance/bank/dunned_invoice.h"

#include "database/rows.h"

#include <fmt/format.h>

namespace orvedo::finance {

std::string dunned_invoice(SQLite::Database& db, const std::string& invoice_id)
{
    return database::query_value(db, "SELECT " + dunned_invoice_sql("?1"), {invoice_id}).get<std::string>();
}

// The column is pasted into the SQL, so pass a column name or a placeholder, not a value. With 42
// and a stored "0042" the second SELECT answers "0042"; its range from '0' to '1' admits only ids
// that begin with a zero.
std::string dunned_invoice_sql(const std::string& column)
{
    constexpr const char* SQL
        = "coalesce((SELECT doc_id FROM snapshots WHERE doc_type = 'INVOICE' AND doc_id = CAST({0} AS TEXT)),"
          " (SELECT doc_id FROM snapshots WHERE doc_type = 'INVOICE' AND doc_id >= '0' AND doc_id < '1'"
          " AND ltrim(doc_id, '0') = CAST({0} AS TEXT)), CAST({0} AS TEXT))";
    return fmt::format(fmt::runtime(SQL), column);
}

}
