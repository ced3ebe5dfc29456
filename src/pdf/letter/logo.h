#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>

// The company logo of a document. Only files in a folder `assets/logos/` are printed.
namespace orvedo::pdf {

std::optional<std::filesystem::path> find_logo_file(const Json& snapshot);
// The same as a file URI; empty when there is none.
std::string resolve_logo_uri(const Json& snapshot);
// The letter then names that file alone, wherever its document has named another.
void place_logo(Json& render);

// The logo that the context names in `paths.logo`, inlined as data so that a template fetches nothing.
std::string logo_data_uri(const Json& context);

}
