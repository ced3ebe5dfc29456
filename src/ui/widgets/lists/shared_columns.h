#pragma once

#include "ui/widgets/lists/list_columns.h"

// Columns that several lists have.
namespace orvedo::ui {

// Whether something exists: the rows hold true or false in the member `id`.
ColumnDef tick_column(const std::string& id, const std::string& label);

// How far an invoice is dunned: "D1" to "D3", "STOP", "CLOSED" or a dash. The rows hold that code in the
// member `id` and what to sort by in `order`.
ColumnDef dunning_column(const std::string& id, const std::string& order);

}
