#pragma once

#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

namespace orvedo::sales {

// The form as a preset file keeps it: without positions and status, and without the numbers of this and other
// documents.
Json collect_preset_data(const EditorForm& form, const PartyForms& parties);
// Fills the form by the preset's own document type; the form keeps its type, and what belongs to the one
// document alone: dates, numbers of other documents and money received. `load_preset` brings the parties,
// too. Throws std::invalid_argument when the file holds no preset; the form is then unchanged.
void load_preset_data(const Json& data, EditorForm& form);

// The form of a new document: nothing of the one before, and today's dates when the settings ask for them.
EditorForm new_form(const std::string& doc_type, bool with_default_dates, int due_days = 14);
// Dates a draft that was made from another document alike, but by the term that was agreed there. When the
// service was rendered is for the user to say.
void date_anew(EditorForm& form, bool with_default_dates, int due_days);

}
