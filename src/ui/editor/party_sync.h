#pragma once

#include <QStringList>

namespace orvedo::ui {

class DocumentEditor;

inline constexpr const char* NO_CUSTOMER = "Kein Kunde";

QStringList customer_names(const DocumentEditor& editor);
QStringList company_names(const DocumentEditor& editor);

// The user's choice in the editor: that record becomes the document's buyer or seller.
void select_customer(DocumentEditor& editor, const QString& name);
// False when no stored customer has that number.
bool select_customer_by_number(DocumentEditor& editor, const std::string& number);
void select_company(DocumentEditor& editor, const QString& name);
// Lets the user search all customers.
void pick_customer(DocumentEditor& editor);
// Shows the companies where they are kept.
void edit_company(DocumentEditor& editor);

}
