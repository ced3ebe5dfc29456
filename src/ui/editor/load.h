#pragma once

#include "foundation/json.h"

namespace orvedo::ui {

class DocumentEditor;

// Shows a document that was made from another one. It is new: numbered, with the texts of its type and both
// parties as they are today.
bool show_draft(DocumentEditor& editor, const Json& snapshot);

}
