#pragma once

#include "exports/runs/export_job.h"

#include <string>
#include <vector>

namespace orvedo::exports {

// All stored documents of a type, newest first, those of one day by number: whoever has worked on one since,
// an export made again is the same. Throws when the database cannot be asked.
std::vector<sales::ArchiveRow> list_documents(const ExportSource& source, const std::string& doc_type);
std::vector<sales::ArchiveRow> list_invoices(const ExportSource& source);
// Those of them that the window's lists find: by what these show of customer and status, too.
std::vector<sales::ArchiveRow> find_documents(
    const ExportSource& source, const std::string& doc_type, const sales::ArchiveFilter& filter);

}
