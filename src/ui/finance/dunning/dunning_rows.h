/*
 * Describes dunning items and their history as columns, filters, rows and info lines for the
 * lists, and maps a mode to its label and back.
 */
#pragma once

#include "finance/dunning/dunning_events.h"
#include "finance/dunning/dunning_list.h"
#include "ui/widgets/lists/list_columns.h"
#include "ui/widgets/look/info_line.h"

#include <span>

// What "Mahnwesen" lists.
namespace orvedo::ui {

const char* dunning_mode_text(finance::DunningMode mode); // "Kandidaten", "In Mahnung", "Alle"
// Text that matches no label counts as candidates.
finance::DunningMode dunning_mode_from(const std::string& text);

std::vector<ColumnDef> dunning_columns();
std::vector<FilterDef> dunning_filters();
std::vector<Json> dunning_rows(std::span<const finance::DunningItem> items, finance::DunningMode mode);
std::vector<InfoLine> describe_dunning_item(const finance::DunningItem& item);

std::vector<ColumnDef> dunning_history_columns();
// Each row also carries the path of its letter under "pdf".
std::vector<Json> dunning_history_rows(
    std::span<const finance::DunningEvent> events, const std::string& currency);

}
