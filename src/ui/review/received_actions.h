#pragma once

#include "ui/review/received_document.h"

class QWidget;

// What a user decides about a received e-invoice, and what he opens of it. Each function tells him when it
// could not be done, and owns what it works on: the page may show another document before it ends.
namespace orvedo::ui {

class AppContext;

void release_for_finance(AppContext& app, QWidget* window, ReceivedDocument document);
void reject_for_finance(AppContext& app, QWidget* window, ReceivedDocument document);

// The vendor that is assigned to the document, in "Kontakte".
void open_vendor(AppContext& app, ReceivedDocument document);
// The seller as a new vendor, in the dialog of "Kontakte".
void take_over_vendor(AppContext& app, ReceivedDocument document);

// Some browsers open XML and run the scripts in it: such a file is only shown in its folder.
void open_foreign_xml(AppContext& app, std::filesystem::path xml, QWidget* window);

}
