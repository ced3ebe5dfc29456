#pragma once

#include "parties/company.h"
#include "parties/customer.h"
#include "sales/parties/filled_form.h"

#include <string>
#include <string_view>

// The forms of the master data: the buyer and the seller of the open document. The editor, the master-data
// tab, the e-invoice form and the snapshot read and write these records, never widgets.
namespace orvedo::sales {

struct PartyForms {
    parties::Customer buyer;
    parties::Company company;
    // What differs from these was typed, and only that is saved to the stored records.
    FilledForm<parties::Customer> filled_buyer;
    FilledForm<parties::Company> filled_company;
    std::string selected_customer; // the name chosen in the customer lists
    std::string selected_customer_id; // his row in the database, as long as it is known; no document has it
    std::string seller_profile; // the name chosen in the company lists
    // The company whose books the open document belongs to.
    std::string active_company_profile_id;
    std::string active_company_profile_label;

    bool operator==(const PartyForms&) const = default;
};

// `seller`, `buyer` and `payment` for the snapshot builder.
Json export_masterdata(const PartyForms& forms);

void fill_buyer(PartyForms& forms, parties::Customer buyer, PartySource source = PartySource::document);
void fill_company(PartyForms& forms, parties::Company company, PartySource source = PartySource::document);
// One party of other forms, with all that is known about it.
void copy_buyer(PartyForms& forms, const PartyForms& from);
void copy_company(PartyForms& forms, const PartyForms& from);

// Overwrites the whole party whose block the snapshot has; the other one stays, and the logo of the same
// company.
void load_from_snapshot(PartyForms& forms, const Json& snapshot);
parties::Customer buyer_from_snapshot(const Json& buyer);
parties::Company company_from_snapshot(const Json& seller);

// Another record of the party follows a change where it still said the same. Address and account count as a
// whole: no letter may mix two.
parties::Customer follow_change(
    const parties::Customer& other, const parties::Customer& before, const parties::Customer& now);
parties::Company follow_change(
    const parties::Company& other, const parties::Company& before, const parties::Company& now);

// The address of a party that is saved: the one on the screen as soon as something of it was typed. The form
// may show a former one.
parties::Customer with_typed_address(
    parties::Customer typed, const parties::Customer& kept, const parties::Customer& shown);
parties::Company with_typed_address(
    parties::Company typed, const parties::Company& kept, const parties::Company& shown);

// False when a document names another account than the company's: bank name and BIC must not be mixed.
bool is_company_account(std::string_view iban, std::string_view company_iban);
// A Leitweg-ID is known by its scheme; without one, by how it is written.
inline constexpr const char* LEITWEG_SCHEME = "0204";
bool is_leitweg_id(const std::string& id, std::string_view scheme);
// Of the account to which a document asks the buyer to pay.
std::string payee_bic(const Json& document);

}
