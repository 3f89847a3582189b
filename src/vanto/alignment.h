// Where the frames of a burst lie on each other, and where they show something else.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "base/view.h"
#include "vanto/frame_noise.h"
#include "vanto/tile.h"

namespace nyxe {

struct Burst {
    std::vector<View<const std::uint16_t>> frames; // RAW frames of one exposure and one size
    int reference = 0;
    RawLayout layout;
    FrameNoise noise;
};

// Cells across and down that share a value of AlignedFrame::difference.
constexpr int kDifferenceCells = 4;

struct AlignedFrame {
    Homography map = kIdentity; // from the cells of the reference to those of the frame
    // CV_32FC1: how far the frame departs from the reference, squared, in units of a sample's noise variance. Taken
    // over a wide area, it tells what is too faint to be seen in a few samples.
    cv::Mat difference;
};

// One entry for each frame. That of the reference only has its map.
std::vector<AlignedFrame> align_burst(const Burst& burst);

} // namespace nyxe
