#pragma once

#include <filesystem>

namespace orvedo::ui {

class DocumentEditor;

// Documents whose save has failed lie beside their database until they are stored. Asks about them, and opens
// the one that the user wants to go on with.
void offer_recovered_documents(DocumentEditor& editor);

// The save of the open document has failed and left this copy.
void keep_until_saved(DocumentEditor& editor, const std::filesystem::path& copy);
// The open document is stored: its copies are no longer needed.
void remove_recovery_copies(DocumentEditor& editor);

}
