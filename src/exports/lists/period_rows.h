#pragma once

#include "exports/lists/list_table.h"
#include "exports/runs/export_job.h"
#include "finance/dunning/stored_letters.h"
#include "finance/open_items/open_items.h"

#include <span>
#include <vector>

// What lies in the period of an export, newest first, and how lists show it. Amounts that are due or open mean
// the last day of the period: what was paid, cancelled or archived since changes nothing. All of it throws when
// the database cannot be asked: an empty list would look like an empty month.
namespace orvedo::exports {

std::vector<sales::ArchiveRow> invoices_in_period(const ExportJob& job);
// What was not fully paid on the last day, whenever it was issued; besides, what was issued in the period and
// paid by then. No drafts: nobody owes them.
std::vector<finance::OpenItem> open_items_on_last_day(const ExportJob& job);
std::vector<finance::StoredLetter> letters_in_period(const ExportJob& job);
database::Records bank_transactions_in_period(const ExportJob& job);

// One word means one figure in every list: `gross_amount` is the sum of the invoice, `due_amount` what it
// asks for after deductions and all that was set off, `revenue_amount` what the books gain by it.
ListTable invoice_table(const ExportJob& job);
ListTable open_item_table(std::span<const finance::OpenItem> items);
// The amount is what is due.
ListTable letter_table(const ExportJob& job, std::span<const finance::StoredLetter> letters);
// With what was open on the invoice, whenever that was written.
ListTable dunning_overview_table(const ExportJob& job);
ListTable bank_transaction_table(const ExportJob& job, const database::Records& transactions);

// The links of these transactions to documents: as stored, and readable.
struct BankLinkTables {
    ListTable links;
    ListTable readable;
};
BankLinkTables bank_link_tables(const ExportJob& job, const database::Records& transactions);

}
