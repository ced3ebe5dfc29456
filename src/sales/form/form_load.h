#pragma once

#include "sales/form/editor_form.h"
#include "sales/form/party_forms.h"

namespace orvedo::sales {

// A snapshot as form records, converted as a whole: on an error nothing of it may reach the screen.
struct FormLoad {
    EditorForm form;
    PartyForms parties;
    bool has_texts = false; // without texts the editor fills in the defaults
    std::string error; // German

    bool ok() const { return error.empty(); }
};

// Fields that the snapshot does not know come out empty; output folder, parties without a block and the
// logo of the same company are taken from `before`.
FormLoad load_form(
    const Json& snapshot, const EditorForm& before = {}, const PartyForms& parties_before = {});

// An attachment entry as `filename`, `mime`, `hash` and `rel_path`; null when it names no file.
Json normalize_attachment_item(const Json& item);
// One line for the list of attachments.
std::string attachment_display_text(const Json& item);

}
