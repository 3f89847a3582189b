// What a display shows of the sensor's colours.
#pragma once

namespace nyxe::raw {

// Rows give R, G and B from R, G and B. Each adds up to 1, so that gray stays gray.
inline constexpr float kDisplayColours[3][3] = {
    {1.6328125f, -0.6171875f, -0.015625f}, {-0.171875f, 1.3828125f, -0.2109375f}, {0.125f, -0.8046875f, 1.6796875f}};

} // namespace nyxe::raw
