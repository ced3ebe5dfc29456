#pragma once

#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

#include <filesystem>

namespace orvedo::sales {

// Whether a document is open in the editor and differs from what was last saved or loaded.
struct EditorState {
    bool active = false;
    bool dirty = false;
    // Left by failed saves of this document; its next save settles them, under whichever number.
    std::vector<std::filesystem::path> recovery_copies = {};
};

// "Rechnung RE-7 *"
std::string editor_title(const EditorForm& form, const EditorState& state);

// The stored document is exactly what the form shows.
bool is_saved_state(const EditorForm& form, const EditorState& state);
// Closing the document now would lose work: ask first.
bool has_meaningful_unsaved_state(
    const EditorForm& form, const PartyForms& parties, const EditorState& state);

}
