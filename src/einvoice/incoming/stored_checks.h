#pragma once

#include "database/store.h"
#include "einvoice/incoming/check.h"

namespace orvedo::einvoice {

// Keeps a verdict with its document, for every computer: the reports in place of older ones, and an event
// that decides whether finance may see the invoice. False when there is no verdict or the document is gone
// meanwhile. Throws when it could not be stored.
bool store_check(const database::SQLiteStore& store, const std::string& incoming_id, const FileCheck& check);

// The newest verdict with its findings; nothing when the document was never checked.
std::optional<FileCheck> load_check(const database::SQLiteStore& store, const std::string& incoming_id);

}
