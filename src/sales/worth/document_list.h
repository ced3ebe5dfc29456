#pragma once

#include "sales/worth/archive_row.h"

#include <span>

// What lists of stored documents have in common.
namespace orvedo::sales {

// The document that was touched last comes first.
void sort_by_last_change(std::vector<ArchiveRow>& rows);
// The first of them, without sorting the others.
std::vector<ArchiveRow> last_changed(std::span<const ArchiveRow> rows, size_t count);

// An invoice that another one cancels is found by its own status, and by the one that lists show in its
// place.
bool is_found(const ArchiveRow& row, const ArchiveFilter& filter, const std::string& shown_status);

}
