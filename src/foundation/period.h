#pragma once

#include "foundation/time.h"

#include <optional>

namespace orvedo {

// Both days belong to it. Without one of them it is open on that side.
struct Period {
    std::optional<Date> first;
    std::optional<Date> last;
};

}
