#pragma once

// Called by nothing yet: the program keeps documents by `sales/store/sales_repository.h`.

#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"

#include <optional>
#include <string>
#include <vector>

// The invoice of the first program generation. A text that is absent is empty; as JSON it is null.
namespace orvedo::sales::legacy {

// An allowance or a charge, of a line or of the whole invoice. Only `amount` counts in totals.
struct AllowanceCharge {
    double amount = 0.0;
    std::optional<double> base_amount;
    std::optional<double> percentage;
    std::string tax_category_code = "S";
    std::optional<double> tax_rate = 19.0;
    std::string reason;
    std::string reason_code;

    double vat_value() const;
};

struct LineItem {
    std::string description;
    double quantity = 0.0;
    std::string unit;
    double unit_price = 0.0;
    double tax_rate = 19.0;
    std::vector<AllowanceCharge> allowances;
    std::vector<AllowanceCharge> charges;
    double total = 0.0; // net, set by compute()

    void compute();
    double vat_amount() const;
};

struct Invoice {
    std::string invoice_number;
    Date invoice_date{};
    std::optional<Date> due_date;
    std::optional<Date> service_date;
    parties::Customer customer;
    parties::Company supplier;
    std::vector<LineItem> items;
    std::string intro_text;
    std::string payment_text;
    double subtotal = 0.0;
    double tax_amount = 0.0;
    double total = 0.0;
    std::vector<AllowanceCharge> document_allowances;
    std::vector<AllowanceCharge> document_charges;

    // Tax is rounded for each line, allowance and charge before it is summed.
    void recompute_totals();
};

Json to_json(const AllowanceCharge& item);
Json to_json(const Invoice& invoice);
Invoice invoice_from_json(const Json& record);

}
