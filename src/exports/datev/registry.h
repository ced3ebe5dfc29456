#pragma once

#include "exports/datev/booking_rows.h"
#include "exports/datev/report.h"
#include "exports/runs/export_job.h"

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

// What has been handed to the tax adviser: a later run for what is new leaves it out.
namespace orvedo::exports {

struct ExportedDocument {
    std::string doc_id; // or "dunning:" and the event of a dunning fee
    std::string invoice_number;
    std::string snapshot_id = {};
    std::optional<Date> date = {};
    std::optional<std::vector<sales::BookedTaking>> taken_back = {};
};

// Throws when the database cannot be asked.
std::unordered_set<std::string> read_exported_documents(const ExportSource& source);

// Where the earliest period begins that was handed over; none before the first run.
std::optional<Date> first_exported_day(const ExportSource& source);

// The run, what it has booked, and an audit row for each: all or nothing. Blocked runs book nothing. Throws.
void register_datev_export(
    const ExportSource& source, const ExportResult& result, const std::vector<ExportedDocument>& documents);

}
