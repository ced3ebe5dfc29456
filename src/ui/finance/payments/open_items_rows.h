#pragma once

#include "finance/open_items/open_items.h"
#include "parties/customers.h"
#include "ui/widgets/lists/list_columns.h"
#include "ui/widgets/look/info_line.h"

namespace orvedo::ui {

// "Offen", "Teilbezahlt", "Überfällig" or "Bezahlt".
const char* payment_status_text(finance::PaymentStatus status);

std::vector<ColumnDef> open_item_columns();
std::vector<FilterDef> open_item_filters();
std::vector<Json> open_item_rows(
    std::span<const finance::OpenItem> items, const parties::CustomerLabels& customers);
// Of the selected row.
std::vector<InfoLine> describe_open_item(const Json& row);
// Only for a debt: no draft, and nothing that is paid.
bool may_remind(const Json& row);

}
