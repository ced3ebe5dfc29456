#pragma once

#include "ui/contracts/app_context.h"
#include "ui/einvoice/cards/form_choices.h"
#include "ui/einvoice/cards/form_record.h"
#include "ui/einvoice/cards/marked_fields.h"

namespace orvedo::ui {

// What every section of the form works on. Fields take in what is typed by themselves; after any other
// change of the record or of the choices a section calls `changed`, and the document has it at once.
struct FormSection {
    AppContext& app;
    FormChoices& choices;
    FormRecord& record;
    MarkedFields& fields;
    std::function<void()> changed;
};

}
