/*
 * Builds the starting values of an older invoice form and copies a chosen customer into them.
 * `default_legacy_inputs` comes first, since `apply_buyer` only overwrites the fields for which
 * the customer has a value.
 */
#include "pdf/render/legacy_inputs.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/identity.h"

namespace orvedo::pdf {

namespace {

constexpr int DAYS_TO_PAY = 14;

constexpr const char* SHIPPED_LOGOS[] = {"static/Logo.jpg", "static/Logo.png", "themes/current/logo.png"};

// The order of this table decides between two names for one field, not their order in the record:
// with zip "10115" and plz "20095" the field ends as "20095".
constexpr std::pair<const char*, std::string LegacyInputs::*> BUYER_KEYS[] = {
    {"name", &LegacyInputs::buyer_name},
    {"street", &LegacyInputs::buyer_street},
    {"address", &LegacyInputs::buyer_street},
    {"zip", &LegacyInputs::buyer_zip},
    {"plz", &LegacyInputs::buyer_zip},
    {"city", &LegacyInputs::buyer_city},
    {"ort", &LegacyInputs::buyer_city},
    {"country", &LegacyInputs::buyer_country},
    {"country_code", &LegacyInputs::buyer_country},
    {"vat_id", &LegacyInputs::buyer_vat_id},
    {"ust_id", &LegacyInputs::buyer_vat_id},
};

std::filesystem::path default_logo(const std::filesystem::path& configured)
{
    std::error_code error;
    if (std::filesystem::is_regular_file(configured, error))
        return configured;
    for (const auto* logo : SHIPPED_LOGOS)
        if (const auto path = get_resource_path(logo); std::filesystem::is_regular_file(path, error))
            return path;
    // With no logo found, the configured path is returned although no file stands there, so
    // callers must be ready for that.
    return configured;
}

}

LegacyInputs default_legacy_inputs(const Json& config)
{
    LegacyInputs inputs;
    inputs.invoice_date = inputs.service_date = to_iso(today());
    inputs.due_date = to_iso(add_days(today(), DAYS_TO_PAY));
    inputs.save_path = platform::home_folder() / "Downloads";
    inputs.logo_path = default_logo(to_path(text_at(config, "firma.logo_path")));
    return inputs;
}

void apply_buyer(LegacyInputs& inputs, const Json& buyer)
{
    // A missing key leaves its field alone: the country stays "DE" when none is given, and a
    // second customer keeps what the first one left in such fields.
    for (const auto& [key, field] : BUYER_KEYS)
        if (!is_missing(buyer, key))
            inputs.*field = text_at(buyer, key);
}

}
