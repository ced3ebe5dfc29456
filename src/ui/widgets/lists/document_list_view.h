#pragma once

#include "ui/widgets/lists/list_rows.h"

#include <QFrame>
#include <functional>
#include <memory>

class QHBoxLayout;

namespace orvedo::ui {

struct ListOptions {
    bool multi_select = false;
    bool show_search = true;
    bool show_status = true;
    QString header_text; // a title line above the list
    QString search_placeholder = QStringLiteral("Suche...");
    int search_width = 0; // 0: as wide as there is room
    bool search_inline_with_header = false;
    int search_debounce_ms = 300;
    QString empty_text = QStringLiteral("Keine Einträge"); // in place of rows, when there are none at all
    std::vector<FilterDef> filter_defs;
};

// The list of every tab: a table over row records with search, filters, sorting and columns that the user
// arranges.
//
// The owner hands in rows (JSON objects) with `set_data` and calls `refresh`; nothing changes on the screen
// before that. Rows come back as they were given, in the order on the screen:
//   all shown rows    `get_all_filtered()`, their number `shown_count()`
//   selected rows     `get_selected()`
//   select by content `select_where([&](const Json& row) { return text_at(row, "id") == id; })`
//   set a filter      `set_filter("filter_status", "FINAL")`, which moves the control too
// The search looks at the visible columns and at what else a row has in its member `search`. A provider's
// own search must look at the columns.
class DocumentListView final : public QFrame {
    Q_OBJECT

public:
    DocumentListView(std::vector<ColumnDef> columns, ListOptions options = {}, QWidget* parent = nullptr);
    ~DocumentListView() override;

    // What the user does. A callback that throws is logged and goes no further.
    // `on_select` comes once after each change of the selection, also one made by code, when the current
    // event is done.
    std::function<void(const std::vector<Json>& rows)> on_select;
    std::function<void(const Json& row)> on_double_click; // or Return
    std::function<void(const QPoint& screen_position, const Json& row)> on_context_menu;
    // True when the owner has dealt with the change: the list then does not refresh.
    std::function<bool(const FilterState& filters, const std::string& changed)> on_filters_changed;
    std::function<void(const ColumnLayout& layout)> on_column_layout_changed;

    // The title line, for controls of the owner; it has none without a title.
    QHBoxLayout* head();

    void set_data(std::vector<Json> rows);
    // A further condition for every row; none clears it.
    void set_filter_fn(std::function<bool(const Json& row)> fn);
    void refresh();
    // Shows other rows at once; the selected ones stay selected, found by their members `id` and `doc_type`.
    void show_rows(std::vector<Json> rows);

    // As a click on that heading: ascending, descending, unsorted.
    void sort_by(const std::string& column_id);
    // Without a column, rows keep the order in which they were handed in.
    void set_sort(const std::string& column_id, SortDirection direction);

    std::vector<Json> get_all_filtered() const;
    int shown_count() const;
    std::vector<Json> get_selected() const;
    // Selects that row and scrolls to it; an index outside the list does nothing.
    void select_by_index(int index);
    // The same with the first shown row that fits; false when none does.
    bool select_where(const std::function<bool(const Json& row)>& fits);
    // The same with a row that the user's search and filters may hide: they are then set aside.
    bool reveal(const std::function<bool(const Json& row)>& fits);
    void clear_selection();

    FilterState get_filters() const;
    // Counts from the next `refresh`; no callback is called.
    void set_filter(const std::string& id, const Json& value);
    QString search_text() const;
    void set_search_text(const QString& text);
    // A jump finds the list free, or filtered by `wanted`. Search and filters of the user wait until he comes
    // by himself. Both count from the next `refresh`.
    void set_choices_aside(const FilterState& wanted = {});
    void take_choices_back();
    void focus_search();

    ColumnLayout get_column_layout() const;
    ColumnLayout apply_column_layout(const ColumnLayout& layout, bool notify = false);
    // Lets the user arrange the columns; true when a layout was applied.
    bool open_column_config_dialog(
        QWidget* parent = nullptr, const QString& title = QStringLiteral("Spalten konfigurieren"));

    // Called by nothing yet.
    ColumnLayout get_default_column_layout() const;
    ColumnLayout reset_column_layout(bool notify = false);
    // Rows come from there, one page at each refresh. It is called on this thread and must be quick.
    void set_data_provider(FetchPage fetch_page, int page_size = 200);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QString headings() const;
    void build(const ListOptions& options);
    void add_search(QHBoxLayout* row, const ListOptions& options);
    void connect_table();
    void open_selected();
    void take_filters(const std::string& changed);
    FilterState choices() const;
    void show_choices(const FilterState& choices);
    void refresh_after(const std::function<void()>& change);
    void redisplay(const std::function<void()>& change, bool keep_selection = true);
    void select_sources(std::vector<size_t> sources);
    void update_status();

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}
