#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>

class QWidget;

namespace orvedo::ui {

class AppContext;

struct DunningPdf {
    std::filesystem::path file; // where the user wants it
    std::filesystem::path copy; // the program's own
};

// Asks for a place for the dunning letter, writes it and keeps a copy with the artifacts. Nothing when the
// user cancels or when one of the two files is missing; he has then been told why.
std::optional<DunningPdf> generate_dunning_pdf(AppContext& app, QWidget* window, Json context);

void offer_to_open(AppContext& app, QWidget* window, const DunningPdf& pdf);

}
