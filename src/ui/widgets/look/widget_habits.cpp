/*
 * Gives the whole application its shared habits through one event filter on `qApp`, so that single
 * widgets need no code of their own. The filter sees an event before its widget does: true ends
 * the event there, false leaves it to the widget. Some habits depend on marks kept as dynamic
 * properties, which the small functions at the end set and the filter reads when an event arrives.
 * A second filter sits on the handles of a splitter and drops mouse moves that follow each other
 * too quickly.
 */
#include "ui/widgets/look/widget_habits.h"

#include "platform/title_bar.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/tool_tip.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QElapsedTimer>
#include <QEvent>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QScreen>
#include <QSplitter>
#include <QStyle>
#include <QStyleOptionComboBox>
#include <QStylePainter>
#include <QTabBar>
#include <QTextEdit>

namespace orvedo::ui {

namespace {

// `QAbstractSpinBox` also covers the date and time fields that derive from it.
bool changes_by_wheel(const QObject* object)
{
    return qobject_cast<const QComboBox*>(object) || qobject_cast<const QAbstractSpinBox*>(object)
        || qobject_cast<const QTabBar*>(object);
}

bool has_placeholder(const QObject* object)
{
    return qobject_cast<const QLineEdit*>(object) || qobject_cast<const QPlainTextEdit*>(object);
}

// A style sheet makes placeholders half transparent when it polishes a field; this comes after it. A locked
// field shows none, since an example would pass for its value.
void set_placeholder_color(QWidget* field)
{
    QPalette palette = field->palette();
    palette.setColor(QPalette::PlaceholderText, QColor(to_qt(applied_theme().color("text_muted"))));
    // The line before sets the colour for all groups, so the one for disabled fields has to come
    // after it.
    palette.setColor(QPalette::Disabled, QPalette::PlaceholderText, Qt::transparent);
    field->setPalette(palette);
}

constexpr const char* KEEPS_ONE_LINE = "keeps_one_line";

// The breaks of pasted lines do not show there, and would go into names and numbers.
void keep_one_line(QLineEdit* field)
{
    // A field is greeted each time it is shown; without this mark each time would connect one more
    // handler.
    if (field->property(KEEPS_ONE_LINE).toBool())
        return;
    field->setProperty(KEEPS_ONE_LINE, true);
    QObject::connect(field, &QLineEdit::textChanged, field, [field](QString text) {
        static const QRegularExpression BREAK(QStringLiteral("[\\r\\n\\x{2028}\\x{2029}]"));
        // `setText` clears the modified flag, so a text set by the program stays as it is. The
        // `insert` below raises this signal again, and the call ends here because no break is
        // left.
        if (!field->isModified() || !text.contains(BREAK))
            return;
        const int cursor = field->cursorPosition();
        // Replacing the selection counts as an edit, so undo still works, which `setText` would
        // reset. Each break becomes one space, "a\r\nb" thus "a", two spaces and "b"; the length
        // stays the same and the old cursor position still fits.
        field->selectAll();
        field->insert(text.replace(BREAK, QStringLiteral(" ")));
        field->setCursorPosition(cursor);
    });
}

bool is_enter(const QKeyEvent& event)
{
    // `Key_Enter` is the one on the number pad.
    return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
}

// In these a held Enter goes on adding lines, so `takes_key` lets its repeats through.
bool takes_lines(const QObject* object)
{
    return qobject_cast<const QPlainTextEdit*>(object) || qobject_cast<const QTextEdit*>(object);
}

constexpr const char* COUNTS_EACH_CLICK = "counts_each_click";
constexpr const char* IS_SEARCH = "is_search";

// Climbs from the widget to its window and searches everything below each step, so the nearest
// field in the widget tree wins. The climb ends at the window, so a dialog never reaches into the
// one behind it. Null in gives null out.
QLineEdit* find_search(const QWidget* from)
{
    for (const auto* place = from; place; place = place->isWindow() ? nullptr : place->parentWidget())
        for (auto* field : place->findChildren<QLineEdit*>())
            if (field->property(IS_SEARCH).toBool() && field->isVisible() && field->isEnabled())
                return field;
    return nullptr;
}

bool is_typed_into(const QWidget& field)
{
    const auto* line = qobject_cast<const QLineEdit*>(&field);
    const auto* text = qobject_cast<const QPlainTextEdit*>(&field);
    return (line && !line->isReadOnly()) || (text && !text->isReadOnly());
}

// Else the letters that are typed first go to the scrolling area around the fields.
void enter_first_field(const QDialog& dialog)
{
    // A focus that was set before the dialog is shown stays where it is.
    if (dialog.focusWidget())
        return;
    // The focus chain is a ring, so the walk ends when it is back at the dialog. `isVisibleTo`
    // leaves out fields that are hidden themselves or lie in a hidden part.
    for (auto* field = dialog.nextInFocusChain(); field != &dialog; field = field->nextInFocusChain())
        if (is_typed_into(*field) && field->isVisibleTo(&dialog) && field->isEnabled())
            return field->setFocus();
}

// The buttons at its bottom are in sight on small screens too.
void fit_to_screen(QDialog& dialog)
{
    constexpr QSize FRAME(12, 36); // with the title, which the window system adds
    const auto room = dialog.screen()->availableSize() - FRAME;
    // The minimum has to shrink first, since `resize` does not go below it. With 1366x728
    // available the room is 1354x692, and a minimum height of 700 becomes 692.
    if (const auto least = dialog.minimumSize(); least != least.boundedTo(room))
        dialog.setMinimumSize(least.boundedTo(room));
    if (!dialog.isMaximized())
        dialog.resize(dialog.size().boundedTo(room));
}

// Tabs show the focus to those who move it by keys: whoever clicks sees where he is.
void mark_focus(QTabBar* tabs, const QEvent& event)
{
    // The key press is tested first, so the casts to `QFocusEvent` are reached only for a focus
    // event.
    const bool by_keyboard = event.type() == QEvent::KeyPress
        || static_cast<const QFocusEvent&>(event).reason() == Qt::TabFocusReason
        || static_cast<const QFocusEvent&>(event).reason() == Qt::BacktabFocusReason;
    if (tabs->property("by_keyboard").toBool() == by_keyboard)
        return;
    tabs->setProperty("by_keyboard", by_keyboard);
    // A style sheet looks at a dynamic property only when it polishes the widget, so the change
    // would not show without this.
    tabs->style()->unpolish(tabs);
    tabs->style()->polish(tabs);
}

constexpr const char* OPENS_FIRST = "opens_first";

bool would_choose(const QKeyEvent& event)
{
    // Qt numbers Home, End, the four arrows, PageUp and PageDown in one row, so the range covers
    // them all.
    const bool moves = event.key() >= Qt::Key_Home && event.key() <= Qt::Key_PageDown;
    // A printable character jumps to an entry. Tab is not printable, and Ctrl or Alt makes a
    // shortcut, so Ctrl+F still gets to the search.
    const bool types = !event.text().isEmpty() && event.text().front().isPrint();
    return moves || (types && !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier)));
}

// Its own, or that of the row in a list.
QString tool_tip_at(const QWidget& widget, const QPoint& place)
{
    // The mouse is over the viewport of a list, not over the list itself, so the view is its
    // parent. Beside the rows the index is invalid and the tip empty.
    const auto* list = qobject_cast<const QAbstractItemView*>(widget.parentWidget());
    return widget.toolTip().isEmpty() && list && list->viewport() == &widget
        ? list->indexAt(place).data(Qt::ToolTipRole).toString()
        : widget.toolTip();
}

// Makes a protected method reachable. No object of this type is created: the member pointer taken
// through it belongs to `QComboBox` and works on any list.
struct OpenComboBox : QComboBox {
    using QComboBox::initStyleOption;
};

// Without this a long entry ends in the middle of a letter. Answers whether it was too long.
bool paint_shortened(QComboBox& list)
{
    if (list.isEditable())
        return false;
    QStyleOptionComboBox option;
    (list.*&OpenComboBox::initStyleOption)(&option);
    const auto room
        = list.style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, &list);
    const auto text = list.fontMetrics().elidedText(option.currentText, Qt::ElideRight, room.width());
    // False lets the list paint itself. After true the filter ends the event, else the widget
    // would paint its long text over this one.
    if (text == option.currentText)
        return false;
    option.currentText = text;
    QStylePainter painter(&list);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
    return true;
}

// As a filter of the application it is asked about objects of all kinds, windows and layouts
// included, so each case checks the type first.
class WidgetHabits final : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Wheel:
            if (!changes_by_wheel(watched))
                return false;
            // Ending the event alone would swallow it. Ignored as well, it is offered to the
            // parent next, and the page scrolls.
            event->ignore();
            return true;
        // Qt sends this in place of the second press, so without it the button is not pressed down
        // again and sends no second `clicked`.
        case QEvent::MouseButtonDblClick:
            // The first click has done it. Where it deleted a line, the second would hit the next one.
            return qobject_cast<QPushButton*>(watched) && !watched->property(COUNTS_EACH_CLICK).toBool();
        case QEvent::KeyPress:
            return takes_key(watched, *static_cast<QKeyEvent*>(event));
        case QEvent::FocusIn:
            if (auto* tabs = qobject_cast<QTabBar*>(watched))
                mark_focus(tabs, *event);
            return false;
        case QEvent::ToolTip:
            return watched->isWidgetType()
                && shows_tip(*static_cast<QWidget*>(watched), *static_cast<QHelpEvent*>(event));
        case QEvent::Paint: {
            auto* list = qobject_cast<QComboBox*>(watched);
            return list && paint_shortened(*list);
        }
        case QEvent::Show:
            if (watched->isWidgetType())
                greet(*static_cast<QWidget*>(watched));
            return false;
        default:
            return false;
        }
    }

private:
    // The first check that fits uses up the key, so their order counts: a repeated Enter is
    // dropped before it could click the focused button.
    static bool takes_key(QObject* watched, const QKeyEvent& key)
    {
        // Held a moment too long it would answer the next question as well.
        if (is_enter(key) && key.isAutoRepeat() && watched->isWidgetType() && !takes_lines(watched))
            return true;
        if (auto* button = qobject_cast<QPushButton*>(watched);
            button && is_enter(key) && button->hasFocus()) {
            // Clicked here and ended, the key cannot reach the default button of a dialog as well.
            button->click();
            return true;
        }
        if (watched->property(OPENS_FIRST).toBool() && would_choose(key)) {
            // The cast relies on `open_before_choosing`, which sets the mark on combo boxes only.
            // The key just opens the list: the first Down shows it, the next one moves in it.
            static_cast<QComboBox*>(watched)->showPopup();
            return true;
        }
        // Without a search field in reach the key goes on to the widget.
        if (auto* search
            = key.matches(QKeySequence::Find) ? find_search(qobject_cast<QWidget*>(watched)) : nullptr) {
            search->setFocus(Qt::ShortcutFocusReason);
            search->selectAll();
            return true;
        }
        if (auto* tabs = qobject_cast<QTabBar*>(watched))
            mark_focus(tabs, key);
        return false;
    }

    static bool shows_tip(QWidget& widget, const QHelpEvent& help)
    {
        // The local position finds the row, the global one places the tip.
        const auto tip = tool_tip_at(widget, help.pos());
        if (!tip.isEmpty())
            show_tool_tip(help.globalPos(), tip, &widget);
        return !tip.isEmpty();
    }

    // Runs at each Show event, before the widget handles it, so every step here must bear
    // repeating.
    static void greet(QWidget& widget)
    {
        if (has_placeholder(&widget))
            set_placeholder_color(&widget);
        if (auto* line = qobject_cast<QLineEdit*>(&widget))
            keep_one_line(line);
        if (auto* dialog = qobject_cast<QDialog*>(&widget)) {
            fit_to_screen(*dialog);
            enter_first_field(*dialog);
        }
        // Asked of windows only, since `winId` would give a child widget a native window of its
        // own.
        if (widget.isWindow() && applied_theme().is_dark())
            platform::use_dark_title_bar(widget.winId());
    }
};

// Lets a move through only when `delay_ms_` have passed since the last one let through. With 30,
// moves at 0, 10, 20 and 35 ms leave those at 0 and 35. Presses and releases pass untouched.
class SashThrottle final : public QObject {
public:
    SashThrottle(QObject* parent, int delay_ms) : QObject(parent), delay_ms_(delay_ms) { }

protected:
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::MouseMove)
            return false;
        if (last_move_.isValid() && last_move_.elapsed() < delay_ms_)
            return true;
        // Started only by a move that passes; if dropped ones started it too, a steady drag would
        // never get through.
        last_move_.start();
        return false;
    }

private:
    int delay_ms_;
    QElapsedTimer last_move_;
};

}

void install_widget_habits()
{
    // A theme read again polishes the fields on the screen once more.
    for (auto* widget : QApplication::allWidgets())
        if (widget->isVisible() && has_placeholder(widget))
            set_placeholder_color(widget);
    static QObject* installed = nullptr;
    if (installed)
        return;
    installed = new WidgetHabits(qApp);
    // The filter dies with the application. The reset keeps the pointer from dangling and lets a
    // later application object get a new filter.
    QObject::connect(installed, &QObject::destroyed, [] { installed = nullptr; });
    qApp->installEventFilter(installed);
}

QLineEdit* make_search_field(const char* name)
{
    auto* field = named(new QLineEdit, name);
    field->setProperty(IS_SEARCH, true);
    return field;
}

void count_each_click(QPushButton* button)
{
    button->setProperty(COUNTS_EACH_CLICK, true);
}

// Measures the entries that are there now, so call it after the list is filled.
void widen_entries(QComboBox* list)
{
    constexpr int MARGIN = 32; // scroll bar and border
    list->view()->setMinimumWidth(list->view()->sizeHintForColumn(0) + MARGIN);
}

void open_before_choosing(QComboBox* list)
{
    list->setProperty(OPENS_FIRST, true);
}

void install_sash_throttle(QSplitter* splitter, int delay_ms)
{
    // Deleting the former throttle also takes it off the handles, so a second call replaces the
    // delay instead of adding a filter.
    for (QObject* former :
        splitter->findChildren<QObject*>(QStringLiteral("sash_throttle"), Qt::FindDirectChildrenOnly))
        delete former;
    auto* throttle = new SashThrottle(splitter, delay_ms);
    throttle->setObjectName(QStringLiteral("sash_throttle"));
    // Qt keeps handle 0 hidden, so three panes have the handles 1 and 2. Panes must be in place
    // before the call.
    for (int i = 1; i < splitter->count(); ++i)
        splitter->handle(i)->installEventFilter(throttle);
}

}
