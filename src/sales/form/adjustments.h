#pragma once

#include "sales/document/invoice_calculator.h"
#include "sales/form/editor_form.h"

// Allowances and charges of the whole document. The form holds each as one entry, as it was typed; a document
// holds amounts at one tax rate each. These functions lead from one to the other.
namespace orvedo::sales {

// What an item may carry besides its numbers.
inline constexpr const char* PART_OF = "part_of"; // the entry whose percentage it shares with others
inline constexpr const char* UNREADABLE_AMOUNT = "unreadable_amount"; // typed, but no number: that counts 0
inline constexpr const char* UNREADABLE_PERCENT = "unreadable_percent";
void copy_marks(Json& item, const Json& source);

struct DocumentAdjustments {
    Json allowances = Json::array();
    Json charges = Json::array();
};

// As the document has them. A percentage is taken from the positions of each tax rate by itself: at one rate
// alone it would move tax that belongs to the others.
DocumentAdjustments document_adjustments(const EditorForm& form);
// What the form comes to now, down payments aside.
CalculatorTotals form_totals(const EditorForm& form);

// The entries for the items of a stored document. Those of a document that cannot be changed keep their
// amounts.
Json adjustment_entries(const Json& items, const char* type, bool can_edit);

// Entries with an amount and a percentage keep the amount, also when the draft is opened again: the reason
// then names the percentage.
void keep_amounts(Json& items);

// For a cancellation, which has to come to the same as the invoice that it cancels. Older versions took a
// percentage from one VAT rate alone: the amounts stay as they were printed where a copy would come to
// another total. True when the form has changed.
bool keep_printed_adjustments(EditorForm& form, const Json& cancelled);

// Tax category and rate that an entry starts with: those of the first position that has a rate.
struct TaxChoice {
    std::string category = "S";
    double rate = 19.0;
};
TaxChoice usual_tax(std::span<const PositionRow> positions);

}
