#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/einvoice_access.h"

namespace orvedo::ui {

class OpenDocument;

// Opens an invoice in the e-invoice form, which is a second view of the editor's document. A stored invoice
// is loaded unless it is open already, after asking about unsaved work there; without a number the open
// document is meant. The present tab with that payload becomes the way back. False: nothing has changed, and
// the user knows why.
bool hand_over_invoice(AppContext& app, const std::string& doc_type, const std::string& number,
    EInvoiceView form, const NavigationPayload& way_back = NavigationPayload::object());

// For the window log: the stored version that the open document comes from, and whether it can only be read.
Json transfer_context(const OpenDocument& document);

}
