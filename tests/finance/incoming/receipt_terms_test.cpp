/*
 * Checks on bare JSON, without a store, how complete a receipt counts and which file name it is
 * shown by.
 */
#include "finance/incoming/receipt_terms.h"

#include <gtest/gtest.h>

namespace orvedo::finance {
namespace {

TEST(Receipt, IsAsCompleteAsItsData)
{
    using enum MetadataState;
    // Zero and a blank name count as absent, so the second row is missing, while -12.5 counts as
    // an amount. A payment makes a PDF matched, but EINV_XML stays none.
    struct {
        Json document;
        bool has_payment;
        MetadataState state;
    } const cases[] = {
        {{{"source_type", "PDF"}}, false, missing},
        {{{"source_type", "PDF"}, {"amount_gross", 0.0}, {"vendor_name_raw", " "}}, false, missing},
        {{{"source_type", "image"}, {"amount_gross", 12.5}}, false, partial},
        {{{"source_type", "IMAGE"}, {"amount_gross", -12.5}, {"vendor_number", "L-1"}}, false, ready},
        {{{"source_type", "PDF"}}, true, matched},
        {{{"source_type", "EINV_XML"}}, true, none},
    };
    for (const auto& [document, has_payment, state] : cases)
        EXPECT_EQ(metadata_state(document, has_payment), state) << document;
}

TEST(Receipt, IsCalledByTheNameThatTheUserKnows)
{
    EXPECT_EQ(receipt_file_name({{"source_filename", "C:\\Belege\\Rechnung.pdf"}}), "Rechnung.pdf");
    // The name found in the note goes before the second argument.
    EXPECT_EQ(receipt_file_name({{"note", "Import: Rechnung_4711.xml (batch)"}}, "xrechnung.xml"),
        "Rechnung_4711.xml");
    EXPECT_EQ(receipt_file_name({{"note", "bar bezahlt"}}), "—");
}

}
}
