// The core of both CPU merges: frames of one exposure, already on one scale, are matched to the first one patch by
// patch, weighed and averaged into it.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "burst/patch_weights.h"
#include "burst/plain_rules.h"

namespace nyxe::burst {

struct Frame {
    View<std::int16_t> samples; // normalised Bayer samples, black at 0
    cv::Mat luminance;          // CV_16SC1, one value of 0..1023 for each Bayer cell
};

enum class BlendDomain {
    kPixels,      // one weight a patch
    kFrequencies, // one weight for each frequency of a patch: fine detail and noise are told apart
};

enum class Stage { kCamera, kMatch, kWeights, kBlend };

struct Settings {
    NoiseModel noise;
    int tile_size = 64; // of the coarse search: 16, 32 or 64 cells
    BlendDomain domain = BlendDomain::kPixels;
    std::function<bool(Stage)> ended{}; // told of each stage; its no ends the merge before the weights are found
    std::function<bool()> late{};       // frames whose turn comes once it says yes are left out; may be empty
    std::optional<PlainRules> plain{};  // the plain method is taken, by these rules
    int darkest = 0;                    // of the merged samples
};

// Returns false when ended early; the first frame is unchanged then. All frames have the same size, a multiple of 16.
bool merge(const std::vector<Frame>& frames, const Settings& settings);

} // namespace nyxe::burst
