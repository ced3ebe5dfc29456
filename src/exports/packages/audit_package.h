#pragma once

#include "exports/runs/export_job.h"

namespace orvedo::exports {

// Everything for an auditor in one file: the GoBD package, the tables for his software and the audit trail. A
// part that cannot be made is left out, and the outcome says why.
ExportOutcome export_pruefungs_komplettpaket(const ExportJob& job);

}
