/*
 * Calculates the totals of an invoice and carries it to JSON and back. Amounts build up from
 * below: line totals first, then the subtotal, the tax and the grand total, with rounding at each
 * of these stages. The conversions calculate nothing: they write and read the stored totals as
 * they stand, so after changing a line, call recompute_totals before to_json. Reading is strict
 * only about the invoice date among the invoice's own members.
 */
#include "sales/legacy/invoice.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"

#include <algorithm>
#include <numeric>

namespace orvedo::sales::legacy {

namespace {

// The start value 0.0 makes the running total a double; a plain 0 would make it an int and cut off
// the cents at each step.
template <class Items, class Amount>
double sum(const Items& items, Amount amount)
{
    return std::accumulate(
        items.begin(), items.end(), 0.0, [&](double total, auto& item) { return total + amount(item); });
}

double amounts(const std::vector<AllowanceCharge>& items)
{
    return sum(items, [](auto& item) { return item.amount; });
}

double taxes(const std::vector<AllowanceCharge>& items)
{
    return sum(items, [](auto& item) { return item.vat_value(); });
}

// Keeps "not given" apart from a real 0, which a plain number could not do.
Json number_or_null(std::optional<double> number)
{
    return number ? Json(*number) : Json();
}

Json date_or_null(std::optional<Date> date)
{
    return date ? Json(to_iso(*date)) : Json();
}

Json to_json(const std::vector<AllowanceCharge>& items)
{
    auto list = Json::array();
    for (const auto& item : items)
        list.push_back(legacy::to_json(item));
    return list;
}

Json to_json(const std::vector<LineItem>& items)
{
    auto list = Json::array();
    for (const auto& item : items)
        list.push_back({{"description", item.description}, {"quantity", item.quantity},
            {"unit", text_or_null(item.unit)}, {"unit_price", item.unit_price}, {"tax_rate", item.tax_rate},
            {"allowances", to_json(item.allowances)}, {"charges", to_json(item.charges)},
            {"total", item.total}});
    return list;
}

// A date that is there but cannot be parsed ends in the same error as an absent one.
Date required_date(const Json& record, const char* member)
{
    if (const auto date = parse_date(text_at(record, member)))
        return *date;
    throw parties::ValidationError(std::string(member) + " is required");
}

std::vector<AllowanceCharge> adjustments(const Json& record, const char* member)
{
    // Null stays absent instead of turning into 0.
    const auto optional_number = [](const Json& item, const char* key) {
        const auto& value = get(item, key);
        return value.is_null() ? std::nullopt : std::optional(as_number(value));
    };
    std::vector<AllowanceCharge> result;
    // Each member is set explicitly, so the defaults of the struct do not apply: an item without a
    // tax rate has none here, not 19, and its category stays empty, not "S".
    for (const auto& item : list_at(record, member))
        result.push_back({.amount = number_at(item, "amount"),
            .base_amount = optional_number(item, "base_amount"),
            .percentage = optional_number(item, "percentage"),
            .tax_category_code = text_at(item, "tax_category_code"),
            .tax_rate = optional_number(item, "tax_rate"),
            .reason = text_at(item, "reason"),
            .reason_code = text_at(item, "reason_code")});
    return result;
}

}

// Without a rate the item bears no tax; 50.00 at 19 gives 9.50.
double AllowanceCharge::vat_value() const
{
    return round2_half_even(amount * tax_rate.value_or(0.0) / 100.0);
}

// Allowances are held as positive amounts and subtracted here. 3 pieces at 9.99 with an allowance
// of 2.00 and a charge of 1.00 give 29.97 - 2.00 + 1.00 = 28.97.
void LineItem::compute()
{
    total = round2_half_even(quantity * unit_price - amounts(allowances) + amounts(charges));
}

// Works on the stored total, so compute() must have run since the last change. A total of 28.97 at
// 19 gives 5.5043, rounded to 5.50.
double LineItem::vat_amount() const
{
    return round2_half_even(total * tax_rate / 100.0);
}

void Invoice::recompute_totals()
{
    // The lines come first, because both sums below read their totals. Line allowances and charges
    // are already inside those, so only the document's own are added afterwards.
    for (auto& item : items)
        item.compute();
    subtotal = round2_half_even(sum(items, [](auto& item) { return item.total; })
        - amounts(document_allowances) + amounts(document_charges));
    // A document allowance lowers the tax at its own rate. One line of 100.00 and an allowance of
    // 10.00, both at 19, give a subtotal of 90.00, tax of 19.00 - 1.90 = 17.10 and a total of
    // 107.10.
    tax_amount = round2_half_even(sum(items, [](auto& item) { return item.vat_amount(); })
        + taxes(document_charges) - taxes(document_allowances));
    total = round2_half_even(subtotal + tax_amount);
}

Json to_json(const AllowanceCharge& item)
{
    return {{"amount", item.amount}, {"base_amount", number_or_null(item.base_amount)},
        {"percentage", number_or_null(item.percentage)},
        {"tax_category_code", text_or_null(item.tax_category_code)},
        {"tax_rate", number_or_null(item.tax_rate)}, {"reason", text_or_null(item.reason)},
        {"reason_code", text_or_null(item.reason_code)}};
}

Json to_json(const Invoice& invoice)
{
    return {{"invoice_number", invoice.invoice_number}, {"invoice_date", to_iso(invoice.invoice_date)},
        {"due_date", date_or_null(invoice.due_date)}, {"service_date", date_or_null(invoice.service_date)},
        {"customer", to_json(invoice.customer)}, {"supplier", to_json(invoice.supplier)},
        {"items", to_json(invoice.items)}, {"intro_text", text_or_null(invoice.intro_text)},
        {"payment_text", text_or_null(invoice.payment_text)}, {"subtotal", invoice.subtotal},
        {"tax_amount", invoice.tax_amount}, {"total", invoice.total},
        {"document_allowances", to_json(invoice.document_allowances)},
        {"document_charges", to_json(invoice.document_charges)}};
}

Invoice invoice_from_json(const Json& record)
{
    Invoice invoice{
        .invoice_number = text_at(record, "invoice_number"),
        .invoice_date = required_date(record, "invoice_date"),
        .due_date = parse_date(text_at(record, "due_date")),
        .service_date = parse_date(text_at(record, "service_date")),
        .customer = parties::customer_from_json(get(record, "customer")),
        .supplier = parties::company_from_json(get(record, "supplier")),
        .intro_text = text_at(record, "intro_text"),
        .payment_text = text_at(record, "payment_text"),
        .subtotal = number_at(record, "subtotal"),
        .tax_amount = number_at(record, "tax_amount"),
        .total = number_at(record, "total"),
        .document_allowances = adjustments(record, "document_allowances"),
        .document_charges = adjustments(record, "document_charges"),
    };
    // A line without a tax rate is read as 19, unlike the allowances and charges within it.
    for (const auto& item : list_at(record, "items"))
        invoice.items.push_back({.description = text_at(item, "description"),
            .quantity = number_at(item, "quantity"),
            .unit = text_at(item, "unit"),
            .unit_price = number_at(item, "unit_price"),
            .tax_rate = number_at(item, "tax_rate", 19.0),
            .allowances = adjustments(item, "allowances"),
            .charges = adjustments(item, "charges"),
            .total = number_at(item, "total")});
    return invoice;
}

}
