/*
 * Shows one PositionRow as an editable line and writes what the user enters back into it.
 * position_cells divides the width into columns, and place_children puts the widgets there without
 * a layout, so the owner has to ask needed_height for the room. Input runs through the take
 * methods or small handlers and ends in edited or recalculated; show_row goes the opposite way.
 * The details panel is created when first opened and works on the same row, so a change in one
 * part is shown again in the other.
 */
#include "ui/widgets/positions/position_line.h"

#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/line_text_edit.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"
#include "ui/widgets/positions/narrow_list.h"
#include "ui/widgets/positions/position_details.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QStyle>
#include <QTextLayout>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int FIELD_HEIGHT = 28;

// These values index COLUMNS and the result of position_cells, so all three must keep the same
// order.
enum Column { COL_POS, COL_DESC, COL_QTY, COL_UNIT, COL_PRICE, COL_TAX, COL_TOTAL, COL_ACTION };

// The width is the basic size in pixels, the stretch a share of what is left over. The widths add
// up to 732, the shares to 7.
constexpr struct {
    int width;
    int stretch;
} COLUMNS[POSITION_COLUMNS] = {{34, 0}, {180, 5}, {80, 0}, {96, 0}, {100, 1}, {62, 0}, {100, 1}, {80, 0}};

// The empty entry is what tax_text gives for a row without a rate.
constexpr const char* TAX_RATES[] = {"", "0", "7", "19"};

// Around the text of a description: its border, padding and margin.
constexpr int TEXT_FRAME = 10; // above and below
constexpr int TEXT_SIDES = 16;

int least_height(bool compact)
{
    return compact ? 42 : 64;
}

// The box itself wraps its text only when it is drawn, too late for the lines below it.
int wrapped_lines(const QString& text, const QFont& font, int width)
{
    QTextOption wrapping;
    // A word longer than the line is broken inside, so it cannot run out of the box uncounted.
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    int lines = 0;
    for (const auto& paragraph : text.split('\n')) {
        QTextLayout layout(paragraph, font);
        layout.setTextOption(wrapping);
        layout.beginLayout();
        for (auto line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            // The width must be set before the next line is created, since that one starts where
            // this one ends.
            line.setLineWidth(width);
            ++lines;
        }
        layout.endLayout();
    }
    return lines;
}

// "1", "2,5": as people type it.
QString quantity_text(double quantity)
{
    return to_qt(shortest_text(quantity)).replace('.', ',');
}

// Money, but with all its decimals where a unit price has more than two: the field must show what it holds.
QString price_text(double price)
{
    if (round2_half_even(price) == price)
        return to_qt(format_money(price));
    return to_qt(shortest_text(price)).replace('.', ',');
}

QString tax_text(const std::optional<double>& rate)
{
    return rate ? QString::number(static_cast<long long>(*rate)) : QString();
}

QPushButton* make_small_button(const char* name, const char* symbol, const char* description, QWidget* parent)
{
    auto* button = named(new QPushButton(QString::fromUtf8(symbol), parent), name);
    button->setProperty("mini", true);
    button->setAccessibleName(QString::fromUtf8(description));
    // Inside a QDialog, push buttons are auto-default unless told otherwise, and Enter in a field
    // could press one.
    button->setAutoDefault(false);
    return button;
}

// The table leads the Tab key through its lines: in the window's own order they would come after everything
// that was built before them.
void leave_tab_order(const QWidget* parent)
{
    // The window check skips children that are windows themselves, such as the popup of a combo
    // box.
    for (auto* child : parent->findChildren<QWidget*>())
        if (child->window() == parent->window() && !child->focusProxy()) // else it would be set for the proxy
            child->setFocusPolicy(child->focusPolicy() & Qt::ClickFocus ? Qt::ClickFocus : Qt::NoFocus);
}

}

// Splits a line into cells with GAP between them. With 70 pixels left over, the description gets
// 180 + 50 = 230, price and total get 110 each, and the others keep their width. With 20 pixels
// missing, only the description shrinks, to 160.
std::array<QRect, POSITION_COLUMNS> position_cells(int width, int height)
{
    int left_over = width - GAP * (POSITION_COLUMNS - 1);
    int shares = 0;
    for (const auto& column : COLUMNS) {
        left_over -= column.width;
        shares += column.stretch;
    }
    std::array<QRect, POSITION_COLUMNS> cells;
    int x = 0;
    for (int i = 0; i < POSITION_COLUMNS; ++i) {
        // Whole-number division may leave a few pixels unused at the right: of 71, the shares take
        // 50 + 10 + 10.
        int cell_width = COLUMNS[i].width + std::max(0, left_over) * COLUMNS[i].stretch / shares;
        if (i == COL_DESC) // it gives way on the smallest screens
            cell_width += std::min(0, left_over);
        cells[i] = QRect(x, 0, cell_width, height);
        x += cell_width + GAP;
    }
    return cells;
}

// The row must stay at its address as long as the line lives, because the number fields and the
// details panel keep references into it.
PositionLine::PositionLine(sales::PositionRow& row, bool compact, QWidget* parent)
    : QWidget(parent), row_(row), compact_(compact)
{
    setObjectName(QStringLiteral("position"));
    build_fields();
    build_actions();
    show_total();
    // Last, because it only reaches children that already exist; the details panel gets its own
    // call later.
    leave_tab_order(this);
}

void PositionLine::build_fields()
{
    number_ = named(new QLabel(this), "number");
    number_->setAlignment(Qt::AlignVCenter | Qt::AlignLeft);
    toggle_ = make_small_button("toggle_details", "▶", "Details", this);
    connect(toggle_, &QPushButton::clicked, this, guarded("positions.details", [this] { toggle_details(); }));

    description_ = named(new LineTextEdit(this), "description");
    description_->setAccessibleName(QStringLiteral("Beschreibung"));
    // Set before textChanged is connected, so filling the field does not count as an edit.
    description_->setPlainText(to_qt(row_.description));
    description_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(description_, &QPlainTextEdit::textChanged, this, [this] {
        row_.description = from_qt(description_->toPlainText());
        // The owner is asked for a new height only when the wrapped text needs another one than
        // place_children last gave it.
        if (own_text_height(width()) != shown_height_)
            emit height_changed();
        emit edited();
    });
    connect(description_, &QWidget::customContextMenuRequested, this,
        [this](const QPoint& position) { emit menu_requested(description_->mapToGlobal(position)); });

    quantity_
        = make_number_field("quantity", "Menge", row_.quantity, row_.unreadable_quantity, quantity_text);
    price_
        = make_number_field("unit_price", "Einzelpreis", row_.unit_price, row_.unreadable_price, price_text);

    unit_ = named(new NarrowList(this), "unit");
    unit_->setAccessibleName(QStringLiteral("Einheit"));
    for (const char* unit : sales::UNIT_VALUES)
        unit_->addItem(QString::fromUtf8(unit));
    select_entry(unit_, to_qt(row_.unit));
    connect(unit_, &QComboBox::activated, this, [this] { take_unit(); });

    tax_ = named(new QComboBox(this), "tax_rate");
    tax_->setAccessibleName(QStringLiteral("Steuersatz in Prozent"));
    for (const char* rate : TAX_RATES)
        tax_->addItem(QLatin1String(rate));
    show_tax_rate();
    connect(tax_, &QComboBox::activated, this, [this] { take_tax_rate(); });

    total_ = named(new QLabel(this), "total");
    total_->setProperty("role", "section_title");
    total_->setAlignment(Qt::AlignVCenter | Qt::AlignRight);
}

void PositionLine::build_actions()
{
    // The order counts: the signals below, the arrow keys and the Tab stop in fields() go by these
    // positions.
    actions_ = {make_small_button("move_up", "↑", "Nach oben", this),
        make_small_button("move_down", "↓", "Nach unten", this),
        make_small_button("add_row", "+", "Neue Position", this),
        make_small_button("delete_row", "−", "Position löschen", this)};
    for (auto* step : {actions_[0], actions_[1], actions_[2]})
        count_each_click(step);
    connect(actions_[0], &QPushButton::clicked, this, [this] { emit move_requested(-1); });
    connect(actions_[1], &QPushButton::clicked, this, [this] { emit move_requested(1); });
    connect(actions_[2], &QPushButton::clicked, this, [this] { emit add_requested(); });
    connect(actions_[3], &QPushButton::clicked, this, [this] { emit delete_requested(); });
    for (QPushButton* action : actions_)
        action->installEventFilter(this);
}

// Tab stops once at the buttons, the arrow keys walk between them.
bool PositionLine::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() != QEvent::KeyPress)
        return false;
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key != Qt::Key_Left && key != Qt::Key_Right)
        return false;
    // The filter is installed on these buttons only, so the position found is a valid index. Left
    // on the first gives -1 and right on the last gives 4, and both leave the focus where it is.
    const auto at = std::find(actions_.begin(), actions_.end(), watched) - actions_.begin();
    const auto target = at + (key == Qt::Key_Left ? -1 : 1);
    if (target >= 0 && target < static_cast<long>(actions_.size()))
        actions_[target]->setFocus(Qt::OtherFocusReason);
    // The key is swallowed even at the ends, or the button's own arrow key handling could move the
    // focus elsewhere.
    return true;
}

// Ties a field to a number in the row and to the text kept when that number cannot be read. A
// non-empty unreadable text takes precedence over the value and marks the field invalid.
QLineEdit* PositionLine::make_number_field(const char* name, const char* description, double& value,
    std::string& unreadable, QString (*written)(double))
{
    auto* field = named(new QLineEdit(this), name);
    field->setAccessibleName(QString::fromUtf8(description));
    field->setAlignment(Qt::AlignRight);
    const auto& number = numbers_.emplace_back(NumberField{field, value, unreadable, written});
    field->setText(unreadable.empty() ? written(value) : to_qt(unreadable));
    set_invalid(field, !unreadable.empty());
    // textEdited is sent for typing but not for setText, so show_number does not trigger
    // take_number. The lambda holds its own copy, whatever happens to the elements of numbers_.
    connect(field, &QLineEdit::textEdited, this, [this, number] { take_number(number); });
    return field;
}

// A text that says the same stays as it was typed.
void PositionLine::show_number(const NumberField& number)
{
    const auto shown = from_qt(number.field->text().trimmed());
    // With 2.5 in the row, a typed "2,50" counts as the same and is left alone, along with the
    // cursor. A text that does not parse equals no value and is replaced.
    const bool is_same
        = number.unreadable.empty() ? parse_typed_number(shown) == number.value : shown == number.unreadable;
    if (!is_same)
        number.field->setText(
            number.unreadable.empty() ? number.written(number.value) : to_qt(number.unreadable));
    set_invalid(number.field, !number.unreadable.empty());
}

// Text that does not parse sets the value to 0 and is kept in the row: "abc" gives 0.0 and "abc",
// and the field is marked. The row is written before the total and the details are shown, as both
// read from it.
void PositionLine::take_number(const NumberField& number)
{
    const auto text = from_qt(number.field->text().trimmed());
    const auto typed = parse_typed_number(text);
    number.value = typed.value_or(0.0);
    number.unreadable = typed ? std::string() : text;
    set_invalid(number.field, !number.unreadable.empty());
    show_total();
    if (details_)
        details_->show_row(); // a percentage follows
    emit recalculated();
}

void PositionLine::take_unit()
{
    row_.unit = from_qt(unit_->currentText());
    // The code is derived from the unit, so the two must change together.
    row_.unit_code = sales::unit_code_of(row_.unit);
    emit edited();
}

void PositionLine::take_tax_rate()
{
    row_.tax_rate = parse_number(from_qt(tax_->currentText()));
    emit recalculated();
}

void PositionLine::set_number(int number)
{
    number_->setText(QString::number(number));
}

void PositionLine::set_compact(bool compact)
{
    compact_ = compact;
    place_children();
}

void PositionLine::set_mark(const LineMark& mark)
{
    // The casts give the list one common element type.
    for (QWidget* marked : {static_cast<QWidget*>(description_), static_cast<QWidget*>(number_)}) {
        marked->setProperty("mark", mark.severity);
        // Style sheet rules that depend on a property are not evaluated again when it changes;
        // polishing anew makes the mark visible.
        marked->style()->unpolish(marked);
        marked->style()->polish(marked);
    }
}

void PositionLine::show_total()
{
    total_->setText(to_qt(format_money(sales::line_net(row_))));
}

void PositionLine::show_tax_rate()
{
    const QString text = tax_text(row_.tax_rate);
    // A rate that is not offered, such as 16, is appended once, so the box can show it.
    if (tax_->findText(text) < 0)
        tax_->addItem(text);
    select_entry(tax_, text);
}

void PositionLine::show_row()
{
    // Setting an equal text would reset the cursor and send textChanged, and with it edited.
    if (const auto text = to_qt(row_.description); description_->toPlainText() != text)
        description_->setPlainText(text);
    for (const auto& number : numbers_)
        show_number(number);
    select_entry(unit_, to_qt(row_.unit));
    show_tax_rate();
    show_total();
    if (details_)
        details_->show_row();
}

// Asks isHidden, not isVisible: the latter is also false while a parent is hidden, and the height
// would then be computed without the panel.
bool PositionLine::details_open() const
{
    return details_ && !details_->isHidden();
}

void PositionLine::toggle_details()
{
    const bool open = !details_open();
    if (!details_) {
        details_ = new PositionDetails(row_, compact_, this);
        // The call in the constructor came before this panel existed.
        leave_tab_order(details_);
        connect(details_, &PositionDetails::edited, this, &PositionLine::edited);
        connect(
            details_, &PositionDetails::adjustments_requested, this, &PositionLine::adjustments_requested);
        // A new category may bring another tax rate, and it can show or hide the exemption block,
        // so rate, total and height are all renewed.
        connect(details_, &PositionDetails::vat_category_changed, this, [this] {
            show_tax_rate();
            show_total();
            emit height_changed();
            emit recalculated();
        });
    } else if (open) {
        // A new panel fills itself in its constructor; only one that is opened again needs this.
        details_->show_row();
    }
    details_->setVisible(open);
    toggle_->setText(open ? QStringLiteral("▼") : QStringLiteral("▶"));
    // Must follow setVisible, since needed_height goes by whether the panel is open.
    emit height_changed();
}

// Needs no widget, so a height can be found for a row that has no line yet. With a line spacing of
// 17, three lines take 51 + 10 = 61: a compact line becomes 61 high, a normal one keeps its least
// height of 64.
int PositionLine::text_height(const sales::PositionRow& row, bool compact, int width, const QFont& font)
{
    const int room = position_cells(width, FIELD_HEIGHT)[COL_DESC].width() - TEXT_SIDES;
    const int text
        = wrapped_lines(to_qt(row.description), font, room) * QFontMetrics(font).lineSpacing() + TEXT_FRAME;
    return std::max(least_height(compact), text);
}

int PositionLine::own_text_height(int width) const
{
    return text_height(row_, compact_, width, font());
}

// Has to agree with place_children, which puts the panel GAP below the text and gives it the
// height of its size hint.
int PositionLine::needed_height(int width) const
{
    const int line = own_text_height(width);
    return details_open() ? line + GAP + details_->sizeHint().height() : line;
}

// Lists the stops in the order they are to be walked. Of the buttons only "+" is included, as the
// arrow keys reach the others.
std::vector<QWidget*> PositionLine::fields() const
{
    std::vector<QWidget*> fields{toggle_, description_, quantity_, unit_, price_, tax_, actions_[2]};
    if (details_open()) {
        for (QWidget* field : details_->fields())
            fields.push_back(field);
    }
    // This also drops the fields of a hidden exemption block, and gives an empty list while the
    // line itself is not visible.
    std::erase_if(fields, [](const QWidget* field) { return !field->isVisible() || !field->isEnabled(); });
    return fields;
}

QWidget* PositionLine::description() const
{
    return description_;
}

void PositionLine::resizeEvent(QResizeEvent*)
{
    place_children();
}

void PositionLine::place_children()
{
    const auto cells = position_cells(width(), FIELD_HEIGHT);
    // Remembered so that typing can tell whether the height has changed since.
    const int height = shown_height_ = own_text_height(width());
    // The number takes 18 pixels and the arrow 16, together the 34 of the first column.
    number_->setGeometry(0, 0, 18, FIELD_HEIGHT);
    toggle_->setGeometry(18, 0, 16, FIELD_HEIGHT);
    description_->setGeometry(QRect(cells[COL_DESC].topLeft(), QSize(cells[COL_DESC].width(), height)));
    quantity_->setGeometry(cells[COL_QTY]);
    unit_->setGeometry(cells[COL_UNIT]);
    price_->setGeometry(cells[COL_PRICE]);
    tax_->setGeometry(cells[COL_TAX]);
    total_->setGeometry(cells[COL_TOTAL]);
    // Four buttons of 18 and three gaps of 1 take 75 pixels, flush with the right edge of the
    // cell. The + 1 is there because QRect::right() is the last pixel inside.
    int x = cells[COL_ACTION].right() + 1 - 4 * 18 - 3;
    for (QPushButton* action : actions_) {
        action->setGeometry(x, 0, 18, FIELD_HEIGHT);
        x += 19;
    }
    if (details_)
        details_->setGeometry(0, height + GAP, width(), details_->sizeHint().height());
}

}
