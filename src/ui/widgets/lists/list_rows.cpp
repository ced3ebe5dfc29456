/*
 * Turns the rows of a list into the order and texts that are displayed without moving the rows
 * themselves: shown_ holds indexes into rows_, and filtering and sorting change only these. A
 * refresh filters from the order of the data and then sorts; a page from a provider is filtered
 * again but keeps its order. Search texts, ranks and sample texts are made when first asked for
 * and kept. New data drops all three, a new layout the search texts alone. After new data nothing
 * is shown until the next refresh.
 */
#include "ui/widgets/lists/list_rows.h"

#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/text.h"
#include "foundation/worker_queue.h"
#include "ui/widgets/lists/sort_key.h"

#include <algorithm>
#include <fmt/format.h>
#include <numeric>

namespace orvedo::ui {

namespace {

constexpr size_t MANY_ROWS = 1'000;
constexpr size_t MEASURED_ROWS = 1'000;
constexpr size_t MEASURED_TEXTS = 8;

bool contains(const std::vector<std::string>& list, const std::string& entry)
{
    return std::find(list.begin(), list.end(), entry) != list.end();
}

// A value that passes here drops its filter as a whole, so rows without that member stay in the
// list too.
bool imposes_nothing(const Json& value)
{
    return is_unset(value) || value == "ALL" || value == "Alle";
}

// Both sides are compared as list_text writes them, so the text decides and not the JSON type. The
// wanted text is worked out once for all rows. The id refers to a key of the filter map, which
// must outlive this and keep that entry.
struct ActiveFilter {
    const std::string& id;
    std::string text;

    bool fits(const Json& value) const
    {
        // A row with ["A", "B"] passes for "A" and for "B"; an empty array passes for nothing.
        return value.is_array() ? std::ranges::any_of(value, [&](const Json& each) { return fits(each); })
                                : list_text(value) == text;
    }
};

// "6.500,51" as lists write it: "6500.51". Nothing when the text begins with no such amount.
std::string as_listed_amount(const std::string& text)
{
    // At most two digits may follow the comma, so "1,234" is no amount, while "6.500," gives
    // "6500." and finds rows before the cents are typed. Dots count only before full groups of
    // three: "65.00,5" does not match. What follows the decimals is kept.
    static const std::regex AMOUNT(R"(^(-?)(\d{1,3}(?:\.\d{3})+|\d+),(\d{0,2}(?!\d).*)$)");
    std::smatch parts;
    if (!matches(text, parts, AMOUNT))
        return {};
    return parts[1].str() + replace_all(parts[2].str(), ".", "") + '.' + parts[3].str();
}

std::vector<ActiveFilter> active_filters(const FilterState& filters)
{
    std::vector<ActiveFilter> active;
    for (const auto& [id, value] : filters) {
        if (!imposes_nothing(value))
            active.push_back({id, list_text(value)});
    }
    return active;
}

Json sort_value(const ColumnDef& column, const Json& row)
{
    // The accessor gets the whole row, so a column may sort by a member that it does not show.
    if (column.sort_accessor) {
        try {
            return column.sort_accessor(row);
        } catch (const std::exception&) {
            // The cell itself sorts the row then.
        }
    }
    return get(row, column.id);
}

// Display and column widths go by this text. Search, filters and the clipboard take the plain
// value instead, so a formatter changes what is read but not what is found.
std::string shown_text(const ColumnDef& column, const Json& row)
{
    const Json& value = get(row, column.id);
    if (column.formatter) {
        try {
            return column.formatter(value);
        } catch (const std::exception&) {
            // The plain value is better than an empty cell.
        }
    }
    return list_text(value);
}

}

ListRows::ListRows(std::vector<ColumnDef> columns) : columns_(std::move(columns))
{
    // From here on visible_ points into columns_, so that vector must neither grow nor shrink.
    apply_layout(default_layout());
}

void ListRows::set_column_width(const std::string& id, int width)
{
    for (ColumnDef& column : columns_) {
        if (column.id == id)
            column.width = width;
    }
}

ColumnLayout ListRows::layout() const
{
    return {order_, hidden_};
}

ColumnLayout ListRows::default_layout() const
{
    ColumnLayout layout;
    for (const ColumnDef& column : columns_)
        layout.column_order.push_back(column.id);
    return layout;
}

// Wanted ids come first, and the defined ones fill up what is missing. With columns a, b and c, a
// wanted order of c, x, c becomes c, a, b: unknown and repeated ids fall out, and a column that
// the wanted layout does not name goes to the end.
ColumnLayout ListRows::normalized(const ColumnLayout& wanted) const
{
    const std::vector<std::string> defined = default_layout().column_order;
    ColumnLayout layout;
    for (const auto* ids : {&wanted.column_order, &defined}) {
        for (const std::string& given : *ids) {
            const std::string id = trimmed(given);
            if (contains(defined, id) && !contains(layout.column_order, id))
                layout.column_order.push_back(id);
        }
    }
    // Going through the columns and not through the wanted ids keeps unknown and repeated ones
    // out.
    for (const ColumnDef& column : columns_) {
        const auto names_it = [&](const std::string& given) { return trimmed(given) == column.id; };
        if (column.hideable
            && std::any_of(wanted.hidden_columns.begin(), wanted.hidden_columns.end(), names_it))
            layout.hidden_columns.push_back(column.id);
    }
    // Something must stay in sight: if all columns would be hidden, the one defined first is shown
    // again.
    if (!columns_.empty() && layout.hidden_columns.size() == columns_.size())
        layout.hidden_columns.erase(layout.hidden_columns.begin());
    return layout;
}

ColumnLayout ListRows::apply_layout(const ColumnLayout& wanted)
{
    const ColumnLayout layout = normalized(wanted);
    order_ = layout.column_order;
    hidden_ = layout.hidden_columns;
    visible_.clear();
    for (const std::string& id : order_) {
        for (const ColumnDef& column : columns_) {
            if (column.id == id && !contains(hidden_, id))
                visible_.push_back(&column);
        }
    }
    // A sort by a hidden column would have no heading to show it or to undo it.
    if (contains(hidden_, sort_column_)) {
        sort_column_.clear();
        sort_direction_ = SortDirection::none;
    }
    // These texts are joined from the visible columns. Ranks and sample texts belong to one column
    // each and stay valid.
    search_texts_.clear();
    return layout;
}

void ListRows::set_data(std::vector<Json> rows)
{
    // Many rows take longer than a blink to destroy.
    static WorkerQueue former_rows;
    // The job owns the old rows and lets go of them when the queue runs it.
    if (rows_.size() > MANY_ROWS)
        former_rows.submit(
            [former = std::make_shared<std::vector<Json>>(std::move(rows_))]() mutable { former.reset(); });
    rows_ = std::move(rows);
    // The old display must not point into the new rows.
    shown_.clear();
    forget_derived();
}

void ListRows::set_data_provider(FetchPage fetch_page, int page_size)
{
    fetch_page_ = std::move(fetch_page);
    page_size_ = page_size == 0 ? 200 : std::max(1, page_size);
}

void ListRows::forget_derived()
{
    search_texts_.clear();
    longest_texts_.clear();
    ranks_.clear();
}

void ListRows::refresh(const std::string& search_text)
{
    const std::string trimmed_search = trimmed(search_text);
    if (fetch_page_) {
        fetch_page(trimmed_search);
        // The request carried the sort, so the order of the page is kept. The filter still runs,
        // because filter_fn_ is not part of a request.
        filter_rows(trimmed_search);
        return;
    }
    total_.reset();
    filter_rows(trimmed_search);
    sort_shown();
}

void ListRows::fetch_page(const std::string& search_text)
{
    Page page = fetch_page_({search_text, filters_, sort_column_, sort_direction_, 0, page_size_});
    std::vector<Json> rows;
    for (Json& given : page.rows) {
        if (given.is_object()) {
            rows.push_back(std::move(given));
        } else if (given.is_array()) {
            // A list is read by its position in the visible columns: a short one is filled up with
            // empty texts, surplus values are dropped. Entries that are neither object nor list
            // are left out.
            Json row = Json::object();
            for (size_t i = 0; i < visible_.size(); ++i)
                row[visible_[i]->id] = i < given.size() ? given[i] : Json("");
            rows.push_back(std::move(row));
        }
    }
    set_data(std::move(rows));
    // This must follow set_data, since a page without a total counts the rows just stored.
    total_ = page.total > 0 ? page.total : static_cast<int>(rows_.size());
}

void ListRows::filter_rows(const std::string& search_text)
{
    const std::string needle = to_lower(search_text);
    const std::string amount = as_listed_amount(needle);
    const std::vector<ActiveFilter> filters = active_filters(filters_);
    // The texts are built only when there is something to search for. An amount typed as
    // "6.500,51" is looked for as typed and as "6500.51"; either one is enough.
    const std::vector<std::string>* texts = needle.empty() ? nullptr : &search_texts();
    const auto passes = [&](size_t index) {
        const Json& row = rows_[index];
        if (filter_fn_ && !filter_fn_(row))
            return false;
        for (const ActiveFilter& filter : filters) {
            if (!filter.fits(get(row, filter.id)))
                return false;
        }
        return !texts || (*texts)[index].find(needle) != std::string::npos
            || (!amount.empty() && (*texts)[index].find(amount) != std::string::npos);
    };

    std::vector<size_t> shown;
    shown.reserve(rows_.size());
    for (size_t index = 0; index < rows_.size(); ++index) {
        if (passes(index))
            shown.push_back(index);
    }
    shown_ = std::move(shown);
}

const std::vector<std::string>& ListRows::search_texts()
{
    // Equal length stands for up to date, so whoever changes rows or columns must clear the texts,
    // even if the number of rows stays.
    if (search_texts_.size() == rows_.size())
        return search_texts_;
    search_texts_.clear();
    search_texts_.reserve(rows_.size());
    std::string text;
    // Cells are joined by a space in display order, so a search can run from the end of one cell
    // into the next. Hidden columns are not searched.
    for (const Json& row : rows_) {
        text.clear();
        for (const ColumnDef* column : visible_) {
            if (column != visible_.front())
                text += ' ';
            const Json& value = get(row, column->id);
            if (value.is_string())
                text += value.get_ref<const std::string&>();
            else
                text += list_text(value);
        }
        // The member "search" lets a row be found by words that no column shows.
        text += ' ' + list_text(get(row, "search"));
        search_texts_.push_back(to_lower(text));
    }
    return search_texts_;
}

// Sorting then compares whole numbers instead of keys, and another direction or filter needs no
// new keys. Rows with equal keys share a rank: keys 5, 3, 5 give ranks 1, 0, 1.
const std::vector<int>& ListRows::ranks(const ColumnDef& column)
{
    std::vector<int>& ranks = ranks_[column.id];
    if (ranks.size() == rows_.size())
        return ranks;

    std::vector<SortKey> keys;
    keys.reserve(rows_.size());
    for (const Json& row : rows_)
        keys.push_back(sort_key(sort_value(column, row)));
    std::vector<size_t> order(rows_.size());
    std::iota(order.begin(), order.end(), size_t{0});
    std::sort(order.begin(), order.end(), [&](size_t a, size_t b) { return keys[a] < keys[b]; });

    ranks.resize(rows_.size());
    int rank = 0;
    for (size_t i = 0; i < order.size(); ++i) {
        if (i > 0 && keys[order[i - 1]] != keys[order[i]])
            ++rank;
        ranks[order[i]] = rank;
    }
    return ranks;
}

void ListRows::sort_shown()
{
    const auto column = std::find_if(
        columns_.begin(), columns_.end(), [&](const ColumnDef& column) { return column.id == sort_column_; });
    if (sort_direction_ == SortDirection::none || column == columns_.end())
        return;
    const std::vector<int>& rank = ranks(*column);
    // Descending turns the comparison round and not the result, so rows of equal rank keep their
    // order both ways. That is the order in which they stood before: after a refresh that of the
    // data, after a click that of the former sort.
    if (sort_direction_ == SortDirection::ascending)
        std::stable_sort(shown_.begin(), shown_.end(), [&](size_t a, size_t b) { return rank[a] < rank[b]; });
    else
        std::stable_sort(shown_.begin(), shown_.end(), [&](size_t a, size_t b) { return rank[a] > rank[b]; });
}

void ListRows::sort_by(const std::string& column_id)
{
    if (sort_column_ != column_id)
        set_sort(column_id, SortDirection::ascending);
    else if (sort_direction_ == SortDirection::ascending)
        set_sort(column_id, SortDirection::descending);
    else
        set_sort({}, SortDirection::none);
}

// This reorders what is shown; neither the filter nor a provider runs again.
void ListRows::set_sort(const std::string& column_id, SortDirection direction)
{
    sort_column_ = column_id;
    sort_direction_ = direction;
    sort_shown();
}

std::string ListRows::cell_text(int position, const ColumnDef& column) const
{
    return shown_text(column, shown_row(position));
}

const std::vector<std::string>& ListRows::longest_texts(const ColumnDef& column)
{
    const auto [found, is_new] = longest_texts_.try_emplace(column.id);
    auto& texts = found->second;
    if (!is_new)
        return texts;
    // Up to 999 rows are all read. Beyond that a step spreads the sample evenly: 100,000 rows give
    // a step of 101 and 991 texts.
    const size_t step = 1 + rows_.size() / MEASURED_ROWS;
    for (size_t index = 0; index < rows_.size(); index += step)
        texts.push_back(shown_text(column, rows_[index]));
    // Longest first, counted in bytes, which need not be the widest on screen; so several are kept
    // for the caller to measure. Ordering equal lengths by their text makes duplicates neighbours,
    // as unique needs them.
    std::ranges::sort(texts, [](const std::string& a, const std::string& b) {
        return a.size() != b.size() ? a.size() > b.size() : a < b;
    });
    texts.erase(std::ranges::unique(texts).begin(), texts.end());
    texts.resize(std::min(texts.size(), MEASURED_TEXTS));
    return texts;
}

// Positions count in the displayed order and must be below shown_count, since shown_row does not
// check them.
std::string ListRows::clipboard_text(const std::vector<int>& positions) const
{
    std::vector<std::string> lines;
    for (const int position : positions) {
        std::vector<std::string> cells;
        for (const ColumnDef* column : visible_)
            cells.push_back(column->label + ": " + list_text(get(shown_row(position), column->id)));
        lines.push_back(join(cells, " | "));
    }
    return join(lines, "\n");
}

std::string counted(size_t count, const char* one, const char* many)
{
    return fmt::format("{} {}", count, count == 1 ? one : many);
}

std::string list_status(int shown, int total, int selected, const std::string& refresh_time)
{
    std::vector<std::string> parts;
    // Nothing shown out of 40 reads "Keine passenden Einträge gefunden", nothing out of none
    // "Keine Einträge".
    if (shown == 0)
        parts.push_back(total > 0 ? "Keine passenden Einträge gefunden" : "Keine Einträge");
    else if (shown == total)
        parts.push_back(counted(shown, "Eintrag", "Einträge"));
    else
        parts.push_back(fmt::format("{} von {} Einträgen", shown, total));
    if (selected > 0)
        parts.push_back(fmt::format("{} ausgewählt", selected));
    if (!refresh_time.empty())
        parts.push_back("Aktualisiert: " + refresh_time);
    return join(parts, " · ");
}

}
