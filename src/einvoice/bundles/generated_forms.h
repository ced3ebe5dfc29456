#pragma once

#include "foundation/json.h"

#include <string>

// Two views of the program's list of business terms for other programs.
namespace orvedo::einvoice {

// One C++ record with a member for each term.
std::string generate_record(const Json& catalog, const std::string& class_name = "CDMFlat");

// How a form could ask for each term. `profile` names one of the list's profiles; without one the usual is
// taken. Throws std::runtime_error for an unknown one.
Json build_ui_schema(const Json& catalog, const Json& code_lists = nullptr, const std::string& profile = {});

}
