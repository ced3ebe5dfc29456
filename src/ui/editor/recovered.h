#pragma once

#include "sales/form/editor_state.h"

namespace orvedo::ui {

class ShownDocument;

// Documents whose save has failed lie beside their database until they are stored. Asks about them, and opens
// the one that the user wants to go on with.
void offer_recovered_documents(ShownDocument& shown);

// The document is stored: its copies are no longer needed.
void remove_recovery_copies(const sales::EditorState& document);

}
