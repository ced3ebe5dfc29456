#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::sales {

// An optional data file that lists further keys every snapshot must have. The program works without it.
class CanonicalKeys {
public:
    // The rows (`field`, `notes`) of the first file found, read once; throws when there is none or it is
    // damaged.
    const std::vector<Json>& load();
    // Takes over from the form's data what the listed keys of the snapshot still lack. Never throws.
    void fill_from(const Json& ui_data, Json& snapshot);
    // Adds the listed keys that are missing. Never throws.
    void enforce(Json& snapshot);

private:
    std::vector<std::string> enforced_fields(size_t& skipped);

    std::vector<Json> rows_;
    std::string version_;
};

}
