#pragma once

#include "sales/form/editor_form.h"
#include "sales/form/party_forms.h"

namespace orvedo::sales {

// The form without positions, number and status, as a preset file keeps it.
Json collect_preset_data(const EditorForm& form, const PartyForms& parties);
// Fills the form by the preset's own document type; the form keeps its type, and what belongs to the one
// document alone: dates, thread, the invoice before it and money received. `take_parties_of_preset` brings
// the parties. Throws std::invalid_argument when the file holds no preset; the form is then unchanged.
void load_preset_data(const Json& data, EditorForm& form);

// The form of a new document: nothing of the one before, and today's dates when the settings ask for them.
EditorForm new_form(const std::string& doc_type, bool with_default_dates, int due_days = 14);

}
