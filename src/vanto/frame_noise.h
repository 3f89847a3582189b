// How noisy a RAW frame is, measured on the frame itself: what tuning states is often wrong for the sensor at hand.
#pragma once

#include <array>
#include <cstdint>

#include "base/view.h"

namespace nyxe::vanto {

struct RawLayout {
    int shift;                // brings the samples to 14 bits
    std::array<int, 4> black; // by position in the Bayer cell, on that scale
    int green = 1;            // the column where the first row has its first green sample
};

// For samples on the 14-bit scale, above black.
struct FrameNoise {
    float slope;  // of the variance: light arrives in grains
    float offset; // what the sensor adds in the dark
};

FrameNoise measure_noise(View<const std::uint16_t> frame, const RawLayout& layout);

} // namespace nyxe::vanto
