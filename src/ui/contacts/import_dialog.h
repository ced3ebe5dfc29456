#pragma once

#include "parties/contact_import.h"

class QString;
class QWidget;

namespace orvedo::ui {

// Shows what would come out of the file, lets the user choose what happens to known contacts, and imports.
// Nothing when he cancels. The label is the menu entry that he chose.
std::optional<parties::ContactImportResult> import_contacts(QWidget* parent,
    const parties::ContactsImportService& service, const parties::ContactImportRequest& request,
    const QString& variant_label);

}
