/*
 * Turns an EInvoice into CII XML, with more content the higher the profile. write_cii fills one
 * XmlLayout from term tables and hands it to the helpers for parties, VAT rows, documents and
 * lines, which add to the same root. The schema order is passed in only at the final write. The
 * comparisons rely on Profile being declared in ascending order, from minimum upwards.
 */
#include "einvoice/xrechnung/cii_writer.h"

#include "einvoice/xrechnung/xml_layout.h"
#include "foundation/hash.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

// UBL and CII name the event that makes the tax due by codes of different lists.
std::string_view tax_point_code(std::string_view code)
{
    // Code 35 becomes 29; a code not listed here, an empty one included, passes unchanged.
    constexpr std::pair<std::string_view, std::string_view> CODES[]
        = {{"3", "5"}, {"35", "29"}, {"432", "72"}};
    for (const auto& [of_ubl, of_cii] : CODES)
        if (code == of_ubl)
            return of_cii;
    return code;
}

void put_vat_rows(XmlLayout& xml, const EInvoice& invoice, Profile profile)
{
    for (const auto& row : invoice.vat_rows) {
        auto& element = xml.add(xml.root(), VAT_ROW_TERMS.cii);
        xml.put(element, VAT_ROW_TERMS, row);
        // Date and code belong to the invoice, not to the row, so two VAT rows both get the same
        // values. The date is written from en16931 on, the code in each profile that has VAT rows.
        if (profile >= Profile::en16931)
            xml.set(element, "ram:TaxPointDate/udt:DateString", invoice.tax_point_date, Kind::date);
        xml.set(element, "ram:DueDateTypeCode", tax_point_code(invoice.tax_point_code));
    }
}

void put_line(XmlLayout& xml, const Line& line, Profile profile)
{
    auto& element = xml.add(xml.root(), LINE_TERMS.cii);
    xml.put(element, LINE_TERMS, line);
    xml.put_each(element, LINE_ALLOWANCE_TERMS, line.allowances);
    xml.put_each(element, LINE_CHARGE_TERMS, line.charges);
    // Lower profiles get the line with its allowances and charges, but without classifications and
    // attributes.
    if (profile >= Profile::en16931) {
        xml.put_each(element, CLASSIFICATION_TERMS, line.classifications);
        xml.put_each(element, ATTRIBUTE_TERMS, line.attributes);
    }
}

// Takes the document by value: the content is replaced by its Base64 form in the copy, and the
// invoice keeps its own.
void put_document(XmlLayout& xml, SupportingDocument document)
{
    if (document.is_embedded())
        document.content = to_base64(embedded_content(document));
    xml.put(xml.add(xml.root(), DOCUMENT_TERMS.cii), DOCUMENT_TERMS, document);
}

void put_parties(XmlLayout& xml, const EInvoice& invoice, Profile profile)
{
    auto& root = xml.root();
    xml.put_at(root, SELLER_TERMS, invoice.seller);
    xml.put_at(root, BUYER_TERMS, invoice.buyer);
    // The minimum profile names seller and buyer only.
    if (profile == Profile::minimum)
        return;
    xml.put_at(root, PAYEE_TERMS, invoice.payee);
    xml.put_at(root, TAX_REPRESENTATIVE_TERMS, invoice.tax_representative);
    xml.put_at(root, DELIVERY_TERMS, invoice.delivery);
    xml.put_at(root, PAYMENT_TERMS, invoice.payment);
}

}

std::string write_cii(const EInvoice& invoice, const SchemaOrder& order, Profile profile)
{
    XmlLayout xml({Syntax::CII, profile, invoice.currency});
    auto& root = xml.root();
    xml.put(root, INVOICE_TERMS, invoice, {"BT-7", "BT-8"}); // these two stand in each VAT row
    xml.at(root, "delivery").may_be_empty = true; // the schema demands it
    put_parties(xml, invoice, profile);

    xml.put_at(root, TOTALS_TERMS, invoice.totals);
    if (profile > Profile::minimum) {
        for (const auto& note : invoice.further_notes)
            xml.set(xml.add(root, "document/ram:IncludedNote"), "ram:Content", note);
        // The second TaxTotalAmount is the VAT in the accounting currency, so its currencyID must
        // differ from the invoice currency given to the layout.
        if (invoice.totals.vat_in_accounting_currency)
            xml.set(root,
                "settlement/ram:SpecifiedTradeSettlementHeaderMonetarySummation/ram:TaxTotalAmount[2]/"
                "@currencyID",
                invoice.accounting_currency);
        xml.put_each(root, ALLOWANCE_TERMS, invoice.allowances);
        xml.put_each(root, CHARGE_TERMS, invoice.charges);
        put_vat_rows(xml, invoice, profile);
        // The schema has room for one: the latest.
        const auto& preceding = invoice.preceding_invoices;
        // max_element returns the first of equal maxima, so searching backwards lets the last
        // entry win a tie: with days 1, 3 and 3 the third is taken. An empty list gives rend and
        // nothing is written.
        const auto latest = std::max_element(preceding.rbegin(), preceding.rend(),
            [](const auto& a, const auto& b) { return a.issue_date < b.issue_date; });
        if (latest != preceding.rend())
            xml.put_at(root, PRECEDING_INVOICE_TERMS, *latest);
    }
    // Supporting documents start at en16931, invoice lines already at basic; profiles below that
    // carry totals without lines.
    if (profile >= Profile::en16931)
        for (const auto& document : invoice.documents)
            put_document(xml, document);
    if (profile >= Profile::basic)
        for (const auto& line : invoice.lines)
            put_line(xml, line, profile);
    return xml.write(order);
}

}
