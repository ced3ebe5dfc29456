#pragma once

#include "sales/form/editor_form.h"
#include "sales/worth/settlement.h"

namespace orvedo::sales {

enum class PrepaymentField { init, net, tax, gross, tax_rate };

// Computes the amounts that follow from the field just edited.
void synchronize_amounts(PrepaymentRow& row, PrepaymentField edited);

// The stored form of a row. Amounts are positive.
Json prepayment_entry(const PrepaymentRow& row, const EditorForm& form);
PrepaymentRow prepayment_from_entry(const Json& entry, const std::string& document_currency);
std::vector<PrepaymentRow> restore_prepayments(const Json& entries, const std::string& document_currency);

// A new row's currency is filled in, so that any row counts.
bool has_any_prepayments(const EditorForm& form);
double prepayment_sum(const EditorForm& form);
// What is still to be paid of that total, as the document will state it.
Settlement settlement_of(const EditorForm& form, double total_gross);

}
