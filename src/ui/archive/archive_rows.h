#pragma once

#include "finance/dunning/invoice_marks.h"
#include "sales/related/document_lists.h"
#include "ui/widgets/lists/list_columns.h"

#include <string>
#include <vector>

// What the tab "Archiv" shows: the invoices that are final or archived.
namespace orvedo::ui {

// Everything left empty does not filter.
struct ArchiveChoice {
    std::string year;
    std::string status; // "FINAL" or "ARCHIVED"
    std::string search; // in number and customer

    bool operator==(const ArchiveChoice&) const = default;
};

struct ArchiveListing {
    std::vector<Json>
        rows; // members named after the columns; `id`, `status_raw` and `amount_raw` beside them
    std::vector<std::string> years; // the latest first
    std::string stamp; // of the view when it was read
};

// Throws when the database cannot be asked.
ArchiveListing read_archive(const sales::SalesRepository& repository, const database::SQLiteStore* store,
    shared_db::SharedCacheService* cache, const ArchiveChoice& choice);

std::vector<ColumnDef> archive_columns();

}
