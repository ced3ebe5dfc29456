#pragma once

#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/parties/party_forms.h"

// The forms of buyer and seller as the database and the preset files keep them.
namespace orvedo::sales {

parties::Customer customer_from_form(const BuyerForm& buyer);
BuyerForm form_from_customer(const parties::Customer& customer);
// The stored customer with what the form says differently.
parties::Customer changed_by(const BuyerForm& form, const parties::Customer& stored);

// What the database keeps of a company's form, and back.
parties::Company company_from_form(const parties::Company& form);
parties::Company form_from_company(const parties::Company& company);
parties::Company changed_by(const parties::Company& form, const parties::Company& stored);

// A record of kunden.json under that name; `buyer_from_record` reads it.
Json customer_preset(const BuyerForm& buyer, const std::string& name);

// A record of firms.json under that name, and back.
Json company_preset(const parties::Company& company, const std::string& profile_name);
parties::Company company_from_preset(const Json& record);

}
