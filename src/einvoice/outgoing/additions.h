#pragma once

#include "database/store.h"
#include "sales/form/editor_form.h"
#include "sales/form/party_forms.h"

// A final invoice stays as it is. What only its e-invoice needs can still be entered: the buyer's reference,
// the electronic addresses, whom to ask, and a VAT id where the paper has none. These values are kept beside
// the document and laid over it for every output.
namespace orvedo::einvoice {

// One of the three holds the value in the open document.
struct AdditionField {
    const char* path; // in the document's record
    std::string sales::EditorForm::*in_form = nullptr;
    std::string sales::CompanyForm::*of_seller = nullptr;
    std::string sales::BuyerForm::*of_buyer = nullptr;
};

inline constexpr AdditionField ADDITION_FIELDS[] = {
    {.path = "reference.buyer_reference", .in_form = &sales::EditorForm::buyer_ref},
    {.path = "seller.endpoint_id", .of_seller = &sales::CompanyForm::endpoint_id},
    {.path = "seller.endpoint_scheme", .of_seller = &sales::CompanyForm::endpoint_scheme},
    {.path = "seller.contact_person", .of_seller = &sales::CompanyForm::contact_person},
    {.path = "seller.phone", .of_seller = &sales::CompanyForm::phone},
    {.path = "seller.email", .of_seller = &sales::CompanyForm::email},
    {.path = "buyer.vat_id", .of_buyer = &sales::BuyerForm::vat_id},
    {.path = "buyer.endpoint_id", .of_buyer = &sales::BuyerForm::endpoint_id},
    {.path = "buyer.endpoint_scheme", .of_buyer = &sales::BuyerForm::endpoint_scheme},
    {.path = "buyer.contact_name", .of_buyer = &sales::BuyerForm::contact_name},
    {.path = "buyer.contact_phone", .of_buyer = &sales::BuyerForm::contact_phone},
    {.path = "buyer.contact_email", .of_buyer = &sales::BuyerForm::contact_email},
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
