/*
 * Checks how typed country names become codes and from when on a delivery address counts as given.
 */
#include "einvoice/mapping/document_values.h"

#include "einvoice/mapping/document_mapping.h"
#include "support/invoice_kinds.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {

TEST(DocumentValues, BecomeCodesWhateverWasTyped)
{
    // Unknown text is not dropped but put in capitals, as Bayern shows.
    const struct {
        std::string code;
        const char* expected;
    } cases[] = {
        {country_code("Deutschland"), "DE"},
        {country_code("D"), "DE"},
        {country_code("ch"), "CH"},
        {country_code("Bayern"), "BAYERN"},
    };
    for (const auto& [code, expected] : cases)
        EXPECT_EQ(code, expected);
}

TEST(DocumentMapping, TheCountryAloneIsNoDeliveryAddress)
{
    auto form = test::simple_invoice();
    form.del_country = "DE";
    // Captures the form by reference, so each call maps it as it stands at that moment.
    const auto delivery = [&] { return map_document(test::snapshot_of(form, test::two_parties())).delivery; };
    EXPECT_EQ(delivery().country_code, "");
    form.del_street = "Feldweg";
    EXPECT_EQ(delivery().line1, "Feldweg"); // the check then asks for the town
    EXPECT_EQ(delivery().country_code, "DE");
}

}
