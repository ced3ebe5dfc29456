#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>

class QWidget;

namespace orvedo::ui {

class AppContext;

// Asks for a place for the dunning letter, writes it and keeps a copy with the artifacts; answers the copy's
// path. Nothing when the user cancels or when one of the two files is missing; he has then been told why.
std::optional<std::filesystem::path> generate_dunning_pdf(AppContext& app, QWidget* window, Json context);

// The parts of that which need no window.
struct DunningLetter {
    std::string number;
    int stage = 1;
    std::string invoice_id;
};
DunningLetter read_dunning_letter(const Json& context);
// An empty language of the document follows the header's.
void set_dunning_language(Json& context, const std::string& language);
std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter);

}
