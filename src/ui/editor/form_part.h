#pragma once

#include "sales/form/editor_form.h"
#include "ui/widgets/look/code_list.h"
#include "ui/widgets/look/form_binding.h"

#include <QString>

class QLineEdit;

namespace orvedo::ui {

class CodeBox;
class DateField;
class ShownDocument;

// What every part of the editor's form works on: the open document, its record and the record's binding to
// the fields. Fields take in what is typed by themselves; any other change goes through the document.
struct FormContext {
    ShownDocument& document;
    sales::EditorForm& form;
    FormBinding& binding;
};

struct TextField {
    const char* caption;
    std::string sales::EditorForm::*member;
    const char* placeholder = "";
    const char* object_name = "";
};

// Fields bound to the record.
QLineEdit* make_field(const FormContext& context, const TextField& field);
DateField* make_date_field(const FormContext& context, const TextField& field);
CodeBox* make_code_field(const FormContext& context, const TextField& field, CodeList codes);

}
