#pragma once

#include "exports/lists/customer_records.h"
#include "exports/runs/export_job.h"
#include "sales/worth/archive_row.h"

#include <string>

// Lists of everything that is stored, whatever the job's period.
namespace orvedo::exports {

// In a folder of its own, like the lists of a period.
ExportOutcome export_vendors_creditors(const ExportJob& job, bool include_xlsx, bool full_export);

// These write the file that the job names, else one in the usual export folder; ".xlsx" makes it a
// spreadsheet.
ExportOutcome export_journal(
    const ExportJob& job, const std::string& doc_type, const sales::ArchiveFilter& filter = {});
ExportOutcome export_customers(const ExportJob& job, CustomerFields fields);

}
