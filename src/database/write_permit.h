#pragma once

#include <SQLiteCpp/Database.h>
#include <filesystem>
#include <functional>

// The last word on every change of business rows in a shared database. It is asked inside the transaction,
// right before its commit: who has lost the lock a moment ago stores nothing any more.
namespace orvedo::database {

// May be called on any thread. Set once by the program; without one, nothing is asked.
using WritePermit = std::function<bool(const std::filesystem::path& db_path)>;
void set_write_permit(WritePermit permit);

// From now on this connection commits only with the permit. A refusal ends in an SQLite::Exception for which
// `is_permit_refusal` is true, and the transaction is undone.
void require_write_permit(SQLite::Database& db);
bool is_permit_refusal(const SQLite::Exception& error);

}
