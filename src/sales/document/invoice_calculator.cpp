/*
 * Computes the money of an invoice in two separate ways. line_amounts prices one position on
 * doubles and rounds after each step. calculate_totals works on Decimal: it adds up the net
 * amounts that the lines already carry, spreads them over VAT groups, applies the allowances and
 * charges of the document to those groups, and then taxes each group. It does not call
 * line_amounts, so the lines must have been priced before.
 */
#include "sales/document/invoice_calculator.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "sales/document/adjustment_amounts.h"
#include "sales/document/stored_number.h"

#include <stdexcept>

namespace orvedo::sales {

namespace {

using Keys = std::initializer_list<const char*>;

constexpr const char* STANDARD_CATEGORY = "S";

std::string first_set_text(const Json& record, Keys keys, const char* fallback = "")
{
    for (const auto* key : keys)
        if (const auto& value = get(record, key); !is_unset(value))
            return as_text(value);
    return fallback;
}

const Json& member_or(const Json& record, const char* key, const char* other_key)
{
    return is_missing(record, key) ? get(record, other_key) : get(record, key);
}

// Called for all three lists before any sum begins: one entry that is no record stops the whole
// calculation instead of being left out of it.
void require_records(const Json& items)
{
    for (const auto& item : items)
        if (!item.is_object())
            throw std::invalid_argument("a line, allowance or charge is no record");
}

struct VatGroup {
    std::string category;
    Decimal rate;
    Decimal taxable;
    std::string reason_text;
    std::string reason_code;

    // The tax is rounded once for the group, not for each line. Three lines of 0.33 at 19 % make
    // 0.99 and a tax of 0.19, where rounding by line would give 3 × 0.06 = 0.18.
    Decimal tax() const { return taxable.percent(rate).rounded(); }
};

class VatGroups {
public:
    // Finds the group of this category and rate or appends it, so the breakdown keeps the order of
    // first use. The reference holds until the next call, which may move the groups.
    VatGroup& at(const std::string& category, const Decimal& rate)
    {
        for (auto& group : groups_)
            if (group.category == category && group.rate == rate)
                return group;
        return groups_.emplace_back(VatGroup{category, rate, {}, {}, {}});
    }

    void add_line(const Json& line, const Decimal& net)
    {
        auto& group = at(first_set_text(line, {"tax_category_code", "vat_category_code", "tax_category"},
                             STANDARD_CATEGORY),
            first_number(line, {"tax_rate", "vatrate", "vat_rate"}));
        group.taxable += net;
        // The first line that names a reason gives it to the group; later lines do not replace it.
        // Text and code are settled separately and may come from different lines.
        if (group.reason_text.empty())
            group.reason_text = first_set_text(
                line, {"vat_exempt_reason_text", "tax_exempt_reason_text", "exemption_reason_text"});
        if (group.reason_code.empty())
            group.reason_code = first_set_text(
                line, {"vat_exempt_reason_code", "tax_exempt_reason_code", "exemption_reason_code"});
    }

    const std::vector<VatGroup>& all() const { return groups_; }

private:
    std::vector<VatGroup> groups_;
};

// The amount stays in its unit and is not turned into a count of cents: 12.34 remains 12.34.
double cents(const Decimal& amount)
{
    return amount.rounded().to_double();
}

// The items of a line, priced; a single one may stand alone.
Json line_items(const Json& value, double line_total)
{
    auto items = Json::array();
    // A record standing alone is wrapped in an array, since the loop would otherwise run over its
    // members. Entries that are no records are skipped here, not refused as in the totals.
    for (const auto& item : value.is_object() ? Json::array({value}) : value)
        if (item.is_object())
            items.push_back(item);
    return priced_items(std::move(items), line_total);
}

}

LineAmounts InvoiceCalculator::line_amounts(const Json& line)
{
    LineAmounts amounts;
    amounts.quantity = number_or(get(line, "quantity"), 1.0);
    amounts.unit_price = number_or(get(line, "unit_price"));
    amounts.tax_rate = first_number(line, {"tax_rate", "vatrate", "vat_rate", "tax_percent"}).to_double();
    amounts.tax_category = first_set_text(
        line, {"tax_category_code", "vat_category_code", "tax_category", "vat_category"}, STANDARD_CATEGORY);
    // Each step builds on the rounded one before it: 3 pieces at 10.00 make 30.00, an allowance of
    // 3.00 leaves a net of 27.00, and 19 % on top gives a gross of 32.13.
    amounts.line_total = round2_half_even(amounts.quantity * amounts.unit_price);
    amounts.line_allowances = line_items(get(line, "line_allowances"), amounts.line_total);
    amounts.line_charges = line_items(get(line, "line_charges"), amounts.line_total);
    amounts.discount_amount = sum_of_amounts(amounts.line_allowances, amounts.line_total);
    amounts.charge_amount = sum_of_amounts(amounts.line_charges, amounts.line_total);
    amounts.net_amount
        = round2_half_even(amounts.line_total - amounts.discount_amount + amounts.charge_amount);
    amounts.gross_amount = round2_half_even(amounts.net_amount * (1.0 + amounts.tax_rate / 100.0));
    // Worked back from the amounts, so that fixed allowances count as well: 3.00 of 30.00 is 10 %.
    // A line total of zero leaves the percentage at 0.0 instead of dividing by it.
    if (amounts.line_total != 0.0)
        amounts.discount_percent = round2_half_even(amounts.discount_amount / amounts.line_total * 100.0);
    return amounts;
}

NormalizedAllowanceCharge InvoiceCalculator::normalize_ac(
    const Json& item, const std::string& item_type, const Decimal& base_amount)
{
    NormalizedAllowanceCharge result;
    result.amount = first_number(item, {"amount"});
    result.percent = first_number(item, {"percent", "percentage"});
    // Without a percentage the amount stands as entered, and the base is whatever the item itself
    // has stored.
    if (result.percent.is_zero()) {
        result.base_amount = stored_number(get(item, "base_amount"));
    } else {
        // The amount is worked out anew and replaces a stored one: 10 % of 200.00 gives 20.00. If
        // is_percentage denies it, the entered amount stays, though the base is still set below.
        if (is_percentage(item))
            result.amount = base_amount.percent(result.percent).rounded();
        result.base_amount = base_amount;
    }
    result.tax_rate = first_number(item, {"tax_rate", "vatrate"});
    result.reason = as_text(member_or(item, "reason", "reason_text"));
    result.reason_code = as_text(get(item, "reason_code"));
    result.tax_category_code = as_text(member_or(item, "tax_category_code", "tax_category"));
    // The same fallback as for lines, so that entries and lines without a category meet in one
    // group when their rates agree.
    if (result.tax_category_code.empty())
        result.tax_category_code = STANDARD_CATEGORY;
    // A type of its own in the item wins over the argument. The totals do not depend on it: their
    // sign follows from the list in which the item stands.
    result.type = first_set_text(item, {"type"}, item_type.c_str());
    return result;
}

CalculatorTotals InvoiceCalculator::calculate_totals(
    const Json& lines, const Json& allowances, const Json& charges) const
{
    require_records(lines);
    require_records(allowances);
    require_records(charges);

    Decimal line_net;
    VatGroups groups;
    for (const auto& line : lines) {
        const auto net = first_number(line,
            {"net_amount", "amount_net", "total_net", "line_net", "line_total", "line_extension_amount"});
        line_net += net;
        groups.add_line(line, net);
    }

    // The line net is complete by now and does not change while the entries are summed. Two
    // allowances of 10 % on 100.00 therefore give 20.00, not 19.00.
    const auto sum_up = [&](const Json& items, const char* type, int sign) {
        Decimal total;
        for (const auto& item : items) {
            const auto entry = normalize_ac(item, type, line_net);
            total += entry.amount;
            // The entry moves the taxable amount of its own category and rate. When no line has
            // this pair, a new group arises, which an allowance takes below zero.
            groups.at(entry.tax_category_code, entry.tax_rate).taxable += Decimal(sign) * entry.amount;
        }
        return total;
    };
    const auto allowance_total = sum_up(allowances, "ALLOWANCE", -1);
    const auto charge_total = sum_up(charges, "CHARGE", 1);
    const auto tax_exclusive = line_net - allowance_total + charge_total;

    CalculatorTotals totals;
    Decimal tax;
    for (const auto& group : groups.all()) {
        // Adds the rounded tax of each group, so the total tax agrees with the breakdown.
        tax += group.tax();
        totals.tax_breakdown.push_back({group.category, group.rate.to_double(), cents(group.taxable),
            group.tax().to_double(), group.reason_text, group.reason_code});
    }
    totals.line_net = cents(line_net);
    totals.allowance_total = cents(allowance_total);
    totals.charge_total = cents(charge_total);
    totals.tax_exclusive = cents(tax_exclusive);
    totals.tax_amount = cents(tax);
    // Nothing paid beforehand is taken off here, so payable equals the gross total. A line of
    // 100.00 with an allowance of 10 %, both at 19 %, gives 90.00 + 17.10 = 107.10.
    totals.tax_inclusive = totals.payable = cents(tax_exclusive + tax);
    return totals;
}

}
