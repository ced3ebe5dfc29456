#pragma once

// Called by nothing yet: new documents begin with `new_form` of `sales/form/form_presets.h`.

#include "foundation/json.h"

#include <filesystem>
#include <string>

namespace orvedo::pdf {

// What the older invoice road and the default export folder take where no document editor gives a value.
struct LegacyInputs {
    std::string invoice_number;
    std::string customer_number;
    std::string invoice_date; // today
    std::string service_date; // today
    std::string due_date; // in two weeks
    std::string reference;
    std::string buyer_name;
    std::string buyer_street;
    std::string buyer_zip;
    std::string buyer_city;
    std::string buyer_country = "DE";
    std::string buyer_vat_id;
    std::string intro_text;
    std::string payment_text;
    std::string attachments;
    std::filesystem::path save_path; // the user's downloads
    std::filesystem::path logo_path;
};

// `config` is the older configuration record; its `firma.logo_path` wins when that file exists.
LegacyInputs default_legacy_inputs(const Json& config = Json::object());

// Takes over a selected customer; of several names for one value the last one given wins.
void apply_buyer(LegacyInputs& inputs, const Json& buyer);

}
