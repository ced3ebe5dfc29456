#pragma once

#include "exports/datev/debtors.h"
#include "exports/datev/layouts.h"
#include "exports/datev/registry.h"
#include "exports/datev/report.h"
#include "exports/runs/export_job.h"
#include "exports/runs/left_out.h"
#include "exports/runs/stored_files.h"
#include "finance/dunning/stored_letters.h"

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

namespace orvedo::exports {

struct DatevRunOptions {
    bool only_new = false; // "DELTA": what no earlier run has booked
    // Without bookings the run only collects documents: it tests no account and registers nothing.
    bool books = true;
    std::string layout_profile = DATEV_LAYOUT_PROFILE_V3_FULL;
    std::string mandant_label; // of the job's company
    bool include_column_header = true;
    bool enforce_buchungen_suffix = true; // in the name of the file
    std::vector<std::string> allowed_statuses = {"FINAL", "ARCHIVED"};
};

// A run in two steps. The first works everything out; any blocker stops it as a whole. Only invoices that
// cannot be booked as they are may stay out, when the user agrees: every later run names them. The caller
// then writes the files where they belong, alone or in a package, and completes the run when the last one
// stands there: only then do its invoices count as exported.
class DatevExport {
public:
    // The job must outlive the export. Throws ExportCancelled, and what the database throws.
    DatevExport(const ExportJob& job, DatevRunOptions options = {});

    const ExportResult& result() const { return result_; }
    bool is_blocked() const { return !result_.blockers.empty(); }
    const std::vector<ExportedDocument>& documents() const { return documents_; }
    // The company that has written them; none of several.
    std::string seller() const { return sellers_.size() == 1 ? sellers_.front() : ""; }
    const StoredFiles& files() const { return *files_; }

    std::string render_bookings() const;
    std::string render_master_data() const;

    struct Written {
        std::filesystem::path csv;
        std::filesystem::path stammdaten_csv;
        std::filesystem::path zip;
        std::filesystem::path belegpaket_zip;
    };
    // Leaves report, logs, registry and protocol; for a blocked run call it without files.
    const ExportResult& complete(const Written& written = {});
    // For a file that could not be written: the run is blocked after all.
    void fail(const std::string& reason);

    // What report and log will say once the files stand.
    ExportResult finished(const Written& written) const;

private:
    void check_period();
    void read_invoices();
    std::vector<std::string> choose_invoices(
        std::span<const sales::ArchiveRow> all, const std::unordered_set<std::string>& exported);
    void accept(DatevInvoiceData& invoice);
    bool book(const DatevInvoiceData& invoice);
    MappedInvoice map(const DatevInvoiceData& invoice) const;
    void leave_out_refused();
    void warn_of_double_bookings(const std::unordered_set<std::string>& exported);
    void warn_of_one_account_for_all();
    void warn_of_forgotten_invoices(BookedInvoices& invoices, std::span<const sales::ArchiveRow> all,
        const std::unordered_set<std::string>& exported);
    std::optional<Period> months_before() const;
    void add_dunning_fees(const std::unordered_set<std::string>& exported);
    Decimal fee_of(const finance::StoredLetter& letter) const;
    bool book_fee(const finance::StoredLetter& letter, const Decimal& fee);
    std::optional<DatevInvoiceData> read_dunned_invoice(
        const finance::StoredLetter& letter, std::vector<DatevIssue>& issues);
    void check_size();
    void register_documents();
    void write_logs();
    void write_protocol() const;
    void block(const char* code, const std::string& message, const char* field_path);
    void warn(const char* code, const std::string& message, const char* field_path,
        Audience audience = Audience::user);

    const ExportJob& job_;
    DatevRunOptions options_;
    DatevSettings settings_;
    const BookingLayout& layout_;
    ExportResult result_;
    std::optional<StoredFiles> files_;
    std::optional<CompanyFilter> company_;
    std::optional<DebtorAccounts> debtors_;
    std::vector<std::vector<DatevIssue>> refused_; // of each invoice that cannot be booked as it is
    std::vector<BookingRow> rows_;
    std::vector<ExportedDocument> documents_;
    std::vector<ExportedDocument> dunning_fees_;
    std::vector<std::string> sellers_; // each once
    std::vector<std::string> of_no_company_;
    std::vector<std::string> served_last_year_;
    std::map<std::string, std::set<std::string>> untaxed_; // invoices without VAT, by the reason
};

// What is not for the report alone.
std::vector<std::string> warnings_for_user(const std::vector<DatevIssue>& warnings);

// Where the two files go that belong to a chosen name: "April.csv" gives "EXTF_April_Buchungen.csv" and
// "April_Stammdaten.csv". Ask about replacing these.
struct DatevFileNames {
    std::filesystem::path bookings;
    std::filesystem::path master_data;
};
DatevFileNames datev_file_names(const std::filesystem::path& target, bool enforce_buchungen_suffix = true);

// The whole run with its files at the job's target, else in the usual export folder. A blocked run writes
// none. `pack` may write a package that belongs to it and answers its path.
using PackDatev = std::function<std::filesystem::path(const DatevExport&)>;
ExportResult export_datev_extf700(
    const ExportJob& job, const DatevRunOptions& options = {}, const PackDatev& pack = {});

}
