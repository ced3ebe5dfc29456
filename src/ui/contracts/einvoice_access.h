#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::ui {

enum class EInvoiceForm { xrechnung, zugferd };

// What the document editor asks of the two e-invoice forms; the widget of the tab "E-Rechnung" implements it.
class EInvoiceAccess {
public:
    virtual ~EInvoiceAccess() = default;

    // Shows the document in the form. What the form makes of it belongs to the stored version of that id;
    // with an empty id, to none. Throws when the document does not fit.
    virtual void take_over_document(
        EInvoiceForm form, const Json& snapshot, const std::string& saved_snapshot_id)
        = 0;
    // Another document begins in the editor: both forms are emptied without a question.
    virtual void reset_from_document_editor() = 0;
};

}
