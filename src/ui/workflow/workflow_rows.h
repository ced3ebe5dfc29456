#pragma once

#include "finance/dunning/invoice_marks.h"
#include "sales/related/document_lists.h"
#include "sales/related/document_marks.h"

#include <optional>
#include <string>
#include <vector>

// What the list of the tab "Workflow" shows.
namespace orvedo::ui {

// Everything left empty does not filter.
struct WorkflowFilter {
    std::string doc_type;
    sales::ArchiveFilter archive;
    std::string date_from; // YYYY-MM-DD, both ends included
    std::string date_to;
    std::optional<double> amount_from;
    std::optional<double> amount_to;
};

// All that lists are made of. It serves every filter until the database changes.
struct DocumentStock {
    std::string stamp; // of the view when it was read
    std::vector<sales::ArchiveRow> documents; // the last change first
    sales::DocumentMarksIndex marks;
    finance::InvoiceMarks invoices;
    int due_series = 0;
};

// Throws when the database cannot be asked.
DocumentStock read_stock(const sales::SalesRepository& repository, const database::SQLiteStore* store,
    shared_db::SharedCacheService* cache = nullptr);
std::vector<sales::ArchiveRow> keep_fitting(const DocumentStock& stock, const WorkflowFilter& filter);

// One record for each document, its members named after the list's columns. `id`, `doc_type` and `status_raw`
// are codes, `status_shown` is another one once the invoice is cancelled, `amount_raw` and the members ending
// in `_sort` are there to sort by.
std::vector<Json> build_rows(const std::vector<sales::ArchiveRow>& documents,
    const sales::DocumentMarksIndex& marks, const finance::InvoiceMarks& invoices = {});

}
