#include "einvoice/incoming/reader.h"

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
            if (auto& preceding = invoice.preceding_invoices; syntax == Syntax::CII && preceding.size() > 1)
                preceding = {preceding.back()}; // there is room for one
            invoice.payment_terms = trimmed(invoice.payment_terms);
            const auto read = read_invoice(parse_xml(written.xml));
            EXPECT_EQ(Json::diff(to_json(invoice), to_json(read.invoice)), Json::array())
                << kind.name << " in " << to_text(syntax);
        }
}

}
