// A place between the centres of neighbouring areas: where values that are known for areas are read at single places.
#pragma once

#include <algorithm>

namespace nyxe {

struct Between {
    int first;
    int second;
    float share; // of the second

    // `size` places are divided into `areas` of equal size. Beyond the outer centres the outer areas count alone.
    Between(int place, int size, int areas) {
        const float at =
            std::clamp((static_cast<float>(place) + 0.5f) * static_cast<float>(areas) / static_cast<float>(size) - 0.5f,
                       0.0f, static_cast<float>(areas - 1));
        first = static_cast<int>(at);
        second = std::min(first + 1, areas - 1);
        share = at - static_cast<float>(first);
    }
};

} // namespace nyxe
