/*
 * Creates the input widgets of the settings pages and ties each to its place in the form of the
 * record. The builder methods look up a field by path, register the widget under it and bind it to
 * the form; show_record then brings the values of the form into the widgets, and mark finds a
 * widget again by path to flag it as invalid.
 */
#include "ui/settings/settings_fields.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/line_text_edit.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>

namespace orvedo::ui {

namespace {

bool is_number(FieldKind kind)
{
    return kind == FieldKind::whole || kind == FieldKind::amount || kind == FieldKind::rate;
}

}

// Later lookups depend on this registration. A second widget for the same path replaces the first
// in the map, so mark would reach only the newer one.
template <class Widget>
Widget* SettingsFields::add(const SettingsField& field, Widget* widget)
{
    widget->setObjectName(to_qt(field.path));
    widgets_[std::string(field.path)] = widget;
    return widget;
}

QLineEdit* SettingsFields::line(const char* path, int width)
{
    const auto& field = settings_field(path);
    auto* edit = add(field, new QLineEdit);
    if (is_number(field.kind))
        edit->setAlignment(Qt::AlignRight);
    // A width of zero or less leaves the sizing to the layout.
    if (width > 0)
        edit->setFixedWidth(width);
    binding_.bind(edit, field.text(record_.form()));
    // Typing takes away the flag that mark has set, so a corrected field doesn't stay flagged
    // until the next check.
    QObject::connect(edit, &QLineEdit::textChanged, edit, [edit] { set_invalid(edit, false); });
    return edit;
}

QComboBox* SettingsFields::choice(const char* path, const QStringList& codes)
{
    const auto& field = settings_field(path);
    auto* box = add(field, new QComboBox);
    box->addItems(codes);
    auto& value = field.text(record_.form());
    binding_.bind(box, value);
    // Keeps the address of the value inside the form, so the form must stay the same object for as
    // long as show_record can be called.
    choices_.emplace_back(box, &value);
    return box;
}

QPlainTextEdit* SettingsFields::paragraph(const char* path)
{
    const auto& field = settings_field(path);
    auto* edit = add(field, new LineTextEdit);
    edit->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    edit->setFixedHeight(64);
    binding_.bind(edit, field.text(record_.form()));
    return edit;
}

QCheckBox* SettingsFields::flag(const char* path, const QString& label)
{
    const auto& field = settings_field(path);
    auto* box = add(field, new QCheckBox(label));
    binding_.bind(box, field.flag(record_.form()));
    return box;
}

void SettingsFields::show_record()
{
    // Adds a stored code that the box doesn't offer, which has to happen before the binding
    // selects it. With "DE" and "EN" in the box and "FR" in the form, findText gives -1 and "FR"
    // becomes the third entry. An empty value adds nothing.
    for (const auto& [box, value] : choices_)
        if (const auto code = to_qt(*value); !code.isEmpty() && box->findText(code) < 0)
            box->addItem(code);
    binding_.show_record();
    for (const auto& [path, widget] : widgets_)
        show_beginning(widget);
}

QWidget* SettingsFields::mark(std::string_view path)
{
    const auto found = widgets_.find(path);
    if (found == widgets_.end())
        return nullptr;
    set_invalid(found->second, true);
    return found->second;
}

}
