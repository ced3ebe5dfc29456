#pragma once

#include "ui/einvoice/cards/form_choices.h"

#include <string>

class QWidget;

// What the e-invoice form's buttons do that write a file of the open invoice: they ask what has to be asked,
// show that something is going on, and tell what came of it.
namespace orvedo::ui {

class AppContext;

void write_xrechnung_file(AppContext& app, QWidget* window, const FormChoices& choices);
void write_zugferd_xml_file(AppContext& app, QWidget* window, const std::string& profile);
void write_zugferd_pdf_file(AppContext& app, QWidget* window, const std::string& profile);

}
