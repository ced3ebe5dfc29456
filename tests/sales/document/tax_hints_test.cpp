/*
 * Checks which VAT category code vat_category_of picks when an item's own code, its rate and the
 * document around it point different ways. One table pairs small JSON documents with items, and a
 * loop compares the code for each pair. The rows share only constant documents, so their order
 * does not matter.
 */
#include "sales/document/tax_hints.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(VatCategory, FollowsWhatTheDocumentSays)
{
    const Json reverse_charge = {{"texts", {{"reverse_charge_note", "§ 13b"}}}};
    const Json exported = {{"texts", {{"export_note", "Ausfuhr"}}}};
    const Json to_austria = {{"texts", {{"export_note", "Ausfuhr"}}}, {"buyer", {{"country_code", "AT"}}},
        {"delivery", {{"country_code", "DE"}}}};
    // A copy of to_austria in which only the place of delivery moves, to CH. The buyer stays in
    // AT, yet the expected code turns from K to G.
    auto by_way_of_austria = to_austria;
    by_way_of_austria["delivery"] = {{"city", "Basel"}, {"country_code", "CH"}};
    const Json small_business = {{"seller", {{"small_business", true}}}};
    // The document's note only recasts S at 0: under reverse_charge that becomes AE, while S at 19
    // and Z keep their codes. small_business goes further and turns S at 19 into E, but leaves AE.
    const struct {
        Json document;
        Json item;
        const char* category;
    } cases[] = {
        {reverse_charge, {{"tax_category_code", "S"}, {"tax_rate", 0}}, "AE"},
        {reverse_charge, {{"tax_category", "S"}, {"tax_rate", "0"}}, "AE"}, // a discount of older documents
        {reverse_charge, {{"tax_category_code", "S"}, {"tax_rate", 19}}, "S"},
        {reverse_charge, {{"tax_category_code", "Z"}, {"tax_rate", 0}}, "Z"},
        {reverse_charge, {{"tax_rate", 0}, {"exempt_reason", "§ 4 Nr. 21 UStG"}}, "E"},
        {exported, {{"tax_category_code", "S"}, {"tax_rate", 0}}, "G"},
        {to_austria, {{"tax_category_code", "S"}, {"tax_rate", 0}}, "K"},
        {to_austria, {{"tax_category_code", "G"}, {"tax_rate", 0}}, "G"},
        {by_way_of_austria, {{"tax_category_code", "S"}, {"tax_rate", 0}}, "G"},
        {small_business, {{"tax_category_code", "Z"}, {"tax_rate", 0}}, "E"},
        {small_business, {{"tax_category_code", "S"}, {"tax_rate", 19}}, "E"},
        {small_business, {{"tax_category_code", "AE"}, {"tax_rate", 0}}, "AE"},
        {Json::object(), {{"tax_rate", 0}}, "S"},
    };
    for (const auto& [document, item, category] : cases)
        EXPECT_EQ(vat_category_of(item, document), category) << document << item;
}

}
