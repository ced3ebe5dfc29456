/*
 * Sends each sample invoice through map_document(), the generator, parse_xml() and read_invoice()
 * and expects the mapped data back, then reads a hand-written text with other spellings of dates,
 * amounts and addresses.
 */
#include "einvoice/incoming/reader.h"

#include "einvoice/incoming/vendor_data.h"
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/xrechnung/generator.h"
#include "foundation/text.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {

TEST(InvoiceReader, ReadsBackWhatWasWritten)
{
    const test::TemporaryAppData data;
    if (!test::install_official_bundle())
        GTEST_SKIP() << "The standards data is absent";
    const XRechnungGenerator generator;
    for (const auto& kind : test::invoice_kinds())
        for (const auto syntax : SYNTAXES) {
            auto invoice = map_document(test::snapshot_of(kind));
            const auto written = generator.generate(invoice, syntax);
            if (written.xml.empty())
                continue; // a credit note has one syntax only
            // CII returns the last reference only: of A and B, just B is expected.
            if (auto& preceding = invoice.preceding_invoices; syntax == Syntax::CII && preceding.size() > 1)
                preceding = {preceding.back()}; // there is room for one
            // Outer whitespace is lost on the way, so it is trimmed here, after generate() has had
            // the text as mapped.
            invoice.payment_terms = trimmed(invoice.payment_terms);
            const auto read = read_invoice(parse_xml(written.xml));
            // Json::diff() yields a patch, so a failure prints the paths that differ.
            EXPECT_EQ(Json::diff(to_json(invoice), to_json(read.invoice)), Json::array())
                << kind.name << " in " << to_text(syntax);
        }
}

TEST(InvoiceReader, ReadsWhatOthersWriteDifferently)
{
    // No namespaces here. The zone is cut off without moving the day, 119,50 is read with a
    // decimal comma, and the separate house number must reach the vendor data.
    const auto received = read_invoice(parse_xml(
        "<Invoice><IssueDate>2026-01-31+01:00</IssueDate><DueDate>2026-02-14Z</DueDate>"
        "<AccountingSupplierParty><Party><PostalAddress><StreetName>Hauptstraße</StreetName>"
        "<BuildingNumber>7</BuildingNumber></PostalAddress></Party></AccountingSupplierParty>"
        "<LegalMonetaryTotal><PayableAmount>119,50</PayableAmount></LegalMonetaryTotal></Invoice>"));
    EXPECT_EQ(received.invoice.issue_date, "2026-01-31");
    EXPECT_EQ(received.invoice.due_date, "2026-02-14");
    EXPECT_EQ(received.invoice.totals.due, Decimal::parse("119.50"));
    EXPECT_EQ(vendor_of(received).house_no, "7");
}

}
