#pragma once

#include <QObject>
#include <functional>
#include <string>
#include <vector>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPlainTextEdit;
class QWidget;

namespace orvedo::ui {

class CodeBox;

// Ties widgets to the fields of a plain record. What the user enters goes into the record at once; what the
// program puts into the record shows with the next `show_record`. Only the user's changes are reported.
//
//     binding.bind(number, form.doc_number);
//     form = load_form(snapshot);
//     binding.show_record();
//
// The record must stay where it is as long as the binding lives.
class FormBinding final : public QObject {
public:
    explicit FormBinding(std::function<void()> on_change, QObject* parent = nullptr);

    void bind(QLineEdit* widget, std::string& field);
    void bind(QPlainTextEdit* widget, std::string& field);
    void bind(QCheckBox* widget, bool& field);
    // The field holds the entry's data where the entry has any ("INVOICE"), else its text.
    void bind(QComboBox* widget, std::string& field);
    void bind(CodeBox* widget, std::string& field);

    void show_record();

private:
    template <class Value>
    void take(Value& field, Value value);

    std::function<void()> on_change_;
    std::vector<std::function<void()>> show_;
    bool showing_ = false;
};

// The entry with that data or text; when there is none, an editable box shows the text and another nothing.
void select_entry(QComboBox* box, const QString& value);
QString selected_entry(const QComboBox* box);

// The field of the form that the user is still in counts as if he had left it. False when it refused what he
// typed: a dialog then stays open, with the field's own words.
bool finish_typing(const QWidget& form);

// A text longer than its field shows its beginning while nobody types in it. Whoever looks at another window,
// or is asked something, goes on where he was.
void show_beginning(QWidget* field);

}
