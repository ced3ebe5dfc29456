#pragma once

#include "ui/widgets/lists/list_columns.h"

namespace orvedo::ui {

std::vector<ColumnDef> workflow_columns();

// As the user has arranged the columns.
ColumnLayout load_workflow_columns();
void save_workflow_columns(const ColumnLayout& layout);

}
