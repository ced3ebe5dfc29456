#pragma once

#include <span>
#include <string>
#include <string_view>

// One typed value at a time, as a form checks it. Each function answers the German message for the user,
// empty when the value is fine.
namespace orvedo::einvoice {

std::string validate_date(std::string_view value); // 2026-01-31, or as ISO 8601 allows
std::string validate_email(std::string_view value);
std::string validate_iban(std::string_view value);
std::string validate_vat_id(std::string_view value, std::string_view country_code = "DE");
std::string validate_leitweg_id(std::string_view value); // may be empty

std::string validate_invoice_type_code(std::string_view value);
std::string validate_vat_category(std::string_view value);
std::string validate_currency(std::string_view value);

// Fine when either date is missing.
std::string validate_due_date_after_issue(std::string_view issue_date, std::string_view due_date);

// Called by nothing yet.
std::string validate_not_empty(std::string_view value, std::string_view field_name = "Feld");
std::string validate_quantity(std::string_view value); // with a point
std::string validate_amount(std::string_view value);
std::string validate_percent(std::string_view value);
std::string validate_unit_code(std::string_view value);
std::string validate_country_code(std::string_view value);
std::string validate_endpoint_scheme_id(std::string_view value);
std::string validate_endpoint_id(std::string_view value);
std::string validate_date_range(std::string_view start_date, std::string_view end_date);

}
