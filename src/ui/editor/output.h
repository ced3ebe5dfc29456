#pragma once

#include "foundation/json.h"

#include <optional>

namespace orvedo::ui {

class DocumentEditor;

// Asks where to, writes the open document as PDF and keeps a copy with the stored version. The document
// itself stays as it is.
void create_pdf(DocumentEditor& editor);

// Hand the document over to the e-invoice forms, which check it and write the file.
void transfer_to_xrechnung(DocumentEditor& editor);
void transfer_to_zugferd(DocumentEditor& editor);

// The version of the open document that is stored now: other tabs may have stored a newer one.
std::optional<Json> stored_document(const DocumentEditor& editor);

}
