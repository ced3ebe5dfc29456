#pragma once

#include "parties/party_list.h"
#include "sales/form/form_fields.h"
#include "sales/form/party_forms.h"

#include <optional>

// What becomes of the rest of a document when another customer or company gets it. Each value has an owner
// and stays with him; terms and discounts, which have none, go along.
namespace orvedo::sales {

// All values of that owner are those of `from`; a blank form has none.
void take_values(EditorForm& form, Owner owner, const EditorForm& from = {});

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

// Positions, discounts and charges have the taxes of those that say the same in the other form: all of them,
// or only those that have none.
enum class TaxesOf { all, untaxed };
void take_taxes(EditorForm& form, const EditorForm& from, TaxesOf which);
// A small business charges no tax. What it left without has no rate now: the user has to say which.
void change_tax_status(EditorForm& form, bool was_small_business, bool is_small_business);
// That of the invoice which the document corrects. Without one it is the company's of today.
void take_tax_status(EditorForm& form, std::optional<bool> of_corrected, bool is_small_business_today);

}
