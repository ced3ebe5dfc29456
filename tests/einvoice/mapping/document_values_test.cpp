#include "einvoice/mapping/document_values.h"

#include "einvoice/mapping/document_mapping.h"
#include "support/invoice_kinds.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {

TEST(DocumentValues, BecomeCodesWhateverWasTyped)
{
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

TEST(DocumentValues, KnowALeitwegIdByItsSchemeFirst)
{
    const std::string written_like_one = "04011000-1234512345-06";
    EXPECT_TRUE(is_leitweg_id(written_like_one, ""));
    EXPECT_FALSE(is_leitweg_id(written_like_one, "0088 - GLN"));
    EXPECT_TRUE(is_leitweg_id("04", "0204 - Leitweg-ID"));
    EXPECT_FALSE(is_leitweg_id("04", ""));
    EXPECT_FALSE(is_leitweg_id("", "0204"));
}

TEST(DocumentMapping, TheCountryAloneIsNoDeliveryAddress)
{
    auto form = test::simple_invoice();
    form.del_country = "DE";
    const auto delivery = [&] { return map_document(test::snapshot_of(form, test::two_parties())).delivery; };
    EXPECT_EQ(delivery().country_code, "");
    form.del_street = "Feldweg";
    EXPECT_EQ(delivery().line1, "Feldweg"); // the check then asks for the town
    EXPECT_EQ(delivery().country_code, "DE");
}

}
