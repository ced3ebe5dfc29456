#pragma once

#include "database/store.h"
#include "foundation/decimal.h"
#include "foundation/time.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/invoice_worth.h"
#include "upkeep/backup_state.h"

#include <optional>
#include <span>
#include <vector>

// What the dashboard shows, each figure by the rule of the list that its link opens.
namespace orvedo::ui {

struct DocumentFigures {
    int invoices = 0;
    int final_invoices = 0;
    int offers = 0;
    int draft_offers = 0;
    int drafts = 0; // of this month up to today, all three types
    Decimal revenue; // of this month, in euros: what the books gain
    std::vector<sales::ArchiveRow> recent; // the six touched last
};
// Its first day and today: the period of the drafts, here and in the list that they lead to.
std::pair<std::string, std::string> month_so_far(Date today);
// Hand in invoices first, all that are stored.
DocumentFigures count_documents(
    std::span<const sales::ArchiveRow> documents, const sales::MoneyReceived& received, Date today);

// Whatever could not be read has no value: it must not look like nothing to do.
struct DashboardFigures {
    std::optional<DocumentFigures> documents;
    std::optional<int> customers;
    std::optional<int> unlinked_receipts;
    std::optional<int> pending_einvoices;
    std::optional<int> einvoices_without_xml;
    std::optional<int> unmatched_payments;
    std::optional<int> dunning_candidates;
    std::optional<database::Records> due_series;
    upkeep::BackupState backup;
    std::string validator_problem; // why no invoice can be checked; empty when all is well
};

struct BackupSettings {
    std::string folder;
    std::string confirmed;
};
BackupSettings read_backup_settings();
// On a worker; never throws. Without a repository only the backup is known.
DashboardFigures read_dashboard_figures(const sales::SalesRepository* repository,
    const database::SQLiteStore* store, const BackupSettings& backup, Date today);

// Where a line of the to-do card leads.
enum class TodoTarget { receipts, inbox, inbox_without_xml, matching, drafts, backup, dunning };

struct DashboardTodo {
    enum class Severity { high, medium, low };
    static constexpr const char* UNKNOWN = "Quelle nicht verfügbar"; // details without a count

    TodoTarget target = TodoTarget::receipts;
    Severity severity = Severity::high;
    std::string title;
    std::string details;
    std::optional<int> count;
};
// The urgent ones first.
std::vector<DashboardTodo> build_todos(const DashboardFigures& figures);
// Grey where nothing is to be done.
const char* severity_icon(DashboardTodo::Severity severity, const std::optional<int>& count);

// "—" for what is not known.
std::string count_text(const std::optional<int>& count);
// 1.234,50 €
std::string euro_text(const Decimal& amount);
std::string month_name(Date date);

}
