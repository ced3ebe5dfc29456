#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

namespace orvedo::sales {

// Another country of the union than Germany: its companies are known by their VAT id.
bool is_other_eu_country(std::string_view country_code);

// Where the goods go, or the customer has his seat when no place of delivery is named.
std::string country_of_delivery(const Json& document);
bool goes_to_other_eu_country(const Json& document);

// VAT categories of a line: S taxed, Z taxed at 0 %, E exempt, K sold to a company in another country of the
// union, G exported, AE: the recipient owes the tax (reverse charge).
constexpr bool recipient_owes_tax(std::string_view vat_category)
{
    return vat_category == "AE";
}

// Whether a small business charges no tax because it is one, and not because the recipient or another state
// takes it.
constexpr bool small_business_exempts(std::string_view vat_category)
{
    return vat_category == "E" || vat_category == "G" || vat_category == "K";
}

// Whether whoever wrote the document charges no VAT at all (§ 19 UStG).
bool is_small_business(const Json& document);
// The same, unless the document charges VAT nevertheless.
bool is_free_of_vat(const Json& document);
// Whether a position, discount or charge of a document names a rate above 0 %.
bool is_taxed(const Json& item);
// The category that counts for a position, discount or charge of a document. Beside a sentence that says why
// no VAT is charged, "S" at 0 % means what the sentence says; a small business charges none at all.
std::string vat_category_of(const Json& item, const Json& document);

// Which text of the catalogue says that the recipient owes the tax: his country decides by which law.
std::string_view reverse_charge_hint(std::string_view country_code);
// The same for "Export": within the union no goods are exported.
std::string_view export_hint(const Json& document);

}
