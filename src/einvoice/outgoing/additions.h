#pragma once

#include "database/store.h"
#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

// A final invoice stays as it is. What only its e-invoice needs can still be entered: the buyer's reference,
// the electronic addresses, whom to ask, and a VAT id where the paper has none. These values are kept beside
// the document and laid over it for every output.
namespace orvedo::einvoice {

// One of the three holds the value in the open document.
struct AdditionField {
    std::string_view term;
    const char* path; // in the document's record
    std::string sales::EditorForm::*in_form = nullptr;
    std::string parties::Company::*of_seller = nullptr;
    std::string parties::Customer::*of_buyer = nullptr;
    bool while_empty = false; // what the paper says stays
};

inline constexpr AdditionField ADDITION_FIELDS[] = {
    {.term = "BT-10", .path = "reference.buyer_reference", .in_form = &sales::EditorForm::buyer_ref},
    {.term = "BT-34", .path = "seller.endpoint_id", .of_seller = &parties::Company::endpoint_id},
    {.term = "BT-34-1", .path = "seller.endpoint_scheme", .of_seller = &parties::Company::endpoint_scheme},
    {.term = "BT-41", .path = "seller.contact_person", .of_seller = &parties::Company::contact_person},
    {.term = "BT-42", .path = "seller.phone", .of_seller = &parties::Company::phone},
    {.term = "BT-43", .path = "seller.email", .of_seller = &parties::Company::email},
    {.term = "BT-48", .path = "buyer.vat_id", .of_buyer = &parties::Customer::vat_id, .while_empty = true},
    {.term = "BT-49", .path = "buyer.endpoint_id", .of_buyer = &parties::Customer::endpoint_id},
    {.term = "BT-49-1", .path = "buyer.endpoint_scheme", .of_buyer = &parties::Customer::endpoint_scheme},
    {.term = "BT-56", .path = "buyer.contact_name", .of_buyer = &parties::Customer::contact_name},
    {.term = "BT-57", .path = "buyer.contact_phone", .of_buyer = &parties::Customer::contact_phone},
    {.term = "BT-58", .path = "buyer.contact_email", .of_buyer = &parties::Customer::contact_email},
};

// The values by their paths; an empty record changes nothing.
Json additions_of(const sales::EditorForm& form, const sales::PartyForms& parties);
void lay_over(const Json& additions, sales::EditorForm& form, sales::PartyForms& parties);
Json with_additions(Json document, const Json& additions);

// By the invoice's number.
class EInvoiceAdditions {
public:
    explicit EInvoiceAdditions(const database::SQLiteStore& store) : store_(store) { }

    Json load(const std::string& document_number) const;
    // Leaves a row in the audit trail that names the changed fields.
    void save(const std::string& document_number, const Json& additions);

private:
    const database::SQLiteStore& store_;
};

}
