/*
 * Checks how a VAT id gets its country prefix and how free text becomes a two-letter country code,
 * with nothing returned for text that names no known country.
 */
#include "parties/countries.h"

#include <gtest/gtest.h>

namespace orvedo::parties {
namespace {

TEST(VatId, CompletesOnlyGermanVatIds)
{
    EXPECT_EQ(complete_vat_id("123456789"), "DE123456789");
    EXPECT_EQ(complete_vat_id("de 123456789"), "DE123456789");
    // With the prefix already attached, the id keeps its lower case; only the spaced form is
    // rewritten.
    EXPECT_EQ(complete_vat_id("de123456789"), "de123456789");
    EXPECT_EQ(complete_vat_id("123456789", "NL"), "123456789");
}

TEST(CountryCode, ReadsCodesAndNames)
{
    struct {
        const char* text;
        std::optional<std::string> code;
    } cases[] = {{"Österreich", "AT"}, {" at ", "AT"}, {"ES", "ES"}, {"GERMANY", "DE"}, {"D", "DE"},
        {"Spanien", "ES"}, {"CHE", "CH"}, {"Bayern", {}}, {"", {}}};
    for (const auto& [text, code] : cases)
        EXPECT_EQ(country_code_of(text), code) << text;
}

}
}
