#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <optional>
#include <vector>

namespace orvedo::sales {

// An allowance or charge of the whole document, ready for the sums.
struct NormalizedAllowanceCharge {
    Decimal amount;
    Decimal percent;
    std::optional<Decimal> base_amount;
    std::string reason;
    std::string reason_code;
    std::string tax_category_code;
    Decimal tax_rate;
    std::string type; // "ALLOWANCE" or "CHARGE"
};

// One VAT category and rate with what is taxed at it (BG-23).
struct VatBreakdownEntry {
    std::string category;
    double rate = 0.0; // percent
    double taxable_amount = 0.0;
    double tax_amount = 0.0;
    std::string vat_exempt_reason_text;
    std::string vat_exempt_reason_code;
};

struct CalculatorTotals {
    double line_net = 0.0; // BT-106
    double allowance_total = 0.0; // BT-107
    double charge_total = 0.0; // BT-108
    double tax_exclusive = 0.0; // BT-109
    double tax_amount = 0.0; // BT-110
    double tax_inclusive = 0.0; // BT-112
    double payable = 0.0; // BT-115
    std::vector<VatBreakdownEntry> tax_breakdown;
};

// The amounts of one position. Unlike the totals they are defined on doubles.
struct LineAmounts {
    double quantity = 1.0;
    double unit_price = 0.0;
    double tax_rate = 0.0;
    std::string tax_category = "S";
    double line_total = 0.0;
    double discount_amount = 0.0;
    double discount_percent = 0.0;
    double charge_amount = 0.0;
    double net_amount = 0.0;
    double gross_amount = 0.0;
    Json line_allowances = Json::array(); // each item with the amount that follows from its percentage
    Json line_charges = Json::array();
};

// Prices the positions of a document together with its allowances and charges.
class InvoiceCalculator {
public:
    CalculatorTotals calculate_totals(
        const Json& lines, const Json& allowances = Json::array(), const Json& charges = Json::array()) const;

    // Percentages refer to the line net of the whole document, `base_amount`.
    static NormalizedAllowanceCharge normalize_ac(
        const Json& item, const std::string& item_type, const Decimal& base_amount);

    static LineAmounts line_amounts(const Json& line);
};

}
