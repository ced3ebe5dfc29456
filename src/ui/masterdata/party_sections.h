#pragma once

#include "sales/parties/party_forms.h"

namespace orvedo::ui {

class FormColumn;
class PartyPanel;

// The groups of fields in both forms.
void add_customer_sections(PartyPanel& panel, parties::Customer& buyer);
// Answers the last group, to which the logo belongs.
FormColumn* add_company_sections(PartyPanel& panel, parties::Company& company);

}
