#pragma once

#include "foundation/json_access.h"

#include <string>
#include <string_view>
#include <type_traits>

namespace orvedo {

// A value of the settings file, named once: where it stands, its type, and what holds while it is not set.
//
//     inline constexpr Setting<bool> PDFA_BY_DEFAULT{"pdf.default_pdfa_enabled", false};
//     if (settings.get(PDFA_BY_DEFAULT)) …
template <class Value>
struct Setting {
    using Fallback = std::conditional_t<std::is_same_v<Value, std::string>, std::string_view, Value>;

    std::string_view path;
    Fallback fallback{};

    // A stored value of another type counts as not set.
    Value read(const Json& stored) const
    {
        if (stored.is_null() || stored == "")
            return Value(fallback);
        if constexpr (std::is_same_v<Value, bool>)
            return as_flag(stored) && stored != "0"; // databases keep flags as texts
        else if constexpr (std::is_same_v<Value, int>)
            return as_int(stored, fallback);
        else if constexpr (std::is_same_v<Value, double>)
            return as_number(stored, fallback);
        else
            return as_text(stored, fallback);
    }
};

}
