#pragma once

#include "einvoice/outgoing/output_run.h"
#include "sales/document/position_row.h"
#include "ui/einvoice/cards/form_choices.h"

#include <span>

class QWidget;

namespace orvedo::ui {

einvoice::OutputFormat format_of(const FormChoices& choices, einvoice::OutputKind kind);

// What our own checks object to, by the rules of the chosen profile.
einvoice::Findings check_document(const Json& document, const FormChoices& choices);

// Discounts and surcharges of positions that do not say what they are for.
einvoice::Findings check_reasons(std::span<const sales::PositionRow> positions);

// Support can have each XRechnung judged by the official validator too, without a file at the end. Nothing
// while that is switched off.
einvoice::Findings run_final_check(QWidget* window, const Json& document, const FormChoices& choices);

// Which position a finding is about, counted from 0; -1 when it is about none.
int position_of(const einvoice::Finding& finding);

}
