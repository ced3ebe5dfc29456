#pragma once

#include "sales/document/invoice_calculator.h"
#include "sales/worth/settlement.h"
#include "ui/einvoice/cards/form_record.h"

namespace orvedo::ui {

// What the invoice comes to, as far as it is typed. No snapshot is built for it.
struct FormTotals {
    sales::CalculatorTotals sums;
    sales::Settlement settlement; // with the down payments
};

FormTotals total_up(const FormRecord& record);

}
