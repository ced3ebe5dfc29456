#pragma once

#include "finance/statements/statement.h"

namespace orvedo::finance {

Statement read_camt053(std::string_view bytes, const std::set<std::string>& own_accounts = {});
// These take UTF-8.
Statement read_mt940(std::string_view text, const std::set<std::string>& own_accounts = {});
Statement read_bank_csv(std::string_view text, const std::set<std::string>& own_accounts = {});

// "1.234,56", "12.50", "1.500" and "-1234,5 €": the last separator is the decimal one, but a point with
// exactly three digits behind it groups thousands.
std::optional<double> parse_bank_amount(std::string_view text);

}
