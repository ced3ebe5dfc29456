#pragma once

#include <cstddef>
#include <utility>

namespace orvedo::test {

// The shortest sequence of steps that still fails, by leaving out one after the other.
template <class Steps, class Fails>
Steps shortened(Steps steps, const Fails& fails)
{
    for (size_t i = 0; i < steps.size();) {
        auto fewer = steps;
        fewer.erase(fewer.begin() + long(i));
        if (!fails(fewer))
            ++i;
        else {
            steps = std::move(fewer);
            i = 0;
        }
    }
    return steps;
}

}
