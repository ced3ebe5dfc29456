#pragma once

#include "exports/datev/run.h"
#include "exports/runs/package.h"

#include <string>
#include <vector>

// What the tax adviser gets in one file.
namespace orvedo::exports {

struct DatevPackageResult {
    ExportResult run;
    ExportOutcome outcome;
};

// Bookings, master data, open items, reminders and the files of every booked invoice. Throws ExportError with
// all reasons when the run is blocked.
DatevPackageResult export_datev_steuerberater_paket(
    const ExportJob& job, const std::string& mandant_label = {});
// The files of the period's invoices alone. They still wait to be booked.
DatevPackageResult export_datev_belegpaket(const ExportJob& job, const std::string& mandant_label = {});

// For a run that also asks for the package: writes it into the folder and answers its path. What is missing
// in it is added to the list.
std::filesystem::path write_steuerberater_zip(const ExportJob& job, const DatevExport& run,
    const std::filesystem::path& folder, std::vector<std::string>& missing);

// A chosen name as that of a ZIP file: "paket.tar" gives "paket.zip", "Paket.ZIP" stays.
std::filesystem::path zip_path(const std::filesystem::path& target);

}
