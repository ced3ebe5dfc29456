#pragma once

#include "sales/form/editor_form.h"

// What a cancellation, correction or credit note takes over from the invoice that it names.
namespace orvedo::sales {

bool corrects_another(const EditorForm& form);

// Null documents: none was named, or none is now. What came from the former one goes, what was typed stays.
struct NamedInvoices {
    Json former;
    std::string former_variant; // of the form, when it named that one
    Json now;
    std::string proposed_day; // of the service, as long as none is corrected
};
void follow_named(EditorForm& form, const NamedInvoices& named, bool is_small_business_today);

}
