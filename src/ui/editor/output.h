#pragma once

namespace orvedo::ui {

class DocumentEditor;

// Asks where to, writes the open document as PDF and keeps a copy with the stored version. The document
// itself stays as it is.
void create_pdf(DocumentEditor& editor);

// Hand the document over to the e-invoice forms, which check it and write the file.
void transfer_to_xrechnung(DocumentEditor& editor);
void transfer_to_zugferd(DocumentEditor& editor);

}
