#pragma once

#include "sales/form/document_source.h"
#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

#include <functional>

namespace orvedo::sales {

// The form as the snapshot builder reads it. For a small business no position carries tax.
Json export_document_data(const EditorForm& form, const PartyForms& parties);
// `allowances` and `charges` of the whole document.
Json export_allowances_charges(const EditorForm& form, const PartyForms& parties);

// A small business charges no tax: every rate becomes 0, an empty category "E". True when a position changed.
bool apply_smallbusiness_defaults(EditorForm& form);
bool take_tax_away(PositionRow& row);

struct FormProblem {
    const char* field;
    std::string message; // German
};

// Numbers and dates that cannot be read, whichever view of the document they were typed in. They must be
// mended before it is saved or leaves the house: a sum that counts as nothing would put wrong amounts on the
// invoice.
std::vector<FormProblem> unreadable_fields(const EditorForm& form);
// The same for a name that is not the document's: says whom it has. Empty without such a name.
std::string unknown_customer(const EditorForm& form, const PartyForms& parties);
std::string unknown_company(const EditorForm& form, const PartyForms& parties);

// The forms and the settings as one source for the snapshot builder.
class FormSource final : public DocumentSource {
public:
    FormSource(const EditorForm& form, const PartyForms& parties, std::function<Json()> settings)
        : form_(form), parties_(parties), settings_(std::move(settings))
    {
    }

    Json export_document_data() const override { return sales::export_document_data(form_, parties_); }
    Json export_allowances_charges() const override
    {
        return sales::export_allowances_charges(form_, parties_);
    }
    Json export_masterdata() const override { return sales::export_masterdata(parties_); }
    Json export_settings_to_dict() const override { return settings_(); }

private:
    const EditorForm& form_;
    const PartyForms& parties_;
    std::function<Json()> settings_;
};

}
