#pragma once

#include <string>

namespace orvedo::ui {

class AppContext;

// The export folder that the user has chosen, or nothing. A team shares its database but no folders: then
// each workstation's own settings file answers.
std::string stored_export_folder(AppContext& app);

}
