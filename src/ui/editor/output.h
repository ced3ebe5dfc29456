#pragma once

#include "foundation/json.h"
#include "ui/contracts/einvoice_access.h"

#include <optional>

namespace orvedo::ui {

class ShownDocument;

// Asks where to, writes the open document as PDF and keeps a copy with the stored version. The document
// itself stays as it is.
void create_pdf(ShownDocument& shown);

// Goes on with the open invoice in the e-invoice form, which checks it and writes the file.
void show_einvoice_form(ShownDocument& shown, EInvoiceView form);

// The version of the open document that is stored now: other tabs may have stored a newer one.
std::optional<Json> stored_document(const ShownDocument& shown);

}
