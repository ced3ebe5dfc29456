#pragma once

#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

#include <string>
#include <vector>

namespace orvedo::ui {

// The open document as the e-invoice form shows it. Some fields of the form stand for several values of the
// document, or name one by its code.
struct FormRecord {
    sales::EditorForm form;
    sales::PartyForms parties;

    std::string type_code; // follows from the kind of invoice
    std::string payment_code;
    std::string seller_street; // with the house number, as the next two
    std::string buyer_street;
    std::string delivery_street;
    std::string buyer_mail; // of the contact where he has one, as in the e-invoice
    // Where a new one goes.
    std::string parties::Customer::*buyer_mail_source = &parties::Customer::email;

    bool operator==(const FormRecord&) const = default;
};

FormRecord make_record(sales::EditorForm form, sales::PartyForms parties);
// Brings what the user typed into these fields into the document's values. A field whose text is as it was
// leaves them alone.
void settle(FormRecord& record);

// The kinds that the invoice can become by their code. A cancellation remains one.
std::vector<std::string> type_codes(const sales::EditorForm& form);

}
