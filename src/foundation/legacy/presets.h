#pragma once

// Called by nothing yet: the program keeps presets by `sales/form/preset_files.h`.

#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Presets pre-fill a document's form or its positions: one JSON file each. Older files have the layout of the
// form, newer ones that of the document; reading turns both into the second.
namespace orvedo {

class PresetManager {
public:
    // The folder for invoices when none is given.
    explicit PresetManager(std::filesystem::path base_folder = {});

    std::vector<std::string> list_presets() const;
    // An empty record when there is no readable preset of that name.
    Json load_preset(std::string_view name) const;
    // False when it could not be written; the log says why.
    bool save_preset(std::string_view name, const Json& payload) const;

private:
    std::filesystem::path path_of(std::string_view name) const;

    std::filesystem::path folder_;
};

// The document layout for INVOICE, OFFER or OC from the form's layout.
Json prepare_preset_for_save(const Json& preset_data, std::string_view doc_type);
// The same, unless the record has the document layout already.
Json normalize_preset_keys(const Json& data, std::string_view doc_type = "INVOICE");

}
