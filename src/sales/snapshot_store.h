#pragma once

#include "database/rows.h"
#include "foundation/json.h"
#include "sales/archive_row.h"

#include <string>
#include <vector>

// Rows of `snapshots`: the current version of each invoice. Lists are answered from the columns, so that no
// document has to be read for them.
namespace orvedo::sales {

void write_snapshot_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot);

// Last change first.
std::vector<ArchiveRow> list_snapshot_rows(SQLite::Database& db, const std::string& type);
// Rows of older versions have no list columns: fills them from the documents. Answers how many.
int fill_list_columns(SQLite::Database& db);

}
