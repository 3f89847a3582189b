// Merges a burst in which the hand moved while the shutter was open, patch by patch and wave by wave. A blurred frame
// has lost waves along the way that the hand took and kept the others. So it helps with those that it still holds, and
// where there is no texture to lose, with all of them.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "raw/blur_meter.h"

namespace nyxe::raw {

// How each frame of the burst is blurred beside the reference, and what follows for the merge.
class BurstBlur {
public:
    BurstBlur() = default;

    // `careful` tells how much worse lost detail is than noise.
    BurstBlur(const BlurMeter& meter, float careful);

    struct Frame {
        WaveFilter shown; // what of the reference the frame shows
        WaveFilter taken; // how much of the frame the merge takes where there is texture
        WaveFilter given; // and how much of the reference for it
    };

    // What a wave of the plain mean of all frames lacks, and the cost of making up for it.
    struct Wave {
        float lost = 0;    // squared share of it, times how much worse that is than noise
        float plain = 1;   // share of a single frame's variance that is left in the plain mean,
        float careful = 1; // when frames count by what they show,
        float common = 1;  // and that both have in common
    };

    float kept = 1; // of its fine structure, that a frame shows on average
    std::vector<Frame> frames;
    std::array<std::array<Wave, kWaves>, kWaves / 2> waves{}; // as WaveTable
};

struct MergeCare {
    float detail = 3;    // how much worse lost detail is than noise
    float strict = 0.5f; // how much a difference beyond noise counts against a frame
    float excused = 0;   // the part of it that does not, in units of the noise's variance
};

// Merges the patch: `merged` gets its samples, which count less towards the border. Returns the share of a single
// frame's noise that is left.
float merge_patch(const PatchStack& patch, const BurstBlur& blur, const ColourValues& variances, const MergeCare& care,
                  std::array<Waves, 4>& merged);

} // namespace nyxe::raw
