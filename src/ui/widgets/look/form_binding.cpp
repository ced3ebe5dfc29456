/*
 * Carries values both ways between widgets and a record. Each `bind` stores a closure that shows
 * the field and connects the widget's change signal to `take`, which writes the field and reports
 * it. `show_record` runs the closures with `showing_` set, so that signals raised by showing do
 * not come back as the user's changes. The closures hold bare pointers, so the bound widgets must
 * still exist whenever it runs.
 */
#include "ui/widgets/look/form_binding.h"

#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>

namespace orvedo::ui {

namespace {

// Its own, or that of a list that can be typed in.
QLineEdit* line_in(QWidget* field)
{
    auto* box = qobject_cast<QComboBox*>(field);
    return box ? box->lineEdit() : qobject_cast<QLineEdit*>(field);
}

}

FormBinding::FormBinding(std::function<void()> on_change, QObject* parent)
    : QObject(parent), on_change_(std::move(on_change))
{
}

template <class Value>
void FormBinding::take(Value& field, Value value)
{
    if (showing_ || field == value)
        return;
    // Stored before the report, so that `on_change_` finds the new value in the record.
    field = std::move(value);
    if (on_change_)
        on_change_();
}

void FormBinding::bind(QLineEdit* widget, std::string& field)
{
    show_.push_back([widget, &field] {
        // Setting an equal text would still move the cursor to the end and clear the undo history.
        if (const QString text = to_qt(field); widget->text() != text)
            widget->setText(text);
    });
    connect(widget, &QLineEdit::textChanged, this,
        guarded("form.text", [this, &field](const QString& text) { take(field, from_qt(text)); }));
}

void FormBinding::bind(QPlainTextEdit* widget, std::string& field)
{
    show_.push_back([widget, &field] {
        if (const QString text = to_qt(field); widget->toPlainText() != text)
            widget->setPlainText(text);
    });
    connect(widget, &QPlainTextEdit::textChanged, this,
        guarded("form.long_text", [this, widget, &field] { take(field, from_qt(widget->toPlainText())); }));
}

void FormBinding::bind(QCheckBox* widget, bool& field)
{
    show_.push_back([widget, &field] { widget->setChecked(field); });
    connect(widget, &QCheckBox::toggled, this,
        guarded("form.check", [this, &field](bool checked) { take(field, checked); }));
}

void FormBinding::bind(QComboBox* widget, std::string& field)
{
    show_.push_back([widget, &field] { select_entry(widget, to_qt(field)); });
    const auto take_entry
        = guarded("form.choice", [this, widget, &field] { take(field, from_qt(selected_entry(widget))); });
    // An editable box must report typing as well. `activated` comes only when the user picks an
    // entry, so refilling a fixed list does not change the record.
    if (widget->isEditable())
        connect(widget, &QComboBox::currentTextChanged, this, take_entry);
    else
        connect(widget, &QComboBox::activated, this, take_entry);
}

void FormBinding::bind(CodeBox* widget, std::string& field)
{
    show_.push_back([widget, &field] { widget->show_code(field); });
    connect(widget, &CodeBox::code_chosen, this,
        guarded("form.code", [this, widget, &field] { take(field, widget->code()); }));
}

void FormBinding::show_record()
{
    showing_ = true;
    for (const auto& show : show_)
        show();
    showing_ = false;
}

void select_entry(QComboBox* box, const QString& value)
{
    int index = box->findData(value);
    if (index < 0)
        index = box->findText(value, Qt::MatchExactly | Qt::MatchCaseSensitive);
    box->setCurrentIndex(index);
    if (index < 0 && box->isEditable())
        box->setEditText(value);
}

QString selected_entry(const QComboBox* box)
{
    const QVariant data = box->currentData();
    // Typing can leave the current index where it was. Once the text differs from that entry's,
    // its data, such as "INVOICE", no longer holds and the text counts.
    const bool typed = box->isEditable() && box->currentText() != box->itemText(box->currentIndex());
    return data.isValid() && !typed ? data.toString() : box->currentText();
}

bool finish_typing(const QWidget& form)
{
    auto* field = QApplication::focusWidget();
    if (!field || !form.isAncestorOf(field))
        return true;
    // While proposals are shown the field does not notice that it is left.
    if (auto* proposals = QApplication::activePopupWidget(); proposals && proposals->focusProxy() == field)
        proposals->hide();
    if (auto* box = qobject_cast<CodeBox*>(field); box && !box->confirm())
        return false;
    auto* line = line_in(field);
    const auto length = [line] { return int(line->text().size()); };
    const int from_end = line ? length() - line->cursorPosition() : 0;
    // Losing the focus makes the field do what it does on being left; taking it back lets the user
    // type on.
    field->clearFocus();
    field->setFocus();
    if (line) // while it was left, it has shown its beginning, and "https://" may have come before it
        line->setCursorPosition(length() - from_end);
    return true;
}

void show_beginning(QWidget* field)
{
    // The window's own focus widget stays the same while another window is active, which
    // `hasFocus` would not tell.
    if (auto* line = line_in(field); line && field->window()->focusWidget() != field)
        line->setCursorPosition(0);
}

}
