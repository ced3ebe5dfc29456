#pragma once

#include "ui/editor/form_part.h"

#include <QLineEdit>

namespace orvedo::ui {

// A date of the open document: typed as 2026-01-31 or 31.1.2026, or picked from the calendar in the field. A
// text that is no existing day stays and is marked.
class DateField final : public QLineEdit {
public:
    DateField(const FormContext& context, const TextField& field);

private:
    void normalize();
    void pick();

    FormContext context_;
    std::string sales::EditorForm::*member_;
    QString title_;
};

}
