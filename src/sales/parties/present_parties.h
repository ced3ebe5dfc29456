#pragma once

#include "parties/party_list.h"
#include "sales/parties/party_forms.h"

#include <optional>

namespace orvedo::database {
class SQLiteStore;
}

// Buyer and seller as they are stored today. Whatever begins a new draft (the editor, a copy, a follow-up
// document, the next one of a series, a preset) asks here and takes each as a whole: no document shows parts
// of two customers or of two companies. Stored and issued documents keep what they say.
namespace orvedo::sales {

// This customer as he is today, from the database or, when it does not know him, from the presets. Nothing
// when he was deleted, or when only a name is known that several have.
struct PresentCustomer {
    std::string id; // his row in the database
    parties::Customer form;
    PartySource source = PartySource::database;
};
std::optional<PresentCustomer> present_customer(
    const database::SQLiteStore* store, const parties::PartyKey& customer);

// This company of the user as it is today: address, ids, tax status, bank and logo. A preset of that name
// comes before the database, where the same company may have another account; in a team the database decides.
struct PresentCompany {
    std::string profile; // its name in the lists
    std::string id; // its row in the database
    parties::Company form;
    PartySource source = PartySource::database;
};
PresentCompany to_present(const parties::Company& company);
std::optional<PresentCompany> present_company(
    const database::SQLiteStore* store, const parties::PartyKey& company);
// The one to which a document belongs.
std::optional<PresentCompany> present_company(const database::SQLiteStore* store, const PartyForms& document);

// Whom the forms name: a document knows customers by number, those without one by name.
parties::PartyKey customer_key(const PartyForms& forms);
// The customer whom the form was filled with, whatever was typed over him since.
parties::PartyKey shown_customer_key(const PartyForms& forms);
parties::PartyKey company_key(const PartyForms& forms);
// As a document named its customer before `now`: by his name and number of today, if he is still the same.
PartyForms under_present_name(const database::SQLiteStore* store, PartyForms before, const PartyForms& now);

void fill_customer(PartyForms& forms, const PresentCustomer& customer);
void fill_company(PartyForms& forms, const PresentCompany& company);

}
