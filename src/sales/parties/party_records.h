#pragma once

#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/parties/party_forms.h"

// The forms of buyer and seller as the database and the preset files keep them.
namespace orvedo::sales {

// What the database keeps of a party's form, and back. `changed_by`: as it is stored, with what the form says
// differently.
parties::Customer customer_from_form(const parties::Customer& form);
parties::Customer form_from_customer(const parties::Customer& customer);
parties::Customer changed_by(const parties::Customer& form, const parties::Customer& stored);
parties::Company company_from_form(const parties::Company& form);
parties::Company form_from_company(const parties::Company& company);
parties::Company changed_by(const parties::Company& form, const parties::Company& stored);

// A record of kunden.json under that name, and back.
Json customer_preset(const parties::Customer& form, const std::string& name);
parties::Customer customer_from_preset(const Json& record);

// A record of firms.json under that name, and back.
Json company_preset(const parties::Company& company, const std::string& profile_name);
parties::Company company_from_preset(const Json& record);

}
