/*
 * Works out which VAT category counts for an item of a document and which catalogue text explains
 * it. vat_category_of weighs the small-business flag, the item's own rate and category, its own
 * reason and at last the document's sentences, where the country of delivery tells K from G.
 * export_hint asks it for every line. Nothing here changes the document.
 */
#include "sales/document/tax_hints.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <array>

namespace orvedo::sales {

namespace {

constexpr std::string_view EU_COUNTRIES[] = {"AT", "BE", "BG", "CY", "CZ", "DE", "DK", "EE", "ES", "FI", "FR",
    "GR", "HR", "HU", "IE", "IT", "LT", "LU", "LV", "MT", "NL", "PL", "PT", "RO", "SE", "SI", "SK"};

// A small business has no VAT to leave out: what it sells is exempt, unless its category says more.
constexpr std::string_view WITHOUT_VAT[] = {"E", "AE", "K", "G", "O"};

// The first sentence found decides: reverse charge goes before export, export before small
// business. Without any of them the item stays "S".
std::string category_of_sentence(const Json& document)
{
    const auto has = [&](const char* path) { return !trimmed_at(document, path).empty(); };
    if (has("texts.reverse_charge_note"))
        return "AE";
    if (has("texts.export_note"))
        return goes_to_other_eu_country(document) ? "K" : "G";
    return has("texts.small_business_note") ? "E" : "S";
}

}

bool is_other_eu_country(std::string_view country_code)
{
    const auto country = to_upper(trimmed(country_code));
    return country != "DE" && std::ranges::count(EU_COUNTRIES, country) > 0;
}

std::string country_of_delivery(const Json& document)
{
    // Every document has a country of delivery: alone it is no address.
    const auto& delivery = object_at(document, "delivery");
    // complete_delivery fills in "DE" where the code is missing, so without this check a buyer in
    // "AT" with no delivery address would count as German.
    const bool has_address = !first_text(delivery, {"street", "postcode", "city"}).empty();
    return has_address ? text_at(delivery, "country_code") : text_at(document, "buyer.country_code");
}

bool goes_to_other_eu_country(const Json& document)
{
    return is_other_eu_country(country_of_delivery(document));
}

// One yes in any of the three places is enough; a no in another does not outweigh it.
bool is_small_business(const Json& document)
{
    return std::ranges::any_of(
        std::array{"seller.small_business", "seller.tax_meta.small_business", "invoice.small_business"},
        [&](const char* path) { return stored_flag(get_path(document, path)); });
}

bool is_free_of_vat(const Json& document)
{
    // A tax total that is missing or cannot be read counts as 0.
    return is_small_business(document)
        && stored_number(get_path(document, "amounts.tax_total")).value_or(Decimal()).is_zero();
}

bool is_taxed(const Json& item)
{
    return std::ranges::any_of(std::array{"tax_rate", "vat_rate", "vatrate"},
        [&](const char* key) { return !stored_number(get(item, key)).value_or(Decimal()).is_zero(); });
}

std::string vat_category_of(const Json& item, const Json& document)
{
    const auto category = to_upper(trimmed(
        first_text(item, {"tax_category_code", "vat_category_code", "vat_category", "tax_category"})));
    if (is_small_business(document))
        return std::ranges::count(WITHOUT_VAT, category) > 0 ? category : "E";
    // A rate above 0 or a category other than "S" speaks for itself. What goes on from here is "S"
    // or blank at 0 %: with an export note and a delivery to "FR" it becomes "K", while the same
    // line at 19 % ends here as "S".
    if (is_taxed(item) || (!category.empty() && category != "S"))
        return text_or(category, "S");
    const bool has_own_reason
        = !trimmed(first_text(item, {"vat_exempt_reason_text", "exempt_reason", "vat_exemption_reason"}))
               .empty();
    return has_own_reason ? "E" : category_of_sentence(document);
}

std::string_view reverse_charge_hint(std::string_view country_code)
{
    const auto country = to_upper(trimmed(country_code));
    if (country.empty() || country == "DE")
        return "HINT_REVERSE_CHARGE_DEFAULT";
    return is_other_eu_country(country) ? "HINT_REVERSE_CHARGE_EU" : "HINT_REVERSE_CHARGE_ABROAD";
}

std::string_view export_hint(const Json& document)
{
    const auto has = [&](std::string_view category) {
        return std::ranges::any_of(list_at(document, "lines"),
            [&](const Json& line) { return vat_category_of(line, document) == category; });
    };
    // Lines of both kinds, or no lines at all, get the general export text.
    return has("K") && !has("G") ? "HINT_INTRA_COMMUNITY" : "HINT_EXPORT_DEFAULT";
}

}
