/*
 * Writes a vendor's number into a received document and records the assignment as an event.
 */
#include "finance/incoming/vendor_assignment.h"

#include "einvoice/incoming/incoming_documents.h"
#include "foundation/json_access.h"

namespace orvedo::finance {

bool enter_new_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name)
{
    einvoice::IncomingDocuments documents(store);
    const auto document = documents.get_incoming_document(document_id);
    if (!document)
        return false;
    // Read before the change, because the event has to keep the number that is replaced below.
    const auto previous = trimmed_at(*document, "vendor_number");
    Json changes = {{"vendor_number", vendor_number}};
    // A name of blanks counts as missing. The event carries the given vendor_name even where the
    // document keeps its own.
    if (trimmed_at(*document, "vendor_name_raw").empty())
        changes["vendor_name_raw"] = vendor_name;
    documents.change_incoming_document(document_id, changes);
    documents.append_incoming_document_event(document_id, "assigned_vendor",
        {{"source", "contacts_create_vendor_from_incoming"}, {"vendor_number", vendor_number},
            {"vendor_name", vendor_name}, {"previous_vendor_number", previous}});
    return true;
}

}
