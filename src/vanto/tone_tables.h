// How the tone stage of merged bursts sees light: encoded as eyes do, and without what the lens takes from it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/monotone_curve.h"
#include "base/tone_tables.h"

namespace nyxe::vanto {

// 10-bit linear levels, encoded on a 14-bit scale. Mode 257 takes a softer curve than all others.
const ToneTable& SelectToneCurve(std::uint32_t tone_mode);

// The 12-bit linear level behind a 10-bit encoded one of the usual curve.
float light_of_tone(int tone);

// Gains that even out a typical lens: 1 in the middle, nearly 3 in the corners.
class LensGains {
public:
    LensGains(int width, int height);

    void row(int y, float* out) const;

private:
    struct Place {
        int first;
        float share; // of the point after it
    };
    static Place place(int i, int size, int points);

    int height_;
    std::vector<Place> columns_;
};

} // namespace nyxe::vanto
