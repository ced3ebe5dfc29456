/*
 * Keeps a chosen code apart from the text in the field. Typing changes only the text; settle()
 * looks it up in the list when the field is left or Enter is pressed, and take() stores a match
 * and alone emits code_chosen. A text without a match is replaced by the former entry and kept in
 * refused_ until take_refusal() or the next take(). fill() and show_entry() rebuild the display
 * from list_, code_ and all_ with signals blocked, so that a program's changes do not look like
 * the user's.
 */
#include "ui/widgets/look/code_box.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QCompleter>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QSignalBlocker>
#include <QStandardItemModel>
#include <QTimer>
#include <QToolTip>
#include <utility>

namespace orvedo::ui {

namespace {

constexpr const char* MORE = "… vollständige Liste anzeigen";
constexpr const char* LESS = "… kurze Liste anzeigen";
constexpr int SHOWN_ROLE = Qt::UserRole + 1;

// The list shows a code with its name, the field may show the code alone.
class Entry final : public QStandardItem {
public:
    Entry(const QString& label, const QString& code, const QString& shown) : QStandardItem(label)
    {
        setData(code, Qt::UserRole);
        setData(shown, SHOWN_ROLE);
    }
    // QStandardItem holds one value for display and edit role. They are split here because an
    // editable combo box fills its field from the edit role, while the open list draws the display
    // role.
    QVariant data(int role) const override
    {
        return QStandardItem::data(role == Qt::EditRole ? SHOWN_ROLE : role);
    }
};

}

CodeBox::CodeBox(CodeList list, Shows shows, QWidget* parent)
    : QComboBox(parent), list_(std::move(list)), shows_(shows)
{
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    make_searchable(this);
    // By default the completer searches the edit role, which may hold the code alone; this way
    // names are found too.
    completer()->setCompletionRole(Qt::DisplayRole);
    // Clicks into the text reach the line edit and not the box, hence the filter.
    lineEdit()->installEventFilter(this);
    fill();
    connect(
        this, &QComboBox::activated, this, guarded("code.entry", [this](int index) { entry_chosen(index); }));
    // Also comes when the whole window loses the focus. hasFocus() lets Enter through, is_left() a
    // move to another field.
    connect(lineEdit(), &QLineEdit::editingFinished, this, guarded("code.typed", [this] {
        if (hasFocus() || is_left()) // who looks at another window comes back
            settle();
    }));
}

void CodeBox::showPopup()
{
    widen_entries(this);
    QComboBox::showPopup();
}

void CodeBox::offer(CodeList list)
{
    list_ = std::move(list);
    fill();
}

void CodeBox::add_switch()
{
    has_switch_ = true;
    fill();
}

void CodeBox::show_all(bool all)
{
    all_ = all;
    fill();
}

void CodeBox::show_code(const std::string& code)
{
    if (code == code_ && !is_left())
        return; // what is being typed stays
    code_ = code;
    show_entry();
}

void CodeBox::add_entry(const CodeChoice& choice)
{
    const auto label = to_qt(choice.label());
    const auto code = to_qt(choice.code);
    static_cast<QStandardItemModel*>(model())->appendRow(
        new Entry(label, code, shows_ == Shows::code ? code : label));
}

void CodeBox::fill()
{
    const QSignalBlocker quiet(this);
    clear();
    if (list_.may_be_empty)
        add_entry({});
    // `usual` must not exceed the number of choices, since the loop does not check it.
    const auto shown = all_ || list_.usual == 0 ? list_.choices.size() : list_.usual;
    for (size_t place = 0; place < shown; ++place)
        add_entry(list_.choices[place]);
    // The switch carries its own text as its code, by which entry_chosen() knows it.
    if (has_switch_)
        add_entry({.code = all_ ? LESS : MORE, .name = {}});
    show_entry();
}

void CodeBox::show_entry()
{
    const QSignalBlocker quiet(this);
    // The list's own spelling is searched for; a code that it lacks is searched for as stored.
    const auto known = list_.code_of(code_);
    const auto index = findData(to_qt(known.value_or(code_)));
    // Listed but beyond the usual ones: show_all() fills the list again and comes back here. With
    // all_ set that happens only once.
    if (index < 0 && known && !all_ && !known->empty())
        return show_all(true);
    setCurrentIndex(index);
    // Index -1 has emptied the field, so the unlisted code is written in afterwards.
    if (index < 0)
        setEditText(to_qt(code_));
    lineEdit()->setCursorPosition(0);
    set_invalid(this, !is_listed());
    setToolTip(is_listed()
            ? QString()
            : QString("„%1“ steht nicht in der Liste. Bitte einen Eintrag wählen.").arg(to_qt(code_)));
}

void CodeBox::entry_chosen(int index)
{
    const auto chosen = itemData(index).toString();
    if (chosen != MORE && chosen != LESS)
        return take(from_qt(chosen));
    show_all(chosen == MORE);
    // Choosing the switch has closed the list; it opens again with the other entries.
    showPopup();
}

void CodeBox::take(const std::string& code)
{
    const bool is_new = code != code_;
    code_ = code;
    refused_.reset();
    // Needed for an unchanged code too: a typed "eur" has to turn back into its full entry.
    show_entry();
    // Last, so that whoever listens finds code and field already changed.
    if (is_new)
        emit code_chosen();
}

void CodeBox::focusInEvent(QFocusEvent* event)
{
    QComboBox::focusInEvent(event);
    is_clicked_into_ = event->reason() == Qt::MouseFocusReason;
}

// The line tells it no second time when somebody has looked at another window before.
void CodeBox::focusOutEvent(QFocusEvent* event)
{
    QComboBox::focusOutEvent(event);
    if (is_left())
        settle();
}

void CodeBox::keyPressEvent(QKeyEvent* event)
{
    const bool is_enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // A refused Enter goes no further, so it cannot press the default button of a dialog.
    if (!is_enter || confirm())
        QComboBox::keyPressEvent(event);
}

bool CodeBox::confirm()
{
    const bool is_taken = settle();
    if (!is_taken)
        lineEdit()->selectAll();
    return is_taken;
}

bool CodeBox::eventFilter(QObject* watched, QEvent* event)
{
    // Selecting waits for the release, because the press itself places the cursor and would undo
    // it. The flag is used up by the first click; later ones place the cursor, and a selection
    // dragged by the mouse stays.
    if (watched == lineEdit() && event->type() == QEvent::MouseButtonRelease
        && std::exchange(is_clicked_into_, false) && !lineEdit()->hasSelectedText())
        lineEdit()->selectAll();
    return QComboBox::eventFilter(watched, event);
}

// For another field of its window.
bool CodeBox::is_left() const
{
    // The window remembers its focus widget while another window is active, which hasFocus() does
    // not tell.
    return window()->focusWidget() != this;
}

bool CodeBox::is_begun() const
{
    const auto typed = lineEdit()->text().trimmed();
    return typed != shown_code() && list_.is_begun(from_qt(typed));
}

QString CodeBox::shown_code() const
{
    return currentIndex() < 0 ? to_qt(code_) : itemText(currentIndex());
}

// False when the former code had to return.
bool CodeBox::settle()
{
    const auto typed = lineEdit()->text().trimmed();
    // Untouched text is not looked up, so a stored code that the list lacks stays without a
    // refusal.
    if (typed == shown_code())
        return true;
    if (const auto code = list_.code_of(from_qt(typed))) {
        take(*code);
        return true;
    }
    show_entry();
    refused_ = typed;
    QTimer::singleShot(0, this, [this] { show_refusal(); });
    return false;
}

QString CodeBox::refusal() const
{
    if (!refused_)
        return {};
    const auto reason = refused_->isEmpty() ? QString("Hier ist ein Eintrag nötig.")
                                            : QString("„%1“ steht nicht in der Liste.").arg(*refused_);
    // With no former code there is nothing to name as kept.
    return code_.empty() ? reason : reason + QString(" Es bleibt bei „%1“.").arg(currentText());
}

// Once the next field has the focus and the mouse is up: a tip shown before would vanish at once.
void CodeBox::show_refusal()
{
    // Asks again every 50 ms until the buttons are up; by then the refusal may have been taken.
    if (QGuiApplication::mouseButtons() != Qt::NoButton)
        QTimer::singleShot(50, this, [this] { show_refusal(); });
    else if (refused_)
        QToolTip::showText(mapToGlobal(QPoint(0, height())), refusal().toHtmlEscaped(), this);
}

QString CodeBox::take_refusal()
{
    const auto text = refusal();
    refused_.reset();
    return text.isEmpty() || accessibleName().isEmpty() ? text : accessibleName() + ": " + text;
}

QStringList take_refusals(const QWidget& form)
{
    QStringList refusals;
    for (auto* box : form.findChildren<CodeBox*>())
        refusals << box->take_refusal();
    refusals.removeAll(QString());
    return refusals;
}

}
