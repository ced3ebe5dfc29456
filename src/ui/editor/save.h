#pragma once

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

class DocumentEditor;

// The user's save: asks whether writing is allowed and tells of every failure. True when the document is
// stored.
bool save_open_document(DocumentEditor& editor);

// Stores the open document as a new version. Asks for a missing number and before another document is
// replaced.
bool store_document(DocumentEditor& editor, sales::SalesRepository& repository);

// A file is about to be made of a document that is not saved as it stands.
enum class SaveForOutput { saved, without_saving, cancel };
SaveForOutput offer_save_for_output(DocumentEditor& editor);

}
