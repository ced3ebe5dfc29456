/*
 * Lays an invoice into an XmlLayout for UBL and has it written. The tables of terms say where
 * values go; values that no table can express are set by hand after the table they correct. The
 * order of calls decides only between siblings of the same name, since the schema sorts the rest
 * when writing.
 */
#include "einvoice/xrechnung/ubl_writer.h"

#include "einvoice/xrechnung/xml_layout.h"
#include "foundation/hash.h"

namespace orvedo::einvoice {

namespace {

void put_line(XmlLayout& xml, const Line& line)
{
    // add makes a new element for each line; at would find the first one again and overwrite it.
    auto& element = xml.add(xml.root(), LINE_TERMS.ubl);
    xml.put(element, LINE_TERMS, line);
    xml.put_each(element, LINE_ALLOWANCE_TERMS, line.allowances);
    xml.put_each(element, LINE_CHARGE_TERMS, line.charges);
    xml.put_each(element, CLASSIFICATION_TERMS, line.classifications);
    xml.put_each(element, ATTRIBUTE_TERMS, line.attributes);
}

// Taken by value, because the content is replaced by its Base64 form and the invoice must stay as
// it is.
void put_document(XmlLayout& xml, SupportingDocument document)
{
    if (document.is_embedded())
        document.content = to_base64(embedded_content(document));
    xml.put(xml.add(xml.root(), DOCUMENT_TERMS.ubl), DOCUMENT_TERMS, document);
}

}

std::string write_ubl(const EInvoice& invoice, const SchemaOrder& order)
{
    XmlLayout xml({Syntax::UBL, Profile::en16931, invoice.currency});
    auto& root = xml.root();
    xml.put(root, INVOICE_TERMS, invoice);
    if (!invoice.note.empty() && !invoice.note_subject.empty())
        xml.set(root, "cbc:Note", "#" + invoice.note_subject + "#" + invoice.note);
    for (const auto& note : invoice.further_notes)
        xml.add(root, "cbc:Note").text = note;
    // The schema demands a number of the order; "NA" says that only the seller's own is known.
    if (invoice.purchase_order.empty() && !invoice.sales_order.empty())
        xml.set(root, "cac:OrderReference/cbc:ID", "NA");

    // put_at leaves out a group with nothing in it, so an invoice without a payee gets no empty
    // element.
    xml.put_at(root, SELLER_TERMS, invoice.seller);
    xml.put_at(root, BUYER_TERMS, invoice.buyer);
    xml.put_at(root, PAYEE_TERMS, invoice.payee);
    xml.put_at(root, TAX_REPRESENTATIVE_TERMS, invoice.tax_representative);
    xml.put_at(root, DELIVERY_TERMS, invoice.delivery);
    xml.put_at(root, PAYMENT_TERMS, invoice.payment);
    xml.put_each(root, PRECEDING_INVOICE_TERMS, invoice.preceding_invoices);
    for (const auto& document : invoice.documents)
        put_document(xml, document);
    xml.put_each(root, ALLOWANCE_TERMS, invoice.allowances);
    xml.put_each(root, CHARGE_TERMS, invoice.charges);
    xml.put(root, TOTALS_TERMS, invoice.totals);
    // Must follow the totals: XmlLayout gives UBL amounts the invoice's currency, and this
    // replaces it on the second tax total.
    if (invoice.totals.vat_in_accounting_currency)
        xml.set(root, "cac:TaxTotal[2]/cbc:TaxAmount/@currencyID", invoice.accounting_currency);
    xml.put_each(root, VAT_ROW_TERMS, invoice.vat_rows);
    for (const auto& line : invoice.lines)
        put_line(xml, line);
    return xml.write(order);
}

}
