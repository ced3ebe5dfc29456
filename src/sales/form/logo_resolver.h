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

// Where a company's picture is kept: "assets/logos/Müller_Söhne.png". Issued letters name their logo's file,
// so another picture gets another name. `extension` begins with a point.
std::string place_for_logo(std::string_view company, std::string_view extension, std::string_view picture);

}
