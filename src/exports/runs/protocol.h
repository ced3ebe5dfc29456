#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/package.h"
#include "foundation/json.h"

#include <filesystem>
#include <memory>
#include <string>

namespace orvedo::exports {

// What an export tells about itself when it is done.
struct ExportReport {
    std::string export_id; // a new one when empty
    std::string export_type = "GENERIC"; // "DATEV", "BELEGPAKET", "AUDIT_ZIP", "GOBD_PACKAGE" or "IDEA"
    std::string status = "SUCCESS"; // or "BLOCKED", "FAILED"
    Period period;
    int records_count = 0;
    std::filesystem::path target; // the file or folder that was written
    std::string created_at; // the time of the call when empty
    Json filters = Json::object();
    // Of the main file: in a package of the list of checksums. That is written last, so that all copies of a
    // report share what is learnt then.
    std::shared_ptr<std::string> checksum_sha256 = std::make_shared<std::string>();
    std::string error_details;
};

// An export that was written into a larger package: to be recorded when that stands.
struct ExportPart {
    ExportReport report;
    ExportOutcome outcome; // without a path
};

struct ProtocolFiles {
    std::string export_id;
    std::filesystem::path json_path;
    std::filesystem::path txt_path;
};

// "IDEA-20260514101500-3fa2c1", with digits that no other run of the same second gets.
std::string new_export_id(const std::string& prefix = "EXP", size_t randomness = 3);

// Records every export run: as two files of its own, in this workstation's history and in the database.
class ExportProtocolWriter {
public:
    // Database rows are written only with `may_write`.
    explicit ExportProtocolWriter(const ExportSource& source)
        : store_(source.store), may_write_(source.may_write)
    {
    }

    // Call it when the export stands at its target. Each record is tried by itself; a failure is logged.
    // The files go to the folder, else to `exports/history/<export id>`.
    ProtocolFiles write_protocol(ExportReport report, std::filesystem::path folder = {}) const;

private:
    void add_to_history(const Json& protocol, const std::filesystem::path& json_path) const;
    void register_run(
        const Json& protocol, const std::filesystem::path& target, const ProtocolFiles& files) const;

    std::shared_ptr<database::SQLiteStore> store_;
    bool may_write_;
};

// The copy that a package carries, to be added after its list of checksums. Gives the report its id and its
// time: hand it to `write_protocol` when the package stands.
void add_protocol(
    const Package& package, ExportReport& report, const std::string& checksums = "checksums.sha256");

// How many files of such a package its list of checksums names: all but itself and the two of the protocol.
inline size_t listed_files(const Package& package)
{
    return package.size() - 3;
}

}
