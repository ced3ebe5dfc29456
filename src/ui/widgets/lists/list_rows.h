#pragma once

#include "ui/widgets/lists/list_columns.h"

#include <functional>
#include <map>
#include <optional>

namespace orvedo::ui {

enum class SortDirection { none, ascending, descending };

struct PageRequest {
    std::string search_text;
    FilterState filters;
    std::string sort_column; // empty: unsorted
    SortDirection sort_direction = SortDirection::none;
    int offset = 0;
    int limit = 200;
};

struct Page {
    std::vector<Json> rows; // objects, or lists in the order of the visible columns
    int total = 0; // how many rows there are in all pages
};

using FetchPage = std::function<Page(const PageRequest& request)>;
using RowPredicate = std::function<bool(const Json& row)>;

// What a list shows: its rows filtered, searched and sorted, in the columns that the user has chosen. What a
// search or a sort needs of a row is worked out once, so that 100,000 rows follow the keyboard.
class ListRows {
public:
    explicit ListRows(std::vector<ColumnDef> columns);
    ListRows(const ListRows&) = delete;
    ListRows& operator=(const ListRows&) = delete;

    // In display order; at least one.
    const std::vector<const ColumnDef*>& visible_columns() const { return visible_; }
    const std::vector<ColumnDef>& columns() const { return columns_; }
    void set_column_width(const std::string& id, int width);
    ColumnLayout layout() const;
    ColumnLayout default_layout() const;
    // The layout with every column once and no mandatory column hidden; `refresh` follows.
    ColumnLayout apply_layout(const ColumnLayout& wanted);
    ColumnLayout normalized(const ColumnLayout& wanted) const;

    void set_data(std::vector<Json> rows);
    void set_filter_fn(RowPredicate fn) { filter_fn_ = std::move(fn); }
    bool has_data_provider() const { return static_cast<bool>(fetch_page_); }
    void set_filter(const std::string& id, const Json& value) { filters_[id] = value; }
    const FilterState& filters() const { return filters_; }

    void refresh(const std::string& search_text);
    // A click on that heading: ascending, descending, unsorted. Unsorted rows keep their order until the next
    // refresh.
    void sort_by(const std::string& column_id);
    void set_sort(const std::string& column_id, SortDirection direction);
    const std::string& sort_column() const { return sort_column_; }
    SortDirection sort_direction() const { return sort_direction_; }

    int shown_count() const { return static_cast<int>(shown_.size()); }
    const Json& shown_row(int position) const { return rows_[shown_[position]]; }
    // A row's place in the data; it stays while the data stays.
    size_t source_index(int position) const { return shown_[position]; }
    int total_count() const { return total_ ? *total_ : static_cast<int>(rows_.size()); }

    std::string cell_text(int position, const ColumnDef& column) const;
    // Of all rows, also those that are not shown: the column keeps its width while the user searches.
    const std::vector<std::string>& longest_texts(const ColumnDef& column);
    // The selected rows as "label: value | label: value", one line each.
    std::string clipboard_text(const std::vector<int>& positions) const;

    // Called by nothing yet.
    void set_data_provider(FetchPage fetch_page, int page_size);

private:
    void fetch_page(const std::string& search_text);
    void filter_rows(const std::string& search_text);
    void sort_shown();
    const std::vector<std::string>& search_texts();
    const std::vector<int>& ranks(const ColumnDef& column);
    void forget_derived();

    std::vector<ColumnDef> columns_;
    std::vector<std::string> order_;
    std::vector<std::string> hidden_;
    std::vector<const ColumnDef*> visible_;

    std::vector<Json> rows_;
    std::vector<size_t> shown_;
    RowPredicate filter_fn_;
    FilterState filters_;
    FetchPage fetch_page_;
    int page_size_ = 200;
    std::optional<int> total_;
    std::string sort_column_;
    SortDirection sort_direction_ = SortDirection::none;

    std::vector<std::string> search_texts_;
    std::map<std::string, std::vector<std::string>> longest_texts_;
    std::map<std::string, std::vector<int>> ranks_;
};

// "1 Eintrag", "3 Einträge".
std::string counted(size_t count, const char* one, const char* many);
// "12 von 40 Einträgen · 1 ausgewählt · Aktualisiert: 10:15"
std::string list_status(int shown, int total, int selected, const std::string& refresh_time);

}
