/*
 * Holds fields bound to the open form: add_date builds one line in the constructor, set_date
 * answers its button, and refresh has to follow a change of document type.
 */
#pragma once

#include "ui/editor/form_part.h"
#include "ui/widgets/look/controls.h"

namespace orvedo::ui {

// Dates, notes and currency of the document.
class DocumentDataCard final : public Card {
public:
    explicit DocumentDataCard(const FormContext& context);

    void refresh();

private:
    void add_date(FormColumn* column, const TextField& field, const char* action_name, const QString& action,
        bool from_document_date, int days);
    void set_date(std::string sales::EditorForm::*member, bool from_document_date, int days);

    FormContext context_;
};

}
