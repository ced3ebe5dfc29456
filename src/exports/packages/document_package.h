#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/file_names.h"
#include "exports/runs/package.h"
#include "exports/runs/protocol.h"
#include "exports/runs/stored_files.h"

#include <optional>
#include <string>
#include <vector>

// The "Belegpaket": the files of all invoices, written and received, beside what the bank has booked.
namespace orvedo::exports {

struct DocumentPackageCounts {
    size_t outgoing = 0; // whose file is inside
    size_t incoming = 0;
    size_t bank_tx = 0;
    size_t links = 0;
    size_t missing_receipts = 0; // payments without any document
    size_t unlinked_incoming = 0; // received documents without a payment
    size_t unmatched = 0; // payments that documents do not cover
};

// Selects what lies in the period and writes it below a folder of a package.
class BelegpaketExporter {
public:
    // Job and package must outlive it.
    BelegpaketExporter(const ExportJob& job, const Package& root);

    void add_documents();
    // Payments, their links and the reports on both. The summary is made later, by `summary`.
    void add_banking();
    std::string summary() const;

    const DocumentPackageCounts& counts() const { return counts_; }
    // For the report alone.
    const std::vector<std::string>& warnings() const { return warnings_; }
    // The documents that are not inside, for the user.
    const std::vector<std::string>& missing() const { return missing_; }
    const std::vector<std::string>& reports() const { return reports_; }
    const Json& links() const { return links_; }
    // What is inside, and whose: later packages name what this one lacks.
    void note_contents(ExportReport& report) const;

private:
    // For the user and in the report.
    void name_missing(const std::vector<std::string>& lines);
    void add_outgoing(const sales::ArchiveRow& invoice);
    void add_incoming(const Json& document);
    void add_reports(const database::Records& transactions);
    void add_report(const char* name, const std::string& text);

    const ExportJob& job_;
    const Package& root_;
    std::optional<StoredFiles> files_; // while documents are added
    NameRegistry outgoing_names_; // "RE 1/26" and "RE-1-26" are written alike
    database::Records incoming_;
    Json contents_
        = {{"received", Json::array()}, {"invoices", Json::array()}, {"payments", Json::array()}}; // ids
    DocumentPackageCounts counts_;
    std::vector<std::string> warnings_;
    std::vector<std::string> missing_;
    std::vector<std::string> reports_;
    Json links_ = Json::array();
};

// The whole package as a ZIP file in the folder that the job names.
ExportOutcome export_gobd_belegpaket_full(const ExportJob& job);

// "OUTGOING_PDF", "REPORT" and the like, by the folder of a file.
std::string kind_of_package_file(const std::string& path);

// Called by nothing yet.

// What the package would hold, without writing anything.
struct DocumentPackagePreview {
    DocumentPackageCounts counts;
    double coverage_pct = 0.0; // of the payments, those with a document
    std::string date_range;
};
DocumentPackagePreview preview_document_package(const ExportJob& job);

}
