#pragma once

#include "database/rows.h"
#include "foundation/json.h"
#include "sales/worth/archive_row.h"

#include <string>
#include <vector>

// Lists of stored documents. They are answered from columns that each save fills, so that no document has to
// be read for them.
namespace orvedo::sales {

struct ListColumn {
    const char* name;
    Json value;
};

// What every table of documents keeps for its list.
std::vector<ListColumn> list_columns(const std::string& type, const Json& snapshot);

struct DocumentList {
    std::vector<ArchiveRow> rows; // newest first
    size_t unfilled = 0; // rows of an older version, whose documents had to be read
};

DocumentList list_document_rows(SQLite::Database& db, const std::string& type);
// Fills the columns of that many older rows from their documents.
void fill_list_columns(SQLite::Database& db, const std::string& type, int limit);

// Invoices that the oldest versions kept in a table of their own; empty in every other database.
std::vector<ArchiveRow> list_oldest_invoices(SQLite::Database& db);

}
