#pragma once

#include "upkeep/backup_state.h"

#include <filesystem>

namespace orvedo {
class SettingsStore;
}

namespace orvedo::upkeep {

// Key figures that show whether the books are kept so that an auditor can follow them.
struct GobdStatus {
    struct Documents {
        int DRAFT = 0; // also without a status
        int FINAL = 0;
        int ARCHIVED = 0;
        int TOTAL = 0; // of every status
    };

    std::string timestamp;
    Documents documents;
    int audit_events_30d = 0;
    int exports_90d = 0;
    BackupState backup;
    std::string db_status = "ERROR"; // "OK" when the database is there
};

class GobdStatusService {
public:
    explicit GobdStatusService(std::filesystem::path db_path, SettingsStore* settings = nullptr)
        : db_path_(std::move(db_path)), settings_(settings)
    {
    }

    // A figure that cannot be read is logged and stays 0; the others are right all the same.
    GobdStatus compute_kpis(
        std::chrono::system_clock::time_point now = std::chrono::system_clock::now()) const;

    // Both answer the path; a report that cannot be written is an exception.
    std::filesystem::path export_csv(const GobdStatus& kpis, const std::filesystem::path& target_path) const;
    std::filesystem::path export_pdf(const GobdStatus& kpis, const std::filesystem::path& target_path) const;

private:
    int count_exports(std::chrono::system_clock::time_point since) const;

    std::filesystem::path db_path_;
    SettingsStore* settings_;
};

// The page that becomes the PDF report.
std::string gobd_status_page(const GobdStatus& kpis);

}
