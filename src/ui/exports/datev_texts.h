#pragma once

#include "database/store.h"
#include "exports/datev/report.h"
#include "ui/widgets/dialogs/findings_dialog.h"

#include <filesystem>
#include <string>
#include <vector>

// What the DATEV area tells, decided without widgets.
namespace orvedo::ui {

struct Readiness {
    std::string text = "Readiness: -";
    Tone tone = Tone::quiet;
};

struct PreflightTexts {
    std::string status;
    Readiness readiness;
    std::string message;
    Tone tone; // danger: the export cannot start
};
PreflightTexts preflight_texts(
    const std::vector<exports::DatevIssue>& blockers, const std::vector<exports::DatevIssue>& warnings);

Readiness run_readiness(const exports::ExportResult& result);
FindingsReport run_report(const exports::ExportResult& result, const std::vector<std::string>& missing);

// The header and the first rows of a booking batch; of 125 columns only those that are filled.
std::vector<std::string> build_datev_csv_preview(const std::filesystem::path& csv_path, size_t max_lines = 5);

// A company of the user, as the area offers it.
struct CompanyChoice {
    std::string id;
    std::string label;

    bool operator==(const CompanyChoice&) const = default;
};
// With one company there is no filter: an invoice that was typed without a stored profile carries no id.
// With more, "Alle" comes first.
std::vector<CompanyChoice> company_choices(const database::SQLiteStore& store);

}
