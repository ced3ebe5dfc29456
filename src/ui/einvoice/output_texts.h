#pragma once

#include "einvoice/outgoing/output_run.h"
#include "ui/widgets/dialogs/findings_dialog.h"

namespace orvedo::ui {

// Why there is no file: the verdict, and the first findings of each kind.
FindingsReport build_failure_report(const einvoice::OutputResult& result);
// The lines of the message after success.
std::string success_text(const einvoice::OutputResult& result, const einvoice::OutputFormat& format);
// For support, without anything that the invoice says.
std::string diagnosis_text(const einvoice::OutputResult& result);

}
