#pragma once

#include "exports/lists/list_table.h"
#include "exports/runs/export_job.h"
#include "foundation/json.h"

#include <vector>

namespace orvedo::exports {

// Every active customer with all its fields, and the `id` by which lists name him. In local mode the
// customers of `kunden.json` stand in for an empty database; a shared one never exports what lies on this
// workstation. Throws when they cannot be read.
std::vector<Json> load_customers(const ExportSource& source);

// With the house number.
std::string street_of(const Json& customer);

enum class CustomerFields { reduced, full };
ListTable customer_table(const std::vector<Json>& customers, CustomerFields fields);

}
