#pragma once

#include "exports/runs/export_job.h"

namespace orvedo::exports {

// The neutral package for the tax adviser: the documents and payments of a period, open items, reminders and,
// when the settings suffice, the booking batch. The outcome says whether that is inside and why not. Bank
// bookings and received documents belong to no company: all of the period are inside. The label is that of
// the job's company.
ExportOutcome export_steuerberater_komplettpaket(const ExportJob& job, const std::string& mandant_label = {});

}
