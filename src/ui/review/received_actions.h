#pragma once

#include "ui/review/received_document.h"

class QWidget;

// What a user decides about a received e-invoice, and what he opens of it. Each function tells him when it
// could not be done.
namespace orvedo::ui {

class AppContext;

void release_for_finance(AppContext& app, QWidget* window, const ReceivedDocument& document);
void reject_for_finance(AppContext& app, QWidget* window, const ReceivedDocument& document);

// The vendor that is assigned to the document, in "Kontakte".
void open_vendor(AppContext& app, const ReceivedDocument& document);
// The seller as a new vendor, in the dialog of "Kontakte".
void take_over_vendor(AppContext& app, const ReceivedDocument& document);

// Some browsers open XML and run the scripts in it: such a file is only shown in its folder.
void open_foreign_xml(AppContext& app, const std::filesystem::path& xml, QWidget* window);

}
