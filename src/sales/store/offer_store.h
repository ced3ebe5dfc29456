#pragma once

#include "database/rows.h"
#include "foundation/json.h"
#include "sales/document/document_records.h"

#include <string>
#include <vector>

// Rows of `offers` and `order_confirmations`; the type is OFFER or OC. A deleted row stays in its table and
// comes back to life when its document is saved again.
namespace orvedo::sales {

void write_offer_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot);
bool mark_offer_deleted(SQLite::Database& db, const std::string& type, const std::string& id);
// Also deleted ones.
bool is_offer_known(SQLite::Database& db, const std::string& type, const std::string& id);

std::string format_address(const Json& buyer);

// Called by nothing yet: the program lists every type by `sales/store/document_list.h`.

// Newest first.
std::vector<SalesListRow> list_offer_rows(
    SQLite::Database& db, const std::string& type, const SalesListFilter& filter);
// The same for documents that are only files.
SalesListRow offer_row_from(const Json& snapshot, const std::string& type);
bool offer_filter_matches(const SalesListRow& row, const SalesListFilter& filter);

}
