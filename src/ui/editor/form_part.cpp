/*
 * Creates the input widgets of the form from a TextField description and binds each to the string
 * of the record that the description's member pointer selects. The widgets come back without a
 * parent, so the caller has to put them into a layout.
 */
#include "ui/editor/form_part.h"

#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"

#include <QLineEdit>

namespace orvedo::ui {

QLineEdit* make_field(const FormContext& context, const TextField& field)
{
    auto* edit = named(new QLineEdit, field.object_name);
    edit->setPlaceholderText(QString::fromUtf8(field.placeholder));
    // The member pointer picks the string in this context's record, so one description serves any
    // record.
    context.binding.bind(edit, context.form.*field.member);
    return edit;
}

DateField* make_date_field(const FormContext& context, const TextField& field)
{
    auto* edit = new DateField(QString::fromUtf8(field.caption));
    edit->setObjectName(QLatin1String(field.object_name));
    edit->setPlaceholderText(QString::fromUtf8(field.placeholder));
    context.binding.bind(edit, context.form.*field.member);
    return edit;
}

CodeBox* make_code_field(const FormContext& context, const TextField& field, CodeList codes)
{
    auto* box = named(new CodeBox(std::move(codes)), field.object_name);
    context.binding.bind(box, context.form.*field.member);
    return box;
}

}
