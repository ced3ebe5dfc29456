#pragma once

#include "exports/runs/export_job.h"

#include <string>
#include <vector>

namespace orvedo::exports {

// The documents that the user has picked, one type at a time ("INVOICE", "OFFER", "OC" or "DUNNING"): each as
// it is stored, with its files. No bookings.
ExportOutcome export_belegpaket_zip(const ExportJob& job, const std::string& doc_type,
    const std::vector<std::string>& doc_ids, bool include_pdf = true);

}
