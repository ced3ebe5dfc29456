#pragma once

#include "database/rows.h"
#include "foundation/json.h"
#include "sales/document/archive_row.h"

#include <string>
#include <vector>

// Rows of `snapshots`: the current version of each invoice. Lists are answered from the columns, so that no
// document has to be read for them.
namespace orvedo::sales {

void write_snapshot_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot);

struct SnapshotList {
    std::vector<ArchiveRow> rows; // last change first
    size_t unfilled = 0; // rows of an older version, whose documents had to be read
};

SnapshotList list_snapshot_rows(SQLite::Database& db, const std::string& type);
// Fills the list columns of that many older rows from their documents.
void fill_list_columns(SQLite::Database& db, int limit);

// Invoices that the oldest versions kept in a table of their own; empty in every other database.
std::vector<ArchiveRow> list_oldest_invoices(SQLite::Database& db);

}
