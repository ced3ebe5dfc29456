#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <string>
#include <vector>

// The amounts of an invoice as they stand in the books.
namespace orvedo::exports {

// For whom a warning is. The report keeps all of them.
enum class Audience { user, report };

// What the tax adviser's software would not take, or what the user should know of.
struct DatevIssue {
    std::string code;
    std::string message; // German
    std::string field_path;
    Audience audience = Audience::user;

    bool operator==(const DatevIssue&) const = default;
};

struct RateAmount {
    std::string vat_rate; // "19.0"
    Decimal net;
    Decimal tax;
    Decimal gross;
    std::string untaxed; // the VAT category that says why there is none: "AE", "K", …

    bool operator==(const RateAmount&) const = default;
};

struct BookedAmounts {
    std::vector<RateAmount> rates; // below zero where revenue is taken back
    Decimal total; // gross
    std::string variant; // "STANDARD", "CORRECTION_INVOICE", …
    bool is_small_business = false;
    std::vector<DatevIssue> blockers; // with any of them the amounts are empty
};

// `name` stands for the invoice in messages.
BookedAmounts read_booked_amounts(const Json& invoice, const std::string& name);

// "19.0" for 19, 19.00 and "19 %".
std::string vat_rate_key(const Decimal& rate);

}
