#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>

class QWidget;

namespace orvedo::ui {

class AppContext;

// Asks for a place for the dunning letter, writes it and keeps a copy with the artifacts; answers the copy's
// path. Nothing when the user cancels or when one of the two files is missing; he has then been told why.
std::optional<std::filesystem::path> generate_dunning_pdf(AppContext& app, QWidget* window, Json context);

}
