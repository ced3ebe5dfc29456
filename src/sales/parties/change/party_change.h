#pragma once

#include "parties/party_list.h"
#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

#include <vector>

// What becomes of the rest of a document when another customer or company gets it. Each value has an owner
// and stays with him; terms and discounts, which have none, go along.
namespace orvedo::sales {

// The document had a customer, and has another one or none now.
bool is_taken_from_customer(const PartyForms& before, const PartyForms& now);
enum class Files { stay, go }; // that are attached to it
void change_customer(
    EditorForm& form, const PartyForms& before, const PartyForms& now, Files files = Files::stay);
// Whether VAT is charged may depend on the customer's country. What it was the reason for has no rate when he
// is somewhere else: the user has to say which.
void change_country(EditorForm& form, const PartyForms& before, const PartyForms& now);
// Bank account, logo and tax status are the company's. Another account of the same company, which somebody
// has typed, stays.
void change_company(EditorForm& form, const PartyForms& before, const PartyForms& now);

// The same for an open document, in which somebody may have chosen the wrong one: what belongs to each comes
// back with him.
class FormerParties {
public:
    void change_customer(EditorForm& form, const PartyForms& before, const PartyForms& now, Files files);
    void change_country(EditorForm& form, const PartyForms& before, const PartyForms& now);
    void change_company(EditorForm& form, const PartyForms& before, const PartyForms& now);

private:
    struct Former {
        parties::PartyKey party;
        EditorForm form; // as it was when he was left
    };
    using List = std::vector<Former>;
    static const EditorForm* replace(
        List& list, const parties::PartyKey& party, const EditorForm& form, const parties::PartyKey& by);

    List customers_;
    List countries_;
    List companies_;
};

}
