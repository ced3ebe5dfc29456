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

// A reminder is written as its invoice was; the header's language counts where that names none.
std::string dunning_language(const Json& invoice, const std::string& of_header);
void set_dunning_language(Json& context, const std::string& of_header);

// Every letter that left the house is kept with the artifacts.
std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter);

}
