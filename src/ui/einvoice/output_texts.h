#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/outgoing/output_run.h"
#include "ui/widgets/dialogs/findings_dialog.h"

namespace orvedo::ui {

// Why there is no file: the verdict, and the first findings of each kind.
FindingsReport build_failure_report(const einvoice::OutputResult& result);
// Why there is no file, where no list of findings says more.
struct FailureMessage {
    std::string title;
    std::string text;
    bool says_all = false; // also beside findings
};
FailureMessage failure_message(const einvoice::OutputResult& result);
// The lines of the message after success.
std::string xrechnung_success(const einvoice::OutputResult& result, einvoice::Syntax syntax);
std::string zugferd_success(const einvoice::OutputResult& result, const std::string& wanted_profile);
// For support, without anything that the invoice says.
std::string diagnosis_text(const einvoice::OutputResult& result);

}
