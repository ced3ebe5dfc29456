#pragma once

#include "einvoice/outgoing/output_run.h"

class QWidget;

// What the e-invoice form's buttons do that write a file of the open invoice: they ask what has to be asked,
// show that something is going on, and tell what came of it.
namespace orvedo::ui {

class AppContext;

// How an attempt to write a file ended. The user knows it already.
enum class OutputEnd {
    rules_missing,
    faulty,
    preceding_missing, // a correction has to name its invoice
    no_document,
    no_invoice,
    not_saved,
    attachments_refused,
    no_file_chosen,
    ran, // with a file, or the reason why there is none
};

// Whether rules and programs for this format are there. Otherwise the user learns what is missing, and gets
// the window that helps.
bool can_write_output(AppContext& app, QWidget* window, const einvoice::OutputFormat& format);
// For an invoice that our own check has accepted.
OutputEnd write_output_file(AppContext& app, QWidget* window, const einvoice::OutputFormat& format);

}
