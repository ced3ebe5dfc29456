#pragma once

#include "foundation/job_runner.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Checks files against PDF/A with veraPDF, which the user installs.
namespace orvedo::pdf {

inline constexpr const char* VERAPDF_DOWNLOAD_PAGE = "https://verapdf.org/software/";

struct PdfaValidationResult {
    bool ok = false; // the check ran and the file is PDF/A
    bool is_pdfa = false;
    std::filesystem::path report_path; // empty: there is no report
    int errors_count = 0;
    std::string error_code; // empty on success
    std::string message; // German
    std::optional<int> exit_code;
    std::string verapdf_version_hint;
    std::string install_hint_url = VERAPDF_DOWNLOAD_PAGE;
    std::string install_hint_short;
    std::string resolver_mode;
    std::vector<std::string> checked_locations;
    std::string first_violation;

    bool passed() const { return ok && is_pdfa; }
};

struct VerapdfProbe {
    bool found = false; // and working
    std::string version_hint;
    std::string error_code;
    std::string install_hint_url = VERAPDF_DOWNLOAD_PAGE;
    std::string install_hint_short;
    std::string resolved_from; // "settings", "path", …
    std::vector<std::string> checked_locations;
    std::vector<std::string> command;
};

// What the user must install before anything can be checked; empty when it is there. Starts nothing.
std::string missing_verapdf();

// Every call blocks its thread for as long as veraPDF takes, and never throws.
class PdfaValidationService {
public:
    using Seconds = std::chrono::duration<double>;

    explicit PdfaValidationService(JobRunner runner = JobRunner(12000)) : runner_(std::move(runner)) { }

    // Always starts it; a check does so only for a program that it doesn't know yet.
    VerapdfProbe probe_verapdf(Seconds timeout = Seconds(5)) const;
    // The report is kept in the folder `pdfa/reports` of the logs.
    PdfaValidationResult validate_pdf(const std::filesystem::path& pdf, Seconds timeout = Seconds(45),
        const std::string& flavor = "3b") const;

private:
    JobRunner runner_;
};

}
