#pragma once

#include "foundation/json.h"

#include <string>

// What a document says of itself. Each of these facts stands at several places of the record, and former
// versions of the program left others there: what the editor shows counts, for every reader.
namespace orvedo::sales {

// INVOICE unless it names another.
std::string document_type(const Json& document);
// Empty for one that has none yet. `snapshot_primary_id` tells under which it is stored.
std::string document_number(const Json& document);
// As the document has it, not normalised.
std::string document_status(const Json& document);
// Dates as they were typed; empty when there is none.
std::string document_date(const Json& document);
std::string document_due_date(const Json& document);
// "EUR" unless it names another.
std::string document_currency(const Json& document);

}
