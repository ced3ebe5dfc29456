#pragma once

// Called by nothing yet: the program writes XML by `einvoice/xrechnung/generator.h`.

#include "einvoice/xrechnung/invoice_plan.h"

#include <string_view>

// For those who write a plan by hand.
namespace orvedo::einvoice {

// What keeps the plan from being run; empty for a sound one.
std::vector<std::string> validate(const InvoicePlan& plan);
// The first one in the order of the document; null when there is none.
const PlanElement* get_element_by_qname(const InvoicePlan& plan, std::string_view qname);
// To begin with.
InvoicePlan create_minimal_plan();

}
