#pragma once

#include <SQLiteCpp/Database.h>
#include <string_view>

namespace orvedo::database {

// Notes a changed record for the other workstations, within the caller's transaction. Domains are
// `snapshots`, `customers`, `suppliers` and `vendors`, operations `UPSERT` and `DELETE`. Does nothing in a
// database without journal; other errors are thrown, and callers log them and save all the same.
void append_change_journal_entry(SQLite::Database& db, std::string_view domain, std::string_view entity_id,
    std::string_view operation, std::string_view changed_by = {});

// The highest sequence number so far, 0 without journal: unchanged means that nobody has changed a record.
long long change_journal_revision(SQLite::Database& db);

}
