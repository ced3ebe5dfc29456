#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::exports {

// One export that was run, as all places that know of it tell.
struct ExportRun {
    std::string export_id;
    std::string export_type; // "FULL" and "DELTA" are DATEV runs
    std::string status;
    std::string created_at;
    std::string finished_at;
    std::string source;
    std::string batch_id;
    std::string checksum_sha256;
    std::optional<int> records_count;
    std::optional<int> booking_row_count; // of a DATEV run
    std::string target_path;
    std::string csv_path;
    std::string stammdaten_csv_path;
    std::string zip_path;
    std::string report_path;
    std::string export_log_json_path;
    std::string export_log_txt_path;
    std::string protocol_json_path;
    std::string protocol_txt_path;

    bool is_datev() const;
};

// The runs from the database, this workstation's history file and the export folders, one row for each run.
// Reading looks at many files: call it on a worker.
class ExportHistoryService {
public:
    // Both may be missing. The settings tell where export folders lie.
    explicit ExportHistoryService(std::filesystem::path db_path, const Json& settings = {});

    // Newest first. A place that cannot be read adds nothing.
    std::vector<ExportRun> list_export_runs(size_t limit = 50) const;

    // Called by nothing yet.
    // Those of DATEV alone, as the database knows them.
    std::vector<ExportRun> list_datev_export_history(size_t limit = 50) const;

private:
    std::filesystem::path db_path_;
    std::filesystem::path export_root_;
};

}
