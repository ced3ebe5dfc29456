#pragma once

#include "ui/widgets/list_columns.h"

#include <cstdint>

namespace orvedo::ui {

enum class SortDirection { none, ascending, descending };

struct Page {
    std::vector<Json> rows; // objects, or lists in the order of the visible columns
    int total = 0;
};

struct PageRequest {
    std::string search_text;
    FilterState filters;
    std::string sort_column; // empty: unsorted
    SortDirection sort_direction = SortDirection::none;
    int offset = 0;
    int limit = 200;
};

using FetchPage = std::function<Page(const PageRequest& request)>;

}
