// Where the frames of a burst lie on each other, and where they show something else.
#pragma once

#include <memory>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "base/view.h"
#include "registration/placed_frame.h"
#include "vanto/frame_noise.h"
#include "vanto/tile.h"

namespace nyxe::vanto {

struct Burst {
    std::vector<View<const std::uint16_t>> frames; // RAW frames of one exposure and one size
    int reference = 0;
    RawLayout layout;
    FrameNoise noise;
};

// Cells across and down that share a value of AlignedFrame::difference.
constexpr int kDifferenceCells = 4;

struct AlignedFrame {
    registration::PictureMotion motion; // from the cells of the reference to those of the frame
    // CV_32FC1: how far the frame departs from the reference, squared, in units of a sample's noise variance. Taken
    // over a wide area, it tells what is too faint to be seen in a few samples.
    cv::Mat difference;
};

// Aligns the frames of a burst to its reference, one after another or several at once. Those that are found help to
// find the others.
class BurstAlignment {
public:
    // Looks at the reference alone.
    explicit BurstAlignment(const Burst& burst);
    ~BurstAlignment();

    std::vector<AlignedFrame> align(std::size_t first, std::size_t count);

private:
    struct Reference;

    registration::PlacedFrame place(const registration::NoisePyramid& frame) const;

    const Burst& burst_;
    std::unique_ptr<const Reference> reference_;
    std::vector<registration::PlacedFrame> found_;
};

} // namespace nyxe::vanto
