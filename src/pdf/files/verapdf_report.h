#pragma once

#include <optional>
#include <string>

namespace orvedo::pdf {

struct VerapdfVerdict {
    bool compliant = false;
    int errors_count = 0;
    std::string first_violation;
};

// Nothing when the text is no report or says neither yes nor no.
std::optional<VerapdfVerdict> read_verapdf_report(const std::string& report);

}
