#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/protocol.h"

#include <string>

namespace orvedo::exports {

struct AuditFilter {
    std::string user_id;
    std::string action;
};

// Who did what in a period, and what went to the tax adviser: one ZIP file for an auditor.
ExportOutcome export_gobd_audit_zip(const ExportJob& job, const AuditFilter& filter = {});
// The same for a larger package, which records it when it stands.
ExportPart write_audit_zip(const ExportJob& job, const AuditFilter& filter = {});

}
