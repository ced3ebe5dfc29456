#pragma once

#include "exports/runs/export_job.h"

// Lists of a period without any booking format, for tax advisers and spreadsheets. They only read. Each makes
// a folder with the day's time in the folder that the job names, and answers the lines that tell the user
// what is in it. `more` asks for the second file that some of them offer: JSON lines or a spreadsheet.
namespace orvedo::exports {

ExportOutcome export_bank_transactions(const ExportJob& job, bool more = false);
ExportOutcome export_payment_reconciliation(const ExportJob& job, bool more = false);
ExportOutcome export_open_items(const ExportJob& job, bool more = false);
ExportOutcome export_dunning_overview(const ExportJob& job, bool more = false);
ExportOutcome export_period_overview(const ExportJob& job, bool more = false);
ExportOutcome export_minimal_steuerberater(const ExportJob& job, bool more = false);

}
