#pragma once

#include "exports/runs/export_job.h"
#include "foundation/json.h"

#include <string>
#include <vector>

// What document packages hold, as their runs have noted it for those that come later.
namespace orvedo::exports {

// By which a payment is known in every database: each numbers its rows by itself.
std::string payment_mark(const Json& transaction);

// One line on what lies between two packages of the last year, or was issued or read after the one for its
// day, until a package holds it; none when there is nothing. Received documents that came after their package
// are not counted: they are named one by one. Those that came too late for any package are counted once.
std::vector<std::string> left_between_packages(const ExportJob& job);

}
