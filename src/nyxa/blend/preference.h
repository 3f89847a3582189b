// Which brightness suits an exposure best: a bell around it, as a table over all values.
#pragma once

#include <vector>

namespace nyxe {

// In 8-bit levels. The darkest exposures also keep full weight above the centre and the brightest below: nothing else
// shows what lies there.
struct Preference {
    int centre;
    enum { kBell, kFlatAbove, kFlatBelow } shape;
    float width = 32;
};

// 0 to 1 for every value of so many bits, so that weights change as smoothly as the picture does.
std::vector<float> build_gaussian_lut(const Preference& preference, int bits);

} // namespace nyxe
