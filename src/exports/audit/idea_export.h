#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/protocol.h"

#include <string>

namespace orvedo::exports {

struct IdeaOptions {
    std::string status_filter = "FINAL"; // issued; or "ARCHIVED", "ALL"
    std::string delimiter = ";"; // or ","
    std::string decimal = ","; // or "."
};

// Tables that auditors load into their software: invoices, their customers, the links between them and what
// was sold. A folder below the one that the job names.
ExportOutcome export_idea_pruefdaten(const ExportJob& job, const IdeaOptions& options = {});
// The same as a part of a larger package.
ExportPart add_idea_pruefdaten(const Package& root, const ExportJob& job, const IdeaOptions& options = {});

// "IDEA_Z3_PRUEFDATENEXPORT_20260514_1015".
std::string idea_export_name();

}
