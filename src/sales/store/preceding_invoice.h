#pragma once

#include "foundation/json.h"

#include <optional>
#include <string>

namespace SQLite {
class Database;
}

// The stored invoice that another one corrects or cancels.
namespace orvedo::sales {

class SalesRepository;

// By its number as a person typed it, among those that were issued.
std::optional<Json> find_issued_invoice(const SalesRepository& repository, const std::string& typed);

// Notes in an invoice that is about to be stored what it does to the one that it names, and what is settled
// of that one. Works within the caller's transaction.
void note_preceding_effect(SQLite::Database& db, Json& invoice);

}
