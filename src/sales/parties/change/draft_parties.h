#pragma once

#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

namespace orvedo::database {
class SQLiteStore;
}

// A new draft takes buyer and seller as they are stored today, and the rest of its form follows.
namespace orvedo::sales {

// Both, for a draft made from another document. Who is no longer stored stays as that document has him.
void take_present_parties(const database::SQLiteStore* store, EditorForm& form, PartyForms& parties);

// Fills the form from a preset, with the customer and the company that it names. One without a customer
// leaves the chosen one, and a company that is gone the present one. Throws as `load_preset_data` does; the
// form is then of no use.
void load_preset(
    const database::SQLiteStore* store, const Json& preset, EditorForm& form, PartyForms& parties);

}
