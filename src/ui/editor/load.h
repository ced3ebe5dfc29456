#pragma once

#include "foundation/json.h"

namespace orvedo::ui {

class ShownDocument;

// Both offer to save or discard what is unsaved.
void start_new_document(ShownDocument& shown);
// False when the user keeps it.
bool close_open_document(ShownDocument& shown);

// Shows a document that was made from another one. It is new: numbered, with the texts of its type and both
// parties as they are today.
bool show_draft(ShownDocument& shown, const Json& snapshot);

}
