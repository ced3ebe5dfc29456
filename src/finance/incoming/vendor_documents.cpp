#include "finance/incoming/vendor_documents.h"

#include "database/rows.h"
#include "foundation/json_access.h"

namespace orvedo::finance {

std::map<std::string, VendorDocuments> read_vendor_documents(const database::SQLiteStore& store)
{
    auto db = store.conn();
    std::map<std::string, VendorDocuments> vendors;
    // A cent may be missing: the documents' amounts were typed or read from paper.
    for (const Json& row : database::query(db,
             "SELECT trim(d.vendor_number) AS vendor, count(*) AS total,"
             " SUM(ROUND(coalesce(l.linked, 0) * 100) < ROUND(coalesce(d.amount_gross, 0) * 100) - 1)"
             " AS unlinked"
             " FROM incoming_documents d LEFT JOIN (SELECT target_id, SUM(mapped_amount) AS linked"
             " FROM bank_tx_links WHERE target_type IN ('INCOMING_DOC', 'INCOMING') GROUP BY target_id) l"
             " ON l.target_id = d.id WHERE trim(coalesce(d.vendor_number, '')) <> '' GROUP BY 1"))
        vendors[text_at(row, "vendor")] = {as_int(get(row, "total")), as_int(get(row, "unlinked"))};
    return vendors;
}

}
