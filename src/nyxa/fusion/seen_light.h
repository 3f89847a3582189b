// How bright a demosaiced pixel is, as both ways to fuse after demosaicing see it.
#pragma once

#include <algorithm>

namespace nyxe {

// From the camera's colours to those that the eye sees, in which every row adds up to 1 so that gray stays gray. The
// brightness leans toward the brightest of them, which clips first. 0..white.
inline float seen_light(float r, float g, float b, float white) {
    const auto limit = [=](float value) { return std::min(std::max(value, 0.0f), white); };
    const float red = limit(1.6328125f * r - 0.6171875f * g - 0.015625f * b);
    const float green = limit(-0.171875f * r + 1.3828125f * g - 0.2109375f * b);
    const float blue = limit(0.125f * r - 0.6046875f * g + 1.4796875f * b);
    return (7 * std::max(std::max(red, green), blue) + 3 * (red + green + blue)) * (1.0f / 16);
}

} // namespace nyxe
