#pragma once

#include "finance/dunning/invoice_marks.h"
#include "sales/store/document_lists.h"
#include "sales/store/document_marks.h"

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

// The stored documents that fit, the last change first. Throws when the database cannot be asked.
std::vector<sales::ArchiveRow> read_documents(const sales::SalesRepository& repository,
    const WorkflowFilter& filter, shared_db::SharedCacheService* cache = nullptr);

// One record for each document, its members named after the list's columns. `id`, `doc_type` and `status_raw`
// are codes, `amount_raw` and the members ending in `_sort` are there to sort by.
std::vector<Json> build_rows(const std::vector<sales::ArchiveRow>& documents,
    const sales::DocumentMarksIndex& marks, const finance::InvoiceMarks& invoices = {});

// As lists and menus name a status: "Entwurf", "Angenommen".
std::string status_label(const std::string& status);

}
