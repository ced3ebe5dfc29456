#pragma once

#include "database/store.h"
#include "einvoice/bundles/syntax.h"
#include "einvoice/model/einvoice.h"
#include "foundation/files/xml.h"

namespace orvedo::einvoice {

// What a received file says, whether or not it is valid.
struct ReceivedInvoice {
    EInvoice invoice; // embedded files are named but not unpacked
    Syntax syntax = Syntax::CII;
    bool gives_back = false; // a credit note: its positive amounts are paid back
    bool is_own_sale = false; // the customer has written it for the user, who gets the money
    // Of the seller, beside the terms of the standard.
    std::string bank_name;
    std::string department;
    std::string house_no; // where it does not stand behind the street

    // Whom the user pays, or who pays him.
    const Party& other_side() const;
    // As the books see it: below zero when money comes in.
    Number booked(const Number& amount) const;
};

// Walks the table of terms the other way. Values that make no sense, such as a date of no calendar, stay
// empty. Throws XmlError for XML that is no invoice.
ReceivedInvoice read_invoice(const XmlDocument& document);
// The same with regard to the user's own companies: where the seller is one of them, it is an own sale.
ReceivedInvoice read_invoice(const XmlDocument& document, const database::SQLiteStore& store);
// The same for a file from outside; throws ForeignXmlError with the German message.
ReceivedInvoice read_invoice_file(const std::filesystem::path& path, const database::SQLiteStore& store);

}
