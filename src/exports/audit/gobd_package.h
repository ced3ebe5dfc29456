#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/protocol.h"
#include "sales/worth/archive_row.h"

namespace orvedo::exports {

// Every audit event, and a folder for each invoice of the period with its PDF, its XRechnung and its
// attachments. The filter narrows the invoices as the document list does; "FINAL" means issued.
ExportOutcome export_gobd_package(const ExportJob& job, const sales::ArchiveFilter& filter = {});

// The same as a part of a larger package.
ExportPart add_gobd_package(const Package& root, const ExportJob& job, const sales::ArchiveFilter& filter);

// "GOBD_EXPORT_20260514_1015".
std::string gobd_package_name();

}
