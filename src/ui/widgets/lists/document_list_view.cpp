/*
 * Shows JSON rows in a table, with an optional title, search field, filter bar and status line
 * around it. Parts holds the shared state: ListRows keeps data, filters, sorting and column
 * layout, and the model and the table show what it holds. Refreshing, sorting and layout changes
 * pass through redisplay(), which makes the change inside a reset of the model and then brings
 * selection and status up to date. Data from set_data() waits until a refresh takes it in. Owners
 * are told of selections, double clicks, context menus and new layouts through callbacks.
 */
#include "ui/widgets/lists/document_list_view.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "ui/widgets/lists/column_dialog.h"
#include "ui/widgets/lists/filter_bar.h"
#include "ui/widgets/lists/list_table.h"
#include "ui/widgets/lists/own_choices.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QTime>
#include <QTimer>
#include <algorithm>
#include <set>

namespace orvedo::ui {

namespace {

const Logger LOG("document_list_view");

constexpr const char* SEARCH = "search"; // among the filters that a jump sets aside

// Holds the table as high as its rows need: only whole rows show.
class WholeRows final : public QWidget {
public:
    explicit WholeRows(ListTable* table) : table_(table)
    {
        // The table becomes a child without a layout, so fit() alone decides its size.
        table->setParent(this);
        setMinimumHeight(96);
        // The bar at the foot comes and goes with the columns.
        connect(table->horizontalScrollBar(), &QScrollBar::rangeChanged, this, [this] { fit(); });
    }

protected:
    void resizeEvent(QResizeEvent*) override { fit(); }

private:
    // The table may end up lower than this widget; the rest below it stays blank.
    void fit() { table_->setGeometry(0, 0, width(), table_->whole_rows_height(height())); }

    ListTable* table_;
};

// Runs an owner's callback; what it throws is logged and goes no further.
template <class Callback, class... Args>
void call(const char* name, const Callback& callback, const Args&... args)
{
    // An owner need not set every callback, and calling an empty std::function would throw.
    if (!callback)
        return;
    try {
        callback(args...);
    } catch (const std::exception& error) {
        LOG.error("DocumentListView: {} callback error: {}", name, error.what());
    }
}

}

struct DocumentListView::Parts {
    explicit Parts(std::vector<ColumnDef> columns) : rows(std::move(columns)) { }

    std::vector<int> selected_positions() const
    {
        std::vector<int> positions;
        for (const QModelIndex& index : table->selectionModel()->selectedRows())
            positions.push_back(index.row());
        // The selection model may report rows in another order. Sorted, they are in the order of
        // the screen, which get_selected(), open_selected() and the clipboard text build on.
        std::sort(positions.begin(), positions.end());
        return positions;
    }

    ListRows rows;
    // Filled by set_data() and emptied by the next refresh; while it is empty, a refresh works on
    // the rows that are already there.
    std::optional<std::vector<Json>> waiting_data;
    ListModel* model = nullptr;
    ListTable* table = nullptr;
    // Null without a header text.
    QHBoxLayout* head = nullptr;
    // Null when the list has no search; code outside add_search() has to test for that.
    QLineEdit* search = nullptr;
    QLabel* status = nullptr;
    FilterBar* filters = nullptr;
    OwnChoices own_choices;
    QTimer search_timer;
    QTimer select_timer; // brings several changes of the selection to the owner as one
    std::string refresh_time;
    QString empty_text;
};

DocumentListView::DocumentListView(std::vector<ColumnDef> columns, ListOptions options, QWidget* parent)
    : QFrame(parent), parts_(std::make_unique<Parts>(std::move(columns)))
{
    setProperty("role", "card");
    parts_->model = new ListModel(parts_->rows, this);
    parts_->table = named(new ListTable(parts_->rows, parts_->model, options.multi_select), "rows");
    parts_->table->setAccessibleName(options.header_text.isEmpty() ? headings() : options.header_text);
    // Brings the keys of the table to eventFilter() before the table handles them itself.
    parts_->table->installEventFilter(this);
    parts_->empty_text = options.empty_text;
    build(options);
    connect_table();

    parts_->search_timer.setSingleShot(true);
    parts_->search_timer.setInterval(options.search_debounce_ms);
    connect(&parts_->search_timer, &QTimer::timeout, this, guarded("list.search", [this] { refresh(); }));
    parts_->select_timer.setSingleShot(true);
    connect(&parts_->select_timer, &QTimer::timeout, this,
        [this] { call("on_select", on_select, get_selected()); });
}

// Qt deletes child widgets in the base class destructors, which run after parts_ and its rows are
// gone. So both are deleted here by hand, the table before the model that it shows.
DocumentListView::~DocumentListView()
{
    // Both read the rows to their last moment.
    delete parts_->table;
    delete parts_->model;
}

// What a screen reader calls a list without a title: "Nummer, Kunde, Betrag".
QString DocumentListView::headings() const
{
    QStringList labels;
    for (const ColumnDef& column : parts_->rows.columns())
        if (column.is_main)
            labels << to_qt(column.label);
    return labels.join(", ");
}

void DocumentListView::build(const ListOptions& options)
{
    auto* column = new QVBoxLayout(this);
    const bool table_only
        = options.header_text.isEmpty() && !options.show_search && options.filter_defs.empty();
    column->setContentsMargins(0, table_only ? 1 : GAP, 0, 0);
    column->setSpacing(GAP);
    const auto add_row = [&](QLayout* row) {
        row->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
        column->addLayout(row);
    };

    auto* title_row = new QHBoxLayout;
    if (!options.header_text.isEmpty()) {
        title_row->addWidget(make_label(options.header_text, TextRole::card_title));
        title_row->addStretch();
        add_row(title_row);
        parts_->head = title_row;
    }
    if (options.show_search) {
        // Without a title there is no row to join, so the search gets its own even if it was meant
        // to be inline.
        const bool inline_search = options.search_inline_with_header && !options.header_text.isEmpty();
        auto* row = inline_search ? title_row : new QHBoxLayout;
        row->setSpacing(GAP_SMALL);
        add_search(row, options);
        if (!inline_search) {
            // A field of limited width is pushed to the right by the stretch before it.
            if (options.search_width > 0)
                row->addStretch();
            add_row(row);
        }
    }
    if (!options.filter_defs.empty()) {
        parts_->filters = new FilterBar(options.filter_defs);
        // The rows learn every filter id at once with an empty value, false for a boolean and ""
        // for anything else, before the user touches the bar.
        for (const auto& [id, value] : parts_->filters->read())
            parts_->rows.set_filter(id, value.is_boolean() ? Json(false) : Json(""));
        connect(parts_->filters, &FilterBar::changed, this,
            guarded("list.filter", [this](const QString& id) { take_filters(from_qt(id)); }));
        auto* row = new QHBoxLayout;
        row->addWidget(parts_->filters);
        add_row(row);
    }
    // This takes the table over as its child, so the layout sizes the wrapper and the wrapper
    // sizes the table.
    column->addWidget(new WholeRows(parts_->table), 1);
    setFocusProxy(parts_->table);
    if (options.show_status) {
        parts_->status = named(make_label({}, TextRole::caption), "status");
        auto* row = new QHBoxLayout;
        row->addWidget(parts_->status);
        add_row(row);
    }
    column->addSpacing(GAP);
}

void DocumentListView::add_search(QHBoxLayout* row, const ListOptions& options)
{
    parts_->search = make_search_field("search");
    parts_->search->setPlaceholderText(options.search_placeholder);
    parts_->search->setAccessibleName(QStringLiteral("Suche"));
    if (options.search_width > 0)
        parts_->search->setMaximumWidth(options.search_width);
    auto* clear = make_icon_button("clear_search", QStringLiteral("✖"), QStringLiteral("Suche leeren"));
    row->addWidget(parts_->search, 1); // narrower where there is no room
    row->addWidget(clear);
    // textEdited comes from typing, not from setText(), so a text set by code starts no timer.
    // Each letter starts the time anew: three quick ones lead to a single refresh after the last.
    connect(parts_->search, &QLineEdit::textEdited, this, [this] { parts_->search_timer.start(); });
    connect(
        clear, &QPushButton::clicked, this, guarded("list.clear_search", [this] { set_search_text({}); }));
}

void DocumentListView::connect_table()
{
    ListTable* table = parts_->table;
    // The status line follows each change at once, while the owner is told by select_timer when
    // control is back in the event loop.
    connect(table->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        update_status();
        parts_->select_timer.start(0);
    });
    connect(table->horizontalHeader(), &QHeaderView::sectionClicked, this,
        guarded("list.sort", [this](int section) {
            const ColumnDef& column = parts_->model->column(section);
            if (column.sortable)
                sort_by(column.id);
        }));
    connect(table, &QTableView::doubleClicked, this, [this] { open_selected(); });
    table->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(table, &QTableView::customContextMenuRequested, this, [this](const QPoint& position) {
        // rowAt() answers -1 below the last row, where no menu opens.
        const int row = parts_->table->rowAt(position.y());
        if (!on_context_menu || row < 0)
            return;
        // Selected first, so that the user sees which row the menu is about.
        parts_->table->selectRow(row);
        // A copy, which stays valid even if the callback refreshes the list.
        const Json content = parts_->rows.shown_row(row);
        // The position is relative to the viewport, not to the table with its header, so the
        // viewport has to map it.
        call("on_context_menu", on_context_menu, parts_->table->viewport()->mapToGlobal(position), content);
    });
}

void DocumentListView::open_selected()
{
    // With several rows selected, the topmost one is opened.
    if (const auto rows = get_selected(); on_double_click && !rows.empty())
        call("on_double_click", on_double_click, rows.front());
}

bool DocumentListView::eventFilter(QObject* watched, QEvent* event)
{
    if (watched != parts_->table || event->type() != QEvent::KeyPress)
        return QFrame::eventFilter(watched, event);
    const auto* key = static_cast<QKeyEvent*>(event);
    if (key->matches(QKeySequence::Copy)) {
        if (const auto positions = parts_->selected_positions(); !positions.empty())
            QApplication::clipboard()->setText(to_qt(parts_->rows.clipboard_text(positions)));
        // Taken even with nothing selected; otherwise the table's own handling would copy the
        // current cell.
        return true;
    }
    if (key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter) {
        open_selected();
        return true;
    }
    if (key->key() == Qt::Key_Escape && parts_->search) {
        // guarded() yields a callable, which is invoked on the spot because no signal is involved
        // here.
        guarded("list.clear_search", [this] { set_search_text({}); })();
        return true;
    }
    // All other keys, such as the arrows, go on to the table.
    return false;
}

// Reads the whole bar, not just the filter that changed, so the rows hold the same values as the
// bar before the owner is asked.
void DocumentListView::take_filters(const std::string& changed)
{
    for (const auto& [id, value] : parts_->filters->read())
        parts_->rows.set_filter(id, value);
    if (on_filters_changed) {
        try {
            // True means that the owner has taken care of the display. After false or an exception
            // the list refreshes itself.
            if (on_filters_changed(get_filters(), changed))
                return;
        } catch (const std::exception& error) {
            LOG.error("DocumentListView: on_filters_changed callback error: {}", error.what());
        }
    }
    refresh();
}

// The selection follows its rows as long as the data stays the same.
void DocumentListView::redisplay(const std::function<void()>& change, bool keep_selection)
{
    // Positions shift when rows are sorted or filtered, source indices do not. A selected row with
    // source index 7 may move from position 2 to 0 and is still found by its 7.
    std::vector<size_t> selected;
    if (keep_selection) {
        for (const int position : parts_->selected_positions())
            selected.push_back(parts_->rows.source_index(position));
    }
    // Has to be asked before the reset. It makes sure that the owner also hears of a selection
    // that is lost.
    const bool had_selection = parts_->table->selectionModel()->hasSelection();
    parts_->model->reset(change);
    // Tells a list whose rows are all filtered out from one that has no rows at all.
    parts_->table->show_instead(parts_->rows.total_count() > 0
            ? QStringLiteral("Keine passenden Einträge gefunden")
            : parts_->empty_text);
    parts_->table->fit_columns();
    if (!selected.empty())
        select_sources(std::move(selected));
    // After the selection is restored, because the status counts the selected rows.
    update_status();
    if (had_selection)
        parts_->select_timer.start(0);
}

void DocumentListView::select_sources(std::vector<size_t> sources)
{
    // The binary search below needs them in order.
    std::sort(sources.begin(), sources.end());
    const auto is_selected = [&](int position) {
        // The bound comes first because the loop below also asks for the position behind the last
        // row.
        return position < shown_count()
            && std::binary_search(sources.begin(), sources.end(), parts_->rows.source_index(position));
    };
    QItemSelection selection;
    // Joins neighbouring rows into one range: positions 2, 3, 4 and 7 become 2 to 4 and 7 to 7.
    // The whole selection is then made in one call rather than row by row.
    for (int first = 0; first < shown_count(); ++first) {
        if (!is_selected(first))
            continue;
        int last = first;
        while (is_selected(last + 1))
            ++last;
        selection.select(parts_->model->index(first, 0), parts_->model->index(last, 0));
        first = last;
    }
    // Adds to what is already selected. The ranges cover the first column, and the Rows flag
    // extends them to whole rows.
    parts_->table->selectionModel()->select(
        selection, QItemSelectionModel::Select | QItemSelectionModel::Rows);
}

QHBoxLayout* DocumentListView::head()
{
    return parts_->head;
}

// A second call before the refresh replaces the rows of the first.
void DocumentListView::set_data(std::vector<Json> rows)
{
    // The screen shows the old rows until the next refresh.
    parts_->waiting_data = std::move(rows);
}

// Nothing is redrawn here; refresh() has to follow for the filter to show. The same goes for
// set_data_provider().
void DocumentListView::set_filter_fn(std::function<bool(const Json& row)> fn)
{
    parts_->rows.set_filter_fn(std::move(fn));
}

void DocumentListView::set_data_provider(FetchPage fetch_page, int page_size)
{
    parts_->rows.set_data_provider(std::move(fetch_page), page_size);
}

void DocumentListView::refresh()
{
    refresh_after([] {});
}

void DocumentListView::show_rows(std::vector<Json> rows)
{
    // Documents of two types may have one id.
    const auto key_of = [](const Json& row) { return std::pair(get(row, "doc_type"), get(row, "id")); };
    // A multiset, since several selected rows may share one key; as many are selected again as
    // were selected before, if they are still there.
    std::multiset<std::pair<Json, Json>> selected;
    for (const auto& row : get_selected())
        selected.insert(key_of(row));
    set_data(std::move(rows));
    refresh();
    std::vector<int> positions;
    for (int position = 0; !selected.empty() && position < shown_count(); ++position)
        if (const auto found = selected.find(key_of(parts_->rows.shown_row(position)));
            found != selected.end()) {
            // Erases this one entry, not all with the same key, so each old row accounts for at
            // most one new row.
            selected.erase(found);
            positions.push_back(position);
        }
    if (positions.empty())
        return;
    // Makes the topmost row the current one and scrolls to it. select_sources() comes second,
    // because it adds to the selection and leaves the current row alone.
    select_by_index(positions.front());
    std::vector<size_t> sources;
    for (const int position : positions)
        sources.push_back(parts_->rows.source_index(position));
    select_sources(std::move(sources));
}

void DocumentListView::refresh_after(const std::function<void()>& change)
{
    // This refresh reads the search text itself, so a pending search would repeat the work.
    parts_->search_timer.stop();
    // Worked out before redisplay(), which empties waiting_data. Source indices mean the same rows
    // only if the data stays; with a provider, any refresh may bring others.
    const bool same_data = !parts_->waiting_data && !parts_->rows.has_data_provider();
    redisplay(
        [&] {
            // The change comes first, then the new data, and last the refresh that works with
            // both. All of it runs inside the model's reset, so the table does not read rows that
            // are half changed.
            change();
            if (parts_->waiting_data)
                parts_->rows.set_data(std::move(*parts_->waiting_data));
            // Moving the rows out leaves the optional set, and without this the next refresh would
            // take in what is left of them.
            parts_->waiting_data.reset();
            parts_->rows.refresh(from_qt(search_text()));
            parts_->refresh_time = from_qt(QTime::currentTime().toString(QStringLiteral("HH:mm")));
        },
        same_data);
}

void DocumentListView::sort_by(const std::string& column_id)
{
    // Goes past refresh_after(): waiting data keeps waiting, and the status keeps the time of the
    // last refresh.
    redisplay([&] { parts_->rows.sort_by(column_id); });
}

void DocumentListView::set_sort(const std::string& column_id, SortDirection direction)
{
    // Unlike sort_by(), this is a full refresh, which also takes in waiting data.
    refresh_after([&] { parts_->rows.set_sort(column_id, direction); });
}

std::vector<Json> DocumentListView::get_all_filtered() const
{
    std::vector<Json> rows;
    for (int position = 0; position < shown_count(); ++position)
        rows.push_back(parts_->rows.shown_row(position));
    return rows;
}

int DocumentListView::shown_count() const
{
    return parts_->rows.shown_count();
}

std::vector<Json> DocumentListView::get_selected() const
{
    std::vector<Json> rows;
    for (const int position : parts_->selected_positions())
        rows.push_back(parts_->rows.shown_row(position));
    return rows;
}

void DocumentListView::select_by_index(int index)
{
    // Also covers an empty list, where no index is valid.
    if (index < 0 || index >= shown_count())
        return;
    parts_->table->selectRow(index);
    parts_->table->scrollTo(parts_->table->currentIndex()); // its first column, wherever the others stand
}

// Takes the first match from the top and looks only at rows that the filters let through.
bool DocumentListView::select_where(const std::function<bool(const Json& row)>& fits)
{
    for (int position = 0; position < shown_count(); ++position) {
        if (fits(parts_->rows.shown_row(position))) {
            select_by_index(position);
            return true;
        }
    }
    return false;
}

bool DocumentListView::reveal(const std::function<bool(const Json& row)>& fits)
{
    // A row that is already on display is selected without touching the user's filters.
    if (select_where(fits))
        return true;
    // Clears filters and search, which takes effect with the refresh after it. They stay set aside
    // even if the second search finds nothing, until take_choices_back().
    set_choices_aside();
    refresh();
    return select_where(fits);
}

FilterState DocumentListView::choices() const
{
    auto choices = get_filters();
    // An empty search is stored as null, the same value that set_choices_aside() uses for no
    // search.
    choices[SEARCH] = search_text().isEmpty() ? Json() : Json(from_qt(search_text()));
    return choices;
}

// Sets the values without refreshing, so the caller has to do that when all are in place.
void DocumentListView::show_choices(const FilterState& choices)
{
    for (const auto& [id, value] : choices)
        if (id != SEARCH)
            set_filter(id, value);
        else if (parts_->search)
            parts_->search->setText(to_qt(as_text(value)));
}

void DocumentListView::set_choices_aside(const FilterState& wanted)
{
    // Read before show_choices() overwrites filters and search with the wanted ones.
    const auto now = choices();
    auto shown = wanted;
    // Adds an empty value for each choice that wanted does not name. If only a filter "status" is
    // wanted while the search holds "abc", the status is taken as given and the search is cleared.
    for (const auto& [id, value] : now)
        shown.try_emplace(id, value.is_boolean() ? Json(false) : id == SEARCH ? Json() : Json(""));
    show_choices(shown);
    parts_->own_choices.set_aside(now, std::move(shown));
}

void DocumentListView::take_choices_back()
{
    // Does nothing unless choices were set aside. As with show_choices(), the refresh is left to
    // the caller.
    if (parts_->own_choices.are_aside())
        show_choices(parts_->own_choices.take_back(choices()));
}

void DocumentListView::clear_selection()
{
    parts_->table->clearSelection();
}

FilterState DocumentListView::get_filters() const
{
    return parts_->rows.filters();
}

void DocumentListView::set_filter(const std::string& id, const Json& value)
{
    // The rows do the filtering and the bar shows it, so both get the value. A list without a bar
    // can still be filtered by its owner.
    parts_->rows.set_filter(id, value);
    if (parts_->filters)
        parts_->filters->show_value(id, value);
}

QString DocumentListView::search_text() const
{
    return parts_->search ? parts_->search->text() : QString();
}

void DocumentListView::set_search_text(const QString& text)
{
    if (parts_->search)
        parts_->search->setText(text);
    // setText() does not start the search timer, so the refresh is made here, at once. It also
    // happens when there is no search field.
    refresh();
}

void DocumentListView::focus_search()
{
    if (!parts_->search)
        return;
    parts_->search->setFocus();
    // With the old text selected, typing replaces it.
    parts_->search->selectAll();
}

void DocumentListView::update_status()
{
    if (parts_->status)
        parts_->status->setText(to_qt(list_status(shown_count(), parts_->rows.total_count(),
            static_cast<int>(parts_->table->selectionModel()->selectedRows().size()), parts_->refresh_time)));
}

ColumnLayout DocumentListView::get_column_layout() const
{
    return parts_->rows.layout();
}

ColumnLayout DocumentListView::get_default_column_layout() const
{
    return parts_->rows.default_layout();
}

ColumnLayout DocumentListView::apply_column_layout(const ColumnLayout& layout, bool notify)
{
    refresh_after([&] { parts_->rows.apply_layout(layout); });
    // Read back from the rows rather than taken from the argument, so owner and caller get the
    // layout that is really in use.
    const ColumnLayout applied = get_column_layout();
    if (notify)
        call("on_column_layout_changed", on_column_layout_changed, applied);
    return applied;
}

ColumnLayout DocumentListView::reset_column_layout(bool notify)
{
    return apply_column_layout(get_default_column_layout(), notify);
}

bool DocumentListView::open_column_config_dialog(QWidget* parent, const QString& title)
{
    // Without a parent the list itself serves, and the dialog then belongs to its window.
    const auto layout = ask_column_layout(parts_->rows, title, parent ? parent : this);
    // After a cancel there is no layout: nothing is applied, no callback runs, and the answer is
    // false.
    if (layout)
        apply_column_layout(*layout, true);
    return layout.has_value();
}

}
