/*
 * Shows a ListRows in a Qt table: the model hands out texts and alignments, the delegate paints
 * the cells, and the table decides on widths, column order and hover. Delegate and table refer to
 * the ListRows without owning it, so it must outlive them. Widths run in a circle: fit_columns
 * measures texts through the delegate and sets the sections, and the header's resize signal leads
 * back to keep_dragged_width. The flag fitting_ tells the table's own changes from the user's.
 */
#include "ui/widgets/lists/list_table.h"

#include "ui/widgets/lists/column_widths.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/tool_tip.h"

#include <QHeaderView>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

namespace orvedo::ui {

namespace {

// Rows and heading share this height, and whole_rows_height counts on it.
constexpr int ROW_HEIGHT = 32;
constexpr int CHIP_HEIGHT = 20;
constexpr int CHIP_PADDING = 10;
constexpr int SELECTION_BAR = 3;
// A longer text ends in "…". Names of companies have up to 60 letters.
constexpr int LONGEST_MAIN = 420;
constexpr int LONGEST_OTHER = 300;

Qt::Alignment alignment_of(const ColumnDef& column)
{
    // The entries follow the order of Anchor, whose value is the index; a new anchor needs its
    // place here.
    const Qt::Alignment sides[] = {Qt::AlignLeft, Qt::AlignHCenter, Qt::AlignRight};
    return sides[static_cast<size_t>(column.anchor)] | Qt::AlignVCenter;
}

QColor color(const std::string& text)
{
    return QColor(to_qt(text));
}

struct RowColors {
    QColor even;
    QColor odd;
    QColor hovered;
    QColor selected;
    QColor bar;
};

// Hover and selection are mixed from the same two colours with different amounts, and dark themes
// take higher ones: 0.45 against 0.16 for a selected row.
RowColors row_colors(const Theme& theme)
{
    const std::string selected = theme.color("selected_bg", theme.color("primary"));
    const std::string card = theme.color("card");
    const bool dark = theme.is_dark();
    return {color(theme.color("content_bg")), color(theme.color("toolbar_bg")),
        color(mix(card, selected, dark ? 0.22 : 0.07)), color(mix(card, selected, dark ? 0.45 : 0.16)),
        color(theme.color("primary"))};
}

}

// Views hear of the change before and after it, so they drop the indexes they held. The end is
// announced even when the change throws, or they would stay in the middle of a reset; the
// exception then goes on to the caller.
void ListModel::reset(const std::function<void()>& change)
{
    beginResetModel();
    try {
        change();
    } catch (...) {
        endResetModel();
        throw;
    }
    endResetModel();
}

int ListModel::rowCount(const QModelIndex& parent) const
{
    // A valid parent asks for the children of a cell, and a flat table has none.
    return parent.isValid() ? 0 : rows_.shown_count();
}

int ListModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.visible_columns().size());
}

QVariant ListModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid())
        return {};
    if (role == Qt::DisplayRole)
        return to_qt(rows_.cell_text(index.row(), column(index.column())));
    if (role == Qt::TextAlignmentRole)
        return static_cast<int>(alignment_of(column(index.column())));
    return {};
}

QVariant ListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section >= columnCount())
        return {};
    if (role == Qt::TextAlignmentRole)
        return static_cast<int>(alignment_of(column(section)));
    if (role != Qt::DisplayRole)
        return {};
    const QString label = to_qt(column(section).label);
    // The arrow is part of the heading's text, so sectionSizeHint counts it and a sorted column
    // may want more width.
    if (column(section).id != rows_.sort_column())
        return label;
    return label
        + (rows_.sort_direction() == SortDirection::ascending ? QStringLiteral(" ▲") : QStringLiteral(" ▼"));
}

// The table must be a ListTable, since paint_ground casts it to one to ask for the hovered row.
ListDelegate::ListDelegate(const ListRows& rows, QTableView* table)
    : QStyledItemDelegate(table), rows_(rows), table_(table)
{
}

bool ListDelegate::is_first(const QModelIndex& index) const
{
    // Sections get moved by order_columns, so the number of a column does not tell its place on
    // screen.
    return table_->horizontalHeader()->visualIndex(index.column()) == 0;
}

void ListDelegate::paint_ground(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const RowColors colors = row_colors(applied_theme());
    const bool selected = option.state.testFlag(QStyle::State_Selected);
    const bool hovered = static_cast<ListTable*>(table_)->hovered_row() == index.row();
    // Selection goes before hover, and hover before the stripes. The whole cell is filled, gaps
    // included, so that a row looks unbroken; the bar is drawn once a row, in its first cell.
    painter->fillRect(option.rect,
        selected      ? colors.selected
            : hovered ? colors.hovered
                      : (index.row() % 2 ? colors.odd : colors.even));
    if (selected && is_first(index))
        painter->fillRect(
            QRect(option.rect.topLeft(), QSize(SELECTION_BAR, option.rect.height())), colors.bar);
}

// A text of 60 pixels gives a chip of 80, or less if the cell is narrower, centred whatever the
// anchor of the column. The painter's font must be set before, since its metrics give the width.
// Pen, brush and antialiasing stay changed; paint puts them back.
void ListDelegate::paint_chip(QPainter* painter, const QRect& cell, const QString& text, Tone tone) const
{
    const ChipColors colors = chip_colors(applied_theme(), tone);
    const int width
        = std::min(cell.width(), painter->fontMetrics().horizontalAdvance(text) + 2 * CHIP_PADDING);
    const QRect chip(
        cell.center().x() - width / 2, cell.top() + (cell.height() - CHIP_HEIGHT) / 2, width, CHIP_HEIGHT);
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(Qt::NoPen);
    painter->setBrush(color(colors.face));
    painter->drawRoundedRect(chip, CHIP_HEIGHT / 2.0, CHIP_HEIGHT / 2.0);
    painter->setPen(color(colors.label));
    painter->drawText(chip, Qt::AlignCenter, text);
}

// Measuring and painting both take their font from here, so that width_of fits what paint draws.
// In a chip column the tone makes no difference to it.
QFont ListDelegate::cell_font(QFont font, const ColumnDef& column, Tone tone)
{
    if (column.chip) {
        font.setPixelSize(applied_theme().size("font_small"));
        font.setWeight(QFont::Medium);
    } else
        font.setWeight(tone == Tone::danger ? QFont::DemiBold : QFont::Normal);
    return font;
}

int ListDelegate::width_of(const ColumnDef& column, const QString& text) const
{
    // Any row of a marked column may turn out as danger, so the bolder font is measured.
    const QFontMetrics metrics(cell_font(table_->font(), column, column.mark ? Tone::danger : Tone::normal));
    const auto& columns = rows_.visible_columns();
    // The first cell of a row has a wider left margin. Both the first visible and the first main
    // column get room for it, as either may stand in front. The comparison goes by address, so the
    // column must be the one inside the ListRows and not a copy.
    const auto first_main = std::ranges::find_if(columns, &ColumnDef::is_main);
    const bool may_be_first
        = columns.front() == &column || (first_main != columns.end() && *first_main == &column);
    // This adds what painting takes away again: the gaps at both sides and the padding of a chip.
    return metrics.horizontalAdvance(text) + (column.chip ? 2 * CHIP_PADDING : 0)
        + (column.anchor == Anchor::center ? 2 * GAP_SMALL : 2 * GAP) + (may_be_first ? GAP_CARD - GAP : 0)
        + 1;
}

void ListDelegate::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const ColumnDef& column = *rows_.visible_columns()[index.column()];
    const Json& row = rows_.shown_row(index.row());
    const QString text = index.data().toString();
    const int gap = column.anchor == Anchor::center ? GAP_SMALL : GAP;
    const QRect cell = option.rect.adjusted(is_first(index) ? GAP_CARD : gap, 0, -gap, 0);

    // The painter goes on to other cells, so its state is put back at the end.
    painter->save();
    paint_ground(painter, option, index);
    const Tone tone = column.mark ? column.mark(row) : Tone::normal;
    painter->setFont(cell_font(option.font, column, tone));
    // Without a text there would be an empty chip, so such a cell shows its ground only.
    if (column.chip && !text.isEmpty()) {
        paint_chip(painter, cell, text, column.chip(row));
    } else {
        painter->setPen(color(mark_color(applied_theme(), tone)));
        // Document numbers differ at their end.
        const auto elide = column.id == "number" ? Qt::ElideMiddle : Qt::ElideRight;
        painter->drawText(cell, static_cast<int>(alignment_of(column)) | Qt::TextSingleLine,
            painter->fontMetrics().elidedText(text, elide, cell.width()));
    }
    painter->restore();
}

bool ListDelegate::helpEvent(
    QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option, const QModelIndex& index)
{
    if (event->type() != QEvent::ToolTip)
        return QStyledItemDelegate::helpEvent(event, view, option, index);
    const auto text = index.data().toString();
    const bool is_cut = view->fontMetrics().horizontalAdvance(text) > option.rect.width() - 2 * GAP;
    // A text that fits hands over an empty one. The event counts as handled either way, so Qt adds
    // no tip of its own.
    show_tool_tip(event->globalPos(), is_cut ? text : QString(), view);
    return true;
}

ListTable::ListTable(ListRows& rows, ListModel* model, bool multi_select, QWidget* parent)
    : QTableView(parent), rows_(rows), model_(model), delegate_(new ListDelegate(rows, this))
{
    setModel(model);
    setItemDelegate(delegate_);
    setSelectionBehavior(SelectRows);
    setSelectionMode(multi_select ? ExtendedSelection : SingleSelection);
    setEditTriggers(NoEditTriggers);
    setShowGrid(false);
    setWordWrap(false);
    // Tab leaves the table for the next control instead of walking through the cells.
    setTabKeyNavigation(false);
    // Without tracking, moves arrive only while a button is held, and the hovered row would not
    // follow the mouse.
    setMouseTracking(true);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollMode(ScrollPerItem);
    setFrameShape(NoFrame);
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    verticalHeader()->setDefaultSectionSize(ROW_HEIGHT);
    horizontalHeader()->setHighlightSections(false);
    horizontalHeader()->setSectionsClickable(true);
    horizontalHeader()->setMinimumSectionSize(20);
    horizontalHeader()->setFixedHeight(ROW_HEIGHT);
    // The signal comes for dragged borders and for widths set by code alike; keep_dragged_width
    // tells them apart.
    connect(horizontalHeader(), &QHeaderView::sectionResized, this,
        [this](int section, int, int width) { keep_dragged_width(section, width); });
    // The bar at the side comes after the rows, and takes its width from the columns.
    connect(
        verticalScrollBar(), &QScrollBar::rangeChanged, this, &ListTable::fit_columns, Qt::QueuedConnection);
}

// As wide as the longest usual text, the heading included. One that is cut anyway leaves others their room.
int ListTable::wanted_width(int section) const
{
    const ColumnDef& column = model_->column(section);
    if (column.width > 0)
        return column.width;
    const int usual = column.is_main ? LONGEST_MAIN : LONGEST_OTHER;
    int longest = horizontalHeader()->sectionSizeHint(section);
    for (const std::string& text : rows_.longest_texts(column)) {
        const int width = delegate_->width_of(column, to_qt(text));
        // A main column with texts of 450 and 350 pixels wants 350, as the one above 420 counts as
        // 300. With the 450 alone it wants 300, or the width of its heading if that is more.
        longest = std::max(longest, width > usual ? LONGEST_OTHER : width);
    }
    return longest;
}

void ListTable::order_columns(const std::vector<int>& order)
{
    // Each move shifts other sections, so the present place is looked up anew. For {2, 0, 1}
    // section 2 goes to the front, which already brings 0 and 1 to their places. Places further
    // left are settled and not touched again.
    for (int place = 0; place < static_cast<int>(order.size()); ++place)
        horizontalHeader()->moveSection(horizontalHeader()->visualIndex(order[place]), place);
}

void ListTable::fit_columns()
{
    std::vector<ColumnNeed> needs;
    for (int section = 0; section < model_->columnCount(); ++section) {
        const ColumnDef& column = model_->column(section);
        needs.push_back({wanted_width(section), column.is_main, column.is_second, column.stretch});
    }
    const auto [widths, order] = share_width(needs, viewport()->width());
    // Who drags a border finds the columns where they were.
    if (!manual_widths_ || ordered_ != rows_.visible_columns())
        order_columns(order);
    ordered_ = rows_.visible_columns();
    // Setting a width makes the header report a resize, which without the flag would pass for a
    // drag and fix all widths.
    fitting_ = true;
    // After a drag the columns keep their own widths, even if their sum no longer matches the
    // viewport.
    for (int section = 0; section < model_->columnCount(); ++section)
        setColumnWidth(section, manual_widths_ ? needs[section].width : widths[section]);
    fitting_ = false;
}

// Cuts the height so that no row is shown in part. Without a horizontal bar, 500 becomes 480: the
// heading of 32 and 14 rows of 32. If not even one row fits below the heading, the height stays as
// given.
int ListTable::whole_rows_height(int available) const
{
    const int around
        = ROW_HEIGHT + (horizontalScrollBar()->maximum() > 0 ? horizontalScrollBar()->height() : 0);
    return available < around + ROW_HEIGHT ? available : available - (available - around) % ROW_HEIGHT;
}

void ListTable::keep_dragged_width(int section, int width)
{
    if (fitting_ || section >= model_->columnCount())
        return;
    // The first drag fixes the present width of all columns, or the next fit would set the others
    // back to what their texts want.
    if (!manual_widths_) {
        manual_widths_ = true;
        for (int i = 0; i < model_->columnCount(); ++i)
            rows_.set_column_width(model_->column(i).id, columnWidth(i));
    }
    const int least = model_->column(section).min_width;
    rows_.set_column_width(model_->column(section).id, std::max(least, width));
    // A drag to 30 with a least width of 40 is stored as 40 and then widened to 40 on screen. The
    // flag keeps that second resize from being taken for another drag.
    if (width < least) {
        fitting_ = true;
        setColumnWidth(section, least);
        fitting_ = false;
    }
}

// The text may be set at any time; it is painted only while the model has no rows.
void ListTable::show_instead(const QString& text)
{
    instead_ = text;
    viewport()->update();
}

void ListTable::paintEvent(QPaintEvent* event)
{
    QTableView::paintEvent(event);
    if (model_->rowCount() > 0)
        return;
    QPainter painter(viewport());
    painter.setPen(color(applied_theme().color("text_muted")));
    painter.drawText(viewport()->rect().adjusted(GAP_CARD, GAP_CARD, -GAP_CARD, -GAP_CARD),
        Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, instead_);
}

// Who comes by the keyboard sees where he is, and the arrows go on from there.
void ListTable::focusInEvent(QFocusEvent* event)
{
    // The base class goes first, because it makes a cell current, though not selected, when there
    // is none yet. Focus by a click is left out below, as the click picks its own row, and an
    // existing selection stays.
    QTableView::focusInEvent(event);
    const bool by_keyboard = event->reason() == Qt::TabFocusReason
        || event->reason() == Qt::BacktabFocusReason || event->reason() == Qt::ShortcutFocusReason;
    if (by_keyboard && currentIndex().isValid() && !selectionModel()->hasSelection())
        selectRow(currentIndex().row());
}

void ListTable::resizeEvent(QResizeEvent* event)
{
    QTableView::resizeEvent(event);
    fit_columns();
}

void ListTable::hover(int row)
{
    // Moves within a row are frequent and change nothing, so only a change of row repaints. That
    // takes in both the row left and the row entered.
    if (row == hovered_row_)
        return;
    hovered_row_ = row;
    viewport()->update();
}

void ListTable::mouseMoveEvent(QMouseEvent* event)
{
    // Below the last row rowAt gives -1, which also stands for no hovered row.
    hover(rowAt(event->pos().y()));
    QTableView::mouseMoveEvent(event);
}

void ListTable::leaveEvent(QEvent* event)
{
    // No further move arrives once the mouse is outside, so the last row would stay coloured.
    hover(-1);
    QTableView::leaveEvent(event);
}

}
