// What the greens of a frame show in a patch of the scene. The two of a Bayer cell see the same, each with noise of its
// own. So the product of their waves is on average that of the scene alone, however dark it is.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core/types.hpp>

#include "base/records.h"
#include "base/view.h"

namespace nyxe {

// The greens of a Bayer frame.
struct GreenSamples {
    View<const std::int16_t> frame;
    int first; // the column where the first row has its first green sample
    int black;
    int white;
};

GreenSamples greens_of(const _tag_RAWImage& frame);

struct GreenPatch {
    static constexpr int kSide = 32;  // cells
    static constexpr int kBands = 16; // of waves, by length and direction
    using Bands = std::array<double, kBands>;

    // Begins at that cell.
    GreenPatch(const GreenSamples& greens, const cv::Point& at);

    Bands structure{}; // strength of the scene's waves
    Bands noise{};     // and of a green's noise
    double light = 0;
    bool clipped = false;

    static const Bands& counts();   // waves in each band
    static const Bands& fineness(); // their mean frequency, 1 for the finest wave along a row
};

} // namespace nyxe
