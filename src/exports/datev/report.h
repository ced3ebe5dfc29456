#pragma once

#include "exports/runs/booked_amounts.h"
#include "foundation/json.h"
#include "foundation/time.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace orvedo::exports {

// A customer's account that a run has given out.
struct DebtorAssignment {
    std::string customer_number;
    std::string assigned_debtor_number;
};

// What one DATEV run did, or why it did not.
struct ExportResult {
    bool success = false;
    std::string export_id;
    std::string batch_id;
    std::string created_at;
    std::string finished_at;
    std::string mode = "FULL"; // or "DELTA"
    std::string layout_profile;
    std::string encoding_mode;
    std::string mandant_id; // only this company's documents
    std::string mandant_label;
    Date date_from;
    Date date_to;
    int invoice_count = 0;
    int booking_row_count = 0;
    int skipped_by_mandant_count = 0;
    std::map<std::string, int> xrechnung_status_counts;
    std::vector<DatevIssue> blockers;
    std::vector<DatevIssue> warnings;
    std::vector<DatevIssue> normalizations;
    std::vector<DebtorAssignment> debtor_assignments;
    Json settings_block = Json::object();

    // Empty while not written.
    std::filesystem::path csv_path;
    std::filesystem::path stammdaten_csv_path;
    std::filesystem::path zip_path; // the tax adviser's package, else the document package
    std::filesystem::path belegpaket_zip_path;
    std::filesystem::path report_path;
    std::filesystem::path export_log_json_path;
    std::filesystem::path export_log_txt_path;

    const char* status() const { return success ? "SUCCESS" : "BLOCKED"; }
};

// These tell what was exported and with which settings, but repeat no number, name or message.
Json build_export_report_payload(const ExportResult& result);
Json build_export_log_payload(const ExportResult& result);
std::string export_log_text(const ExportResult& result);

// Issues by code and field alone.
Json sanitize_issue_list(const std::vector<DatevIssue>& issues);

// The same for equal settings, in whatever order they stand.
std::string settings_fingerprint(const Json& settings_block);

}
