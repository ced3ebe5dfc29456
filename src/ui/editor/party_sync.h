#pragma once

#include "parties/party_list.h"

#include <vector>

namespace orvedo::ui {

class DocumentEditor;

inline constexpr const char* NO_CUSTOMER = "Kein Kunde";

std::vector<parties::PartyEntry> customers(const DocumentEditor& editor);
std::vector<parties::PartyEntry> companies(const DocumentEditor& editor);

// The user's choice in the editor: that record becomes the document's buyer or seller.
void select_customer(DocumentEditor& editor, const parties::PartyKey& customer);
// False when no stored customer has that number.
bool select_customer_by_number(DocumentEditor& editor, const std::string& number);
void select_company(DocumentEditor& editor, const parties::PartyKey& company);
// Lets the user search all customers.
void pick_customer(DocumentEditor& editor);
// Shows the companies where they are kept.
void edit_company(DocumentEditor& editor);

}
