#pragma once

#include "sales/form/editor_form.h"

#include <array>

// What a cancellation, correction or credit note takes over from the invoice that it names.
namespace orvedo::sales {

// The day or period of the service; a delivery has its own day.
inline constexpr std::array SERVICE_DAYS
    = {&EditorForm::service_date, &EditorForm::service_period_end, &EditorForm::del_date};

bool corrects_another(const EditorForm& form);

// Null documents: none was named, or none is now. What came from the former one goes, what was typed stays.
struct NamedInvoices {
    Json former;
    std::string former_variant; // of the form, when it named that one
    Json now;
    std::string proposed_day; // of the service, as long as none is corrected
};
void follow_named(EditorForm& form, const NamedInvoices& named, bool is_small_business_today);
// The document becomes no correction but an offer or a confirmation: it has its own day, and no money yet.
void forget_corrected(EditorForm& form, const std::string& proposed_day);

}
