/*
 * Checks that customers and companies survive the way from form to database record or preset and
 * back, and that presets with older keys can still be read. The forms are filled from the field
 * tables, so a field added to a table is tested without further work here. The remaining tests
 * settle which value wins where two sources disagree, as with country and country code or the
 * scheme and shape of a Leitweg-ID.
 */
#include "sales/parties/party_records.h"

#include "foundation/json_access.h"

#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

template <class Form, class Fields>
Form filled(const Fields& fields)
{
    Form form;
    // The key makes each value different, so two swapped fields are noticed, and the umlaut tests
    // text beyond ASCII.
    for (const auto& field : fields)
        form.*field.member = std::string("ä ") + field.key;
    return form;
}

TEST(PartyRecords, KeepEveryFieldOfACustomer)
{
    const auto buyer = filled<parties::Customer>(parties::CUSTOMER_FIELDS);
    auto stored = customer_from_form(buyer);
    stored.id = "7";
    stored.is_deleted = true;
    stored.former.names = "Alt";
    EXPECT_EQ(form_from_customer(stored), buyer) << "no form shows what only the database keeps";
    // Applying an unchanged form must keep the id, the deleted mark and the former names, none of
    // which the form carries.
    EXPECT_EQ(changed_by(buyer, stored), stored);
    EXPECT_EQ(customer_from_preset(customer_preset(buyer, buyer.name)), buyer);
    EXPECT_EQ(customer_from_form(buyer).country_code, buyer.country_code);
}

TEST(PartyRecords, KeepEveryFieldOfACompany)
{
    auto company = filled<parties::Company>(parties::COMPANY_FIELDS);
    company.small_business = true;
    company.logo_path = "assets/logos/Nord.png";
    EXPECT_EQ(form_from_company(company_from_form(company)), company);
    EXPECT_EQ(company_from_form(company).country, company.country_code);
    const auto preset = company_preset(company, "Standard");
    constexpr size_t OTHERS = 4; // the profile's name, `small_business`, `address` and `bank`
    // Fails when a field is not written, or when a further key is added without raising OTHERS.
    EXPECT_EQ(preset.size(), std::size(parties::COMPANY_FIELDS) + OTHERS);
    EXPECT_EQ(company_from_preset(preset), company);
}

TEST(PartyRecords, ReadTheKeysOfOlderPresets)
{
    // Where old and new disagree, vat_id wins over vat, and the nested tax_meta over the
    // small_business beside it.
    const Json record = {{"country", "AT"}, {"vat", "old"}, {"vat_id", "new"}, {"contact_email", "a@b.at"},
        {"small_business", false}, {"tax_meta", {{"small_business", true}}}};
    const auto company = company_from_preset(record);
    EXPECT_EQ(company.country_code, "AT");
    EXPECT_EQ(company.vat_id, "new");
    EXPECT_EQ(company.email, "a@b.at");
    EXPECT_TRUE(company.small_business);
}

TEST(PartyRecords, TrustTheCountryThatSomebodyChose)
{
    // The chosen country comes first in each pair and wins over the code: AT with DE gives AT, and
    // Österreich is turned into AT.
    const std::pair<const char*, const char*> cases[]
        = {{"AT", "DE"}, {"DE", "AT"}, {"AT", ""}, {"Österreich", "DE"}};
    for (const auto& [country, country_code] : cases)
        EXPECT_EQ(
            form_from_customer({.name = "M", .country_code = country_code, .country = country}).country_code,
            "AT");
}

TEST(PartyRecords, OfCustomerFilesKeepTheirKeys)
{
    const auto buyer = filled<parties::Customer>(parties::CUSTOMER_FIELDS);
    const auto record = customer_preset(buyer, buyer.name);
    EXPECT_EQ(record.size(), std::size(parties::CUSTOMER_FIELDS));
    // The preset's key is zip although the field is called postcode; renaming it would cut off
    // existing files.
    EXPECT_EQ(record["zip"], buyer.postcode);
    EXPECT_EQ(customer_from_preset({{"customer_id", "K1"}, {"postcode", "10115"}}).customer_number, "K1");
}

TEST(LeitwegId, IsKnownByItsSchemeFirst)
{
    // A given scheme decides before the shape does: 0088 rejects even this well-shaped number,
    // while 0204 accepts a mere 04.
    const std::string written_like_one = "04011000-1234512345-06";
    EXPECT_TRUE(is_leitweg_id(written_like_one, ""));
    EXPECT_FALSE(is_leitweg_id(written_like_one, "0088 - GLN"));
    EXPECT_TRUE(is_leitweg_id("04", "0204 - Leitweg-ID"));
    EXPECT_FALSE(is_leitweg_id("04", ""));
    EXPECT_FALSE(is_leitweg_id("", "0204"));
}

}
}
