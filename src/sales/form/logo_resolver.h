#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

namespace orvedo::sales {

// Printed logos lie in the logo folder of the application data. Makes `paths.logo` point there: a logo picked
// elsewhere is copied under the company's name, a missing one is looked up by that name.
void resolve_logo(Json& snapshot, const Json& ui_data);

// Only such files are printed: a snapshot may name any other.
bool is_logo_asset(std::string_view path);

// The name of a company's logo file, without its ending.
std::string logo_file_stem(std::string_view company);

}
