#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>

namespace orvedo::finance {

// What names a dunning letter and its files, read from the letter's context.
struct DunningLetter {
    std::string number;
    int stage = 1;
    std::string invoice_id;
};
DunningLetter read_dunning_letter(const Json& context);

// An empty language of the document follows the header's.
void set_dunning_language(Json& context, const std::string& language);

// Every letter that left the house is kept with the artifacts.
std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter);

}
