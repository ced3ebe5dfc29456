#pragma once

#include <filesystem>

namespace orvedo::einvoice {

// Some browsers open XML and run the scripts in it: such a file is only shown in its folder. Also true for a
// file that cannot be read.
bool may_run_scripts(const std::filesystem::path& xml);

}
