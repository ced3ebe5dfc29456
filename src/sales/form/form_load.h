#pragma once

#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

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

// Marks an attachment that the XML of an e-invoice shall contain; all others are only named in it.
inline constexpr const char* EMBED_IN_XML = "embed_in_xml";

// An attachment entry as `filename`, `mime`, `hash` and `rel_path`; null when it names no file. What only an
// e-invoice needs stays: `description`, `uri` and the mark above.
Json normalize_attachment_item(const Json& item);
void copy_einvoice_members(Json& target, const Json& attachment);
// It names a place on the web (`uri`) in place of a file.
bool is_web_address(const Json& attachment);
// The names of all files that go out with the document, the picture of a specification included.
std::vector<std::string> attached_files(const EditorForm& form);
// For the notice on a new copy: January's timesheet goes along each month until somebody replaces it.
std::string reminder_of_files(const Json& copy);
// One line for the list of attachments.
std::string attachment_display_text(const Json& item);

}
