#pragma once

#include "einvoice/model/einvoice.h"

#include <initializer_list>

// Single values of stored documents, also of older ones, in the form that an e-invoice needs.
namespace orvedo::einvoice {

// The first of these that is a number.
Number first_number(const Json& record, std::initializer_list<std::string_view> paths);
// A date as 2026-01-31; empty when it is no existing day. Also reads 31.1.26, 31/01/2026 and 31-01-2026.
std::string to_iso_date(const std::string& text);
// That of the first that is written at all.
std::string first_date(const Json& record, std::initializer_list<std::string_view> paths);

// ISO 3166-1 for a code or name; what names no country stays, for the checks to object to.
std::string country_code(const std::string& text);
// Puts the missing country in front; Greek numbers begin with EL.
std::string complete_vat_id(std::string id, std::string_view country_code);
// At most the first six and last four digits.
std::string masked_card_number(const std::string& number);
std::string guess_unit_code(std::string_view unit);

}
