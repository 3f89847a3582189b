// How displays encode light.
#pragma once

#include <cmath>

namespace nyxe {

// Both from 0 to 1.
inline double display_curve(double light) {
    return light < 0.018 ? 4.513774668618915 * light : 1.099 * std::pow(light, 0.45) - 0.099;
}

} // namespace nyxe
