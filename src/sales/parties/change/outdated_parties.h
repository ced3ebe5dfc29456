#pragma once

#include "sales/form/form_load.h"
#include "sales/parties/present_parties.h"

// Documents carry copies of their customer and of the user's company, and both may have changed since.
// Whoever issues a document, reminds of one or begins the next of a series asks here what differs.
namespace orvedo::sales {

enum class PartyValue { name, address, vat_id, tax_no, routing_id, electronic_address, account, taxation };

struct OutdatedValue {
    PartyValue value;
    std::string written; // in the document; empty where it lacks it
    std::string stored; // today, and never empty: what only the document has is its own
};
using OutdatedValues = std::vector<OutdatedValue>;

struct CustomerSince {
    std::optional<PresentCustomer> now; // nobody, when the document's customer is not stored
    bool was_deleted = false;
    std::string namesakes; // a sentence where several have his name, and none of them lives where he did
    OutdatedValues outdated;
};
CustomerSince customer_since(const database::SQLiteStore* store, const FormLoad& document);

struct CompanySince {
    std::optional<PresentCompany> now;
    OutdatedValues outdated; // without the account, where another one was chosen for this document
};
CompanySince company_since(const database::SQLiteStore* store, const FormLoad& document);

// A business can be handed over under its name, and the company's data be changed in place: what its former
// owner has billed stays his. Who moves, gets a VAT id, changes his name or corrects a number is the same.
bool is_other_taxpayer(const parties::Company& one, const parties::Company& other);

// The whole address that a draft loses when its customer is taken as he is stored: it may have been typed for
// that job alone.
std::optional<OutdatedValue> replaced_address(
    const parties::Customer& written, const parties::Customer& stored);

const OutdatedValue* find(const OutdatedValues& values, PartyValue value);

}
