#pragma once

#include "database/rows.h"
#include "foundation/json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Where documents stand in the database: offers and order confirmations in tables of their own, which keep
// deleted rows, everything else in `snapshots`. The functions work within the caller's transaction.
namespace orvedo::sales {

struct StoredDocument {
    std::string doc_id;
    std::string status; // that of the row when the stored text is damaged
    Json snapshot; // then null
    std::string payload;
};

// The document with exactly that id.
std::optional<StoredDocument> read_document(
    SQLite::Database& db, const std::string& type, const std::string& id);
// The stored id that a requested one means: the id itself, the one of that version, or one that differs only
// in separators. Empty when there is none.
std::string find_document_id(SQLite::Database& db, const std::string& type, const std::string& requested);
std::vector<std::string> document_ids_with_prefix(
    SQLite::Database& db, const std::string& type, const std::string& prefix);
// True also for a deleted offer or order confirmation.
bool is_document_known(SQLite::Database& db, const std::string& type, const std::string& id);

void write_document(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot);
bool remove_document(SQLite::Database& db, const std::string& type, const std::string& id);

}
