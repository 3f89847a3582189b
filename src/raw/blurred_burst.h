// A burst in which the hand moved while the shutter was open, as every merge on the processor takes it: patch by patch
// and wave by wave.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "raw/patch_merge.h"
#include "raw/patch_noise.h"

namespace nyxe::raw {

// What the frames show of a part of the picture, in steps of half a patch.
struct BurstPart {
    struct Motion {
        cv::Point cells;
        cv::Point2f rest; // less than a cell
    };

    std::vector<View<const std::int16_t>> frames; // samples above black; the sharpest frame first
    cv::Point corner;                             // the cell of the picture where the part begins
    // How far another frame shows the patch that begins at a cell of the part. Frames without lie on the first one.
    std::function<Motion(std::size_t frame, const cv::Point& patch)> motion = {};
};

class BlurredBurst {
public:
    // Looks at patches of these parts of a picture with so many cells.
    BlurredBurst(const std::vector<BurstPart>& parts, cv::Size cells, const MergeCare& care);

    // Whether the other frames lack fine structure beside the first one.
    explicit operator bool() const { return blur_.kept < kSharp; }

    struct Merged {
        cv::Mat samples; // CV_32FC1
        cv::Mat noise;   // CV_32FC1, for each quarter of a patch: the share of a single frame's variance that is left
    };
    Merged merge(const BurstPart& part) const;

private:
    static constexpr float kSharp = 0.97f; // a steady hand costs a little, too

    MergeCare care_;
    PatchNoise noise_;
    BurstBlur blur_;
};

} // namespace nyxe::raw
