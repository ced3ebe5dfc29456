#pragma once

// Called by nothing yet: the program calls `write_current_bundle_id` of
// `foundation/program/bundle_pointer.h`.

#include <filesystem>
#include <string_view>

namespace orvedo {

// Makes the bundle the active one and removes what older versions kept as `current` beside it, a real folder
// too. False when there is no such bundle or the pointer cannot be written; `current` then stays.
bool set_dir_alias_current(const std::filesystem::path& bundles_root, std::string_view bundle_id);

}
