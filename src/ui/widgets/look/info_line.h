#pragma once

#include <string>

namespace orvedo::ui {

// "Kunde:" and what stands behind it.
struct InfoLine {
    std::string caption;
    std::string value;
    bool operator==(const InfoLine&) const = default;
};

}
