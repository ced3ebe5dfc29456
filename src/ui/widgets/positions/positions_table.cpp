/*
 * Keeps the positions of a document as a list of entries, each holding a row's data, its mark and,
 * once it comes near the visible part, the widget that edits it. Signals of a line are turned into
 * calls of the table with the line's present index; the table changes the entries, has them laid
 * out again and then tells its owner through the callbacks. Appending, removing and swapping leave
 * the positions on the screen stale until place() runs, and a line must be placed before it is
 * focused. Lines hold a reference to their row, so an entry has to live as long as its line.
 */
#include "ui/widgets/positions/positions_table.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/positions/position_header.h"
#include "ui/widgets/positions/position_line.h"

#include <QApplication>
#include <QBoxLayout>
#include <QFocusEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPointer>
#include <QResizeEvent>
#include <QScrollArea>
#include <QScrollBar>
#include <algorithm>
#include <utility>

namespace orvedo::ui {

using sales::PositionRow;

namespace {

const Logger LOG("ui_positions");

// Used twice: as the minimum height of the table, and as the smallest screen height assumed when
// lines are built ahead of scrolling.
constexpr int LEAST_HEIGHT = 280;
constexpr int HEADER_HEIGHT = 24;

// The page that scrolls with the table on it, if there is one.
QScrollArea* page_around(const QWidget* table)
{
    // The walk starts at the parent, so the table's own scroll area, which is its child, is not
    // found. With nested pages the innermost one wins.
    for (auto* widget = table->parentWidget(); widget; widget = widget->parentWidget())
        if (auto* page = qobject_cast<QScrollArea*>(widget))
            return page;
    return nullptr;
}

// get_data() runs this on its copies. The rows being edited keep their outer spaces, so a field
// does not change under the user's cursor.
void trim_details(PositionRow& row)
{
    for (std::string* text : {&row.project_ref, &row.period_start, &row.period_end, &row.product_code,
             &row.notes, &row.vat_category, &row.exempt_reason, &row.exempt_code})
        *text = trimmed(*text);
}

const char* severity_name(Severity severity)
{
    // The names stand in the order of the enum, whose value is the index: Severity::info is 2 and
    // gives "info". A new severity needs its name at the same place here.
    constexpr const char* names[] = {"error", "warning", "info", "neutral"};
    return names[static_cast<size_t>(severity)];
}

}

// The rows below the header. A row gets its widgets when it comes near the visible part, so that a document
// of hundreds of positions opens at once. On a page that scrolls, the table is as tall as its rows and the
// header stays in sight; anywhere else it scrolls by itself.
class PositionsTable::Rows final : public QWidget {
public:
    // The scroll area takes this widget as its content and becomes its parent. It does not resize
    // it, so place() has to set width and height itself. The filter on the viewport reports when
    // the width available to the rows changes.
    Rows(PositionsTable& table, bool compact)
        : table_(table), compact_(compact), header_(named(new PositionHeader(this), "heading"))
    {
        header_->set_compact(compact);
        header_->setProperty("role", "sticky_head");
        header_->setAttribute(Qt::WA_StyledBackground);
        area_ = new QScrollArea(&table);
        area_->setWidget(this);
        area_->setWidgetResizable(false);
        area_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        area_->setFocusPolicy(Qt::NoFocus);
        area_->viewport()->installEventFilter(this);
        connect(area_->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { follow_scrolling(); });
    }

    // The page is known once the table stands on it.
    void join_page()
    {
        // Runs at each show of the table and returns at once while the page is the same. On
        // another page the old connection and filter go first, otherwise the former page would
        // still trigger layouts here.
        auto* page = page_around(&table_);
        if (page == page_)
            return;
        disconnect(scrolling_);
        if (page_)
            page_->widget()->removeEventFilter(this);
        page_ = page;
        if (page) {
            scrolling_ = connect(
                page->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { follow_scrolling(); });
            page->widget()->installEventFilter(this);
        }
        // On a page the table is given its full height, so a scroll bar of its own would have
        // nothing to scroll.
        area_->setVerticalScrollBarPolicy(page ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
        place();
    }

    ~Rows() override
    {
        // The lines go before the entries do: left to the base class, they would be deleted after
        // the rows they refer to.
        for (const auto& entry : entries_)
            delete entry->line;
    }

    int count() const { return static_cast<int>(entries_.size()); }
    bool has(int index) const { return index >= 0 && index < count(); }
    // No range check here; callers ask has() first or loop up to count().
    PositionRow& row(int index) { return entries_[index]->row; }
    QScrollArea* area() { return area_; }

    // Leaves the layout to the caller, so that many rows can be appended and placed once. The
    // entry is allocated by itself because a line refers to its row: the address stays the same
    // when the vector grows or entries are swapped.
    void append(PositionRow row)
    {
        auto entry = std::make_shared<Entry>();
        entry->row = std::move(row);
        entries_.push_back(std::move(entry));
    }
    void remove(int index)
    {
        drop_line(entries_[index]);
        entries_.erase(entries_.begin() + index);
    }
    void remove_all()
    {
        // Taking the last one each time spares moving the entries behind it.
        while (!entries_.empty())
            remove(count() - 1);
    }
    // Swaps the pointers, so a built line stays with its row. Both still stand at their old places
    // until place() runs.
    void swap(int a, int b) { std::swap(entries_[a], entries_[b]); }

    void set_compact(bool compact)
    {
        compact_ = compact;
        header_->set_compact(compact);
        for (const auto& entry : entries_) {
            // The measured height belongs to the former mode, and the width alone would not reveal
            // that it is out of date.
            entry->measured_width = -1;
            if (entry->line)
                entry->line->set_compact(compact);
        }
        place();
    }
    void set_mark(int index, const LineMark& mark)
    {
        // The mark is kept in the entry too, because the row may have no line yet; line_at() hands
        // it over when it builds one.
        entries_[index]->mark = mark;
        if (entries_[index]->line)
            entries_[index]->line->set_mark(mark);
    }
    void refresh(int index)
    {
        entries_[index]->measured_width = -1;
        if (entries_[index]->line)
            entries_[index]->line->show_row();
    }
    // index_of() answers -1 when the focus is outside the rows or nowhere, which matches no valid
    // index.
    bool has_focus(int index) const { return index == index_of(QApplication::focusWidget()); }
    void focus(int index)
    {
        // Builds the line if need be, at the place stored in the entry. A row just appended must
        // therefore have been placed, or its line would appear at the top.
        PositionLine& line = line_at(index);
        reveal(&line);
        line.description()->setFocus(Qt::OtherFocusReason);
    }

    // The Tab key has come to the table.
    void enter(bool from_above)
    {
        // Needs at least one row. Coming from below, the focus goes to the last field of the last
        // row.
        const auto fields = line_at(from_above ? 0 : count() - 1).fields();
        focus_field(from_above ? fields.front() : fields.back());
    }

    // Puts every line where it belongs and numbers them.
    void place()
    {
        // Built lines tell their own height, the others are measured from their text. The first
        // row starts below the header, and the next one starts at the height of this one plus GAP.
        const int width = area_->viewport()->width();
        int y = HEADER_HEIGHT + GAP_SMALL;
        for (int i = 0; i < count(); ++i) {
            Entry& entry = *entries_[i];
            entry.y = y;
            const int height = entry.line ? entry.line->needed_height(width) : expected_height(entry, width);
            if (entry.line) {
                entry.line->setGeometry(0, y, width, height);
                entry.line->set_number(i + 1);
            }
            y += height + GAP;
        }
        resize(width, y);
        // The table grows with its rows here, replacing the minimum height set in the constructor,
        // and the page does the scrolling.
        if (page_)
            table_.setFixedHeight(y);
        follow_scrolling();
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const bool resized = event->type() == QEvent::Resize;
        // Another width wraps the texts differently, so all rows are placed again. Events of the
        // page's content leave the rows as they are and may just shift the visible part.
        if (watched == area_->viewport()) {
            if (resized)
                place();
        } else if (resized || event->type() == QEvent::LayoutRequest) {
            follow_scrolling(); // what stands above the table has grown or shrunk
        }
        return false;
    }

    // Lines are built in the order they are seen, so the Tab key goes by their places instead.
    bool focusNextPrevChild(bool next) override
    {
        QWidget* focused = QApplication::focusWidget();
        const int index = index_of(focused);
        // A focus outside the lines is left to Qt's own order.
        if (index < 0)
            return QWidget::focusNextPrevChild(next);
        const std::vector<QWidget*> fields = entries_[index]->line->fields();
        const auto at = std::find(fields.begin(), fields.end(), focused);
        const int step = next ? 1 : -1;
        // Stays within the line while there is a field on that side. From the last field of row 2,
        // Tab finds none and goes on to the first field of row 3; backwards from the first field
        // it reaches the last one of row 1.
        if (next ? at != fields.end() && at + 1 != fields.end()
                 : at != fields.begin() && at != fields.end()) {
            focus_field(*(at + step));
            return true;
        }
        if (!has(index + step))
            return leave(next);
        const std::vector<QWidget*> others = line_at(index + step).fields();
        focus_field(next ? others.front() : others.back());
        return true;
    }

private:
    struct Entry {
        PositionRow row;
        LineMark mark;
        PositionLine* line = nullptr;
        int y = 0;
        int measured_width = -1; // at which a row without a line needs this height
        int height = 0;
    };

    // Wrapping the texts of hundreds of rows takes a while.
    int expected_height(Entry& entry, int width) const
    {
        // The exchange stores the new width and compares the old one in one step. Text is measured
        // again after a change of width or when -1 was set, which no real width equals.
        if (std::exchange(entry.measured_width, width) != width)
            entry.height = PositionLine::text_height(entry.row, compact_, width, font());
        return entry.height;
    }

    void focus_field(QWidget* field)
    {
        reveal(field);
        field->setFocus(Qt::TabFocusReason);
    }

    bool leave(bool next)
    {
        // Follows Qt's focus chain past everything inside the table to the next visible, enabled
        // widget that takes the Tab key. Back at the table, the circle is complete and false tells
        // Qt that nothing took the focus.
        for (QWidget* widget = &table_;;) {
            widget = next ? widget->nextInFocusChain() : widget->previousInFocusChain();
            if (widget == &table_)
                return false;
            if (!table_.isAncestorOf(widget) && widget->focusPolicy() & Qt::TabFocus && widget->isVisible()
                && widget->isEnabled()) {
                widget->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
                return true;
            }
        }
    }

    int index_of(const QWidget* child) const
    {
        // Rows without a line are skipped, as they cannot hold a widget. A removed line is no
        // longer in the list and gives -1, which the table's methods turn away.
        for (int i = 0; i < count(); ++i) {
            const PositionLine* line = entries_[i]->line;
            if (line && child && (line == child || line->isAncestorOf(child)))
                return i;
        }
        return -1;
    }

    void reveal(QWidget* widget)
    {
        (page_ ? page_.data() : area_)->ensureWidgetVisible(widget, 0, HEADER_HEIGHT + GAP);
    }

    // The part that can be seen, in coordinates of the rows.
    QRect visible_part() const
    {
        // Both origins are taken in the window, since the port may belong to the page. With the
        // port at 100 and the rows scrolled to -300, the visible part starts at 400 in the rows.
        const auto* port = (page_ ? page_.data() : area_)->viewport();
        return {port->mapTo(port->window(), QPoint()) - mapTo(port->window(), QPoint()), port->size()};
    }

    void follow_scrolling()
    {
        // Keeps the header inside the table: with rows 1000 high, a visible top of 400 puts it at
        // 400, -50 at 0 and 990 at 976. The inner maximum keeps the upper limit from falling below
        // the lower one, which std::clamp does not allow.
        const int top = std::clamp(visible_part().top(), 0, std::max(0, height() - HEADER_HEIGHT));
        header_->setGeometry(0, top, area_->viewport()->width(), HEADER_HEIGHT);
        build_visible_lines();
        // New lines are stacked above their older siblings and would cover the header.
        header_->raise();
    }

    void build_visible_lines()
    {
        const auto visible = visible_part();
        // Lines are built from one screen above to one below: a view from 600 to 1000 covers rows
        // that start between 200 and 1400. A very low view still looks 840 ahead from its top
        // limit.
        const int top = visible.top() - visible.height();
        const int bottom = top + 3 * std::max(LEAST_HEIGHT, visible.height());
        for (int i = 0; i < count(); ++i) {
            if (!entries_[i]->line && entries_[i]->y >= top && entries_[i]->y <= bottom)
                line_at(i);
        }
    }

    PositionLine& line_at(int index)
    {
        Entry& entry = *entries_[index];
        if (entry.line)
            return *entry.line;
        auto* line = new PositionLine(entry.row, compact_, this);
        // Stored before the signals are connected, so that index_of() can find the line when it
        // speaks.
        entry.line = line;
        connect_line(line);
        if (!entry.mark.severity.isEmpty())
            line->set_mark(entry.mark);
        line->set_number(index + 1);
        const int width = area_->viewport()->width();
        line->setGeometry(0, entry.y, width, line->needed_height(width));
        // A child added to a parent that is already visible stays hidden until it is shown.
        line->show();
        return *line;
    }

    void connect_line(PositionLine* line)
    {
        // A line asks by itself, not by a number: it may have moved since it was built.
        const auto on = [&](auto signal, const char* name, auto act) {
            connect(line, signal, this, guarded(name, [this, line, act] { act(index_of(line)); }));
        };
        on(&PositionLine::edited, "positions.edit", [this](int) { table_.changed(); });
        on(&PositionLine::recalculated, "positions.recalculate", [this](int) { table_.recalculated(); });
        on(&PositionLine::height_changed, "positions.place", [this](int) { place(); });
        on(&PositionLine::add_requested, "positions.add", [this](int) { table_.add_row(); });
        on(&PositionLine::delete_requested, "positions.delete",
            [this](int index) { table_.delete_row(index); });
        on(&PositionLine::adjustments_requested, "positions.adjust",
            [this](int index) { table_.edit_line_allowances_charges(index); });
        connect(line, &PositionLine::move_requested, this, guarded("positions.move", [this, line](int by) {
            by < 0 ? table_.move_up(index_of(line)) : table_.move_down(index_of(line));
        }));
        connect(line, &PositionLine::menu_requested, this,
            guarded(
                "positions.menu", [this, line](const QPoint& at) { table_.show_menu(index_of(line), at); }));
    }

    // The line may be the sender of the signal that removes it.
    void drop_line(const std::shared_ptr<Entry>& entry)
    {
        if (!entry->line)
            return;
        // Hidden and disconnected at once, but deleted later from the event loop, when the signal
        // handler that may be running in the line has returned. The empty function holds a share
        // of the entry, which keeps the row alive until the line is gone.
        entry->line->hide();
        disconnect(entry->line, nullptr, this, nullptr);
        connect(entry->line, &QObject::destroyed, [entry] {}); // its row lives as long
        entry->line->deleteLater();
    }

    PositionsTable& table_;
    bool compact_;
    PositionHeader* header_;
    QScrollArea* area_;
    QPointer<QScrollArea> page_;
    QMetaObject::Connection scrolling_;
    std::vector<std::shared_ptr<Entry>> entries_;
};

PositionsTable::PositionsTable(QWidget* parent, bool compact) : QWidget(parent), compact_(compact)
{
    setObjectName(QStringLiteral("positions"));
    // The table itself takes the Tab key and passes it on to a field in focusInEvent().
    setFocusPolicy(Qt::TabFocus);
    setMinimumHeight(LEAST_HEIGHT);
    rows_ = new Rows(*this, compact);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(rows_->area());
    add_row();
}

PositionsTable::~PositionsTable()
{
    delete rows_; // before the members that its lines call
}

void PositionsTable::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    rows_->join_page();
}

void PositionsTable::focusInEvent(QFocusEvent* event)
{
    // The table can be without rows after clear(false). Every reason except Shift+Tab enters from
    // above.
    if (row_count() > 0)
        rows_->enter(event->reason() != Qt::BacktabFocusReason);
}

void PositionsTable::changed()
{
    // An empty function would throw when called. What on_change throws is passed on to the caller,
    // unlike the errors of calculation_callback.
    if (on_change)
        on_change();
}

void PositionsTable::recalculated()
{
    // on_change comes first, so its listener has seen the new content before the calculation
    // starts.
    changed();
    if (!calculation_callback)
        return;
    try {
        calculation_callback();
    } catch (const std::exception& error) {
        LOG.error("Callback error: {}", error.what());
    }
}

void PositionsTable::set_rabatte_zuschlage_tab(LineAdjustmentEditor* editor)
{
    adjustment_editor_ = editor;
    LOG.debug("TabRabatteZuschlage-Referenz für Line-Level AC gesetzt");
}

int PositionsTable::row_count() const
{
    return rows_->count();
}

void PositionsTable::add_row(PositionRow row, bool focus)
{
    rows_->append(std::move(row));
    // The new row needs its place before it can be focused, and its data is in the list before the
    // callbacks run.
    rows_->place();
    if (focus)
        rows_->focus(rows_->count() - 1);
    recalculated();
}

void PositionsTable::delete_row(int idx)
{
    if (!rows_->has(idx))
        return;
    // The last remaining row is replaced by an empty one, so the user still has a line to type in.
    if (rows_->count() == 1) {
        clear();
        return;
    }
    // Asked before the removal, after which the line could no longer be found. Of five rows,
    // deleting index 4 focuses index 3; deleting index 2 focuses the row that moved up to 2.
    const bool had_focus = rows_->has_focus(idx);
    rows_->remove(idx);
    rows_->place();
    if (had_focus)
        rows_->focus(std::min(idx, rows_->count() - 1));
    changed();
}

void PositionsTable::clear(bool add_empty_row)
{
    rows_->remove_all();
    if (add_empty_row)
        add_row();
    else
        rows_->place();
}

void PositionsTable::move_up(int idx)
{
    // The first row cannot go higher and unknown indexes are ignored.
    if (idx <= 0 || !rows_->has(idx))
        return;
    rows_->swap(idx - 1, idx);
    rows_->place();
    changed();
}

void PositionsTable::move_down(int idx)
{
    if (idx >= 0)
        move_up(idx + 1);
}

void PositionsTable::copy_row(int idx)
{
    if (rows_->has(idx))
        copied_row_ = rows_->row(idx);
}

void PositionsTable::paste_row(int)
{
    if (copied_row_)
        add_row(*copied_row_, false);
}

void PositionsTable::duplicate_row(int idx)
{
    if (rows_->has(idx))
        add_row(rows_->row(idx), false);
}

void PositionsTable::set_row_validation_status(int row_idx, const QString& message, Severity severity)
{
    // The text itself is not used here, just whether there is one: an empty message removes the
    // mark, even with the default severity of error.
    if (rows_->has(row_idx))
        rows_->set_mark(row_idx, {message.isEmpty() ? QString() : QLatin1String(severity_name(severity))});
}

void PositionsTable::set_compact(bool compact)
{
    if (compact == compact_)
        return;
    compact_ = compact;
    rows_->set_compact(compact);
}

std::vector<PositionRow> PositionsTable::get_data() const
{
    std::vector<PositionRow> data;
    for (int i = 0; i < rows_->count(); ++i) {
        data.push_back(rows_->row(i));
        trim_details(data.back());
    }
    return data;
}

void PositionsTable::set_data(std::vector<PositionRow> positions)
{
    // Old lines go first. A list of 300 rows then takes one layout and one recalculation at the
    // end, while the empty list leaves both to add_row(), which also focuses the new row.
    rows_->remove_all();
    if (positions.empty()) {
        add_row();
        return;
    }
    for (PositionRow& row : positions)
        rows_->append(std::move(row));
    rows_->place();
    recalculated();
}

void PositionsTable::change_rows(const std::function<bool(PositionRow&)>& change)
{
    bool any = false;
    // Every row is offered to `change`, also after one was changed, but the callbacks run once for
    // all of them.
    for (int i = 0; i < rows_->count(); ++i)
        if (change(rows_->row(i))) {
            rows_->refresh(i);
            any = true;
        }
    if (any)
        recalculated();
}

bool PositionsTable::update_line_allowances_charges(
    int line_index, const Json& allowances, const Json& charges)
{
    if (!rows_->has(line_index))
        return false;
    // Both lists are replaced as a whole, not merged with the former ones.
    rows_->row(line_index).line_allowances = allowances;
    rows_->row(line_index).line_charges = charges;
    rows_->refresh(line_index);
    recalculated();
    return true;
}

void PositionsTable::edit_line_allowances_charges(int idx)
{
    if (!adjustment_editor_) {
        LOG.warning("TabRabatteZuschlage nicht verbunden - Line-AC Dialog nicht verfügbar");
        notify_warning(QStringLiteral("Funktion nicht verfügbar"),
            QStringLiteral("Rabatte/Zuschläge pro Position sind noch nicht initialisiert.\n"
                           "Bitte starten Sie die Anwendung neu."),
            this);
        return;
    }
    if (!rows_->has(idx))
        return;
    try {
        // The list from get_data() lives until this call returns, so the editor must not keep its
        // view of it.
        auto [allowances, charges] = adjustment_editor_->edit_line_allowances_charges(idx, get_data());
        // The lists are finished on a copy. If anything fails before the update, the row in the
        // table is unchanged.
        PositionRow edited = rows_->row(idx);
        edited.line_allowances = std::move(allowances);
        edited.line_charges = std::move(charges);
        for (Json* items : {&edited.line_allowances, &edited.line_charges}) {
            // Overwrites the index in every item with that of this row, so items of the row at
            // index 2 carry 2.
            for (Json& item : *items)
                item["line_index"] = idx;
        }
        update_line_allowances_charges(idx, edited.line_allowances, edited.line_charges);
    } catch (const std::exception& error) {
        LOG.error("Rabatte/Zuschläge: {}", error.what());
        notify_error(QStringLiteral("Fehler"),
            QStringLiteral("Rabatte/Zuschläge konnten nicht bearbeitet werden:\n%1").arg(reason_of(error)),
            this);
    }
}

void PositionsTable::show_menu(int idx, const QPoint& screen_position)
{
    QMenu menu(this);
    menu.addAction(QStringLiteral("Zeile kopieren (Strg+C)"), this, [this, idx] { copy_row(idx); });
    if (copied_row_)
        menu.addAction(QStringLiteral("Zeile einfügen (Strg+V)"), this, [this, idx] { paste_row(idx); });
    menu.addAction(QStringLiteral("Zeile duplizieren"), this, [this, idx] { duplicate_row(idx); });
    // Waits until the menu is closed, so the menu can live on the stack. An index that is no
    // longer valid is ignored by the copying and duplicating it leads to.
    menu.exec(screen_position);
}

}
