/*
 * Counts received documents per vendor, and those with money still open, by setting each
 * document's due amount against its linked payments.
 */
#include "finance/incoming/vendor_documents.h"

#include "database/rows.h"
#include "finance/bank/bank_terms.h"
#include "finance/matching/amount_due.h"
#include "foundation/json_access.h"

namespace orvedo::finance {

std::map<std::string, VendorDocuments> read_vendor_documents(const database::SQLiteStore& store)
{
    auto db = store.conn();
    const auto payments = LinkedPayments::read(db, TARGET_TYPE_INCOMING_DOC);
    std::map<std::string, VendorDocuments> vendors;
    for (const Json& document : database::query(db,
             "SELECT id, trim(vendor_number) AS vendor, amount_payable, amount_gross, currency"
             " FROM incoming_documents WHERE trim(coalesce(vendor_number, '')) <> ''")) {
        // The number was trimmed in SQL, so " L-7 " and "L-7" share one entry.
        auto& vendor = vendors[text_at(document, "vendor")];
        const auto due = receipt_due(document);
        ++vendor.total;
        // The comparison adds 1 or 0; payments are looked up in the document's currency.
        vendor.unlinked += open_cents(due, payments.of(text_at(document, "id"), due.currency)) > 0;
    }
    return vendors;
}

}
