#pragma once

#include "parties/party_list.h"
#include "sales/parties/party_forms.h"

#include <vector>

namespace orvedo::ui {

class AppContext;
class ShownDocument;

inline constexpr const char* NO_CUSTOMER = "Kein Kunde";

std::vector<parties::PartyEntry> customers(const ShownDocument& shown);
std::vector<parties::PartyEntry> companies(const ShownDocument& shown);

// The user's choice in the editor: that record becomes the document's buyer or seller.
void select_customer(ShownDocument& shown, const parties::PartyKey& customer);
// Whom nobody knew when he was typed may be stored by now: he is meant.
void select_typed_parties(ShownDocument& shown);
// Another customer was chosen, here or on another tab: the form takes what comes from him.
void follow_customer(ShownDocument& shown, const sales::PartyForms& before);
// False when no stored customer has that number.
bool select_customer_by_number(ShownDocument& shown, const std::string& number);
void select_company(ShownDocument& shown, const parties::PartyKey& company);
// Lets the user search all customers.
void pick_customer(ShownDocument& shown);
// A draft made from another document has its customer as he is stored.
void tell_replaced_address(AppContext& app, const parties::Customer& before, const parties::Customer& now);
// Shows the parties where they are kept.
void edit_customer(ShownDocument& shown);
void edit_company(ShownDocument& shown);

}
