// What the mean of blurred frames has lost beside a sharp one. The two greens of a Bayer cell see the same scene, each
// with noise of its own: so the products of their waves tell it however dark it is.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "raw/blurred_burst.h"

namespace nyxe::raw {

struct LostWaves {
    float kept = 1; // of the fine structure

    // Share of each wave that is lost. Waves run down by 0 to 7 periods a patch and across by -7 to 7, from column 1
    // on.
    std::array<std::array<float, kWaves>, kWaves / 2> lost{};
};

// The places of the Bayer cell that are green.
struct Greens {
    std::size_t upper, lower;
};

// Patches from all over the picture, as the sharp frame shows them and then the mean, each with the variances of the
// sharp frame's noise.
LostWaves find_lost_waves(const std::vector<PatchStack>& patches, const std::vector<ColourValues>& variances,
                          Greens greens);

} // namespace nyxe::raw
