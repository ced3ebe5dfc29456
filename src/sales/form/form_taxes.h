#pragma once

#include "sales/form/editor_form.h"

#include <optional>

// The taxes of positions, discounts and charges, when what they depend on has changed.
namespace orvedo::sales {

// They become those of the entries that say the same in the other form: all of them, or only where there are
// none.
enum class TaxesOf { all, untaxed };
void take_taxes(EditorForm& form, const EditorForm& from, TaxesOf which);
// A small business charges no tax. What it left without has no rate now: the user has to say which.
void change_tax_status(EditorForm& form, bool was_small_business, bool is_small_business);
// That of the invoice which the document corrects. Without one it is the company's of today.
void take_tax_status(EditorForm& form, std::optional<bool> of_corrected, bool is_small_business_today);
// The customer is in another country. What has no VAT because of the former one has no rate now, and neither
// has what had none when a customer in this country had the document (`own`).
void leave_country_taxes(EditorForm& form, const EditorForm& own, bool is_left);

}
