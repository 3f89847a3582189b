// Where a lamp that swings in the wind has gone between two exposures.
#pragma once

#include <array>
#include <optional>

#include <opencv2/core.hpp>

namespace nyxe {

// From the lamp in the reference to the one in a darker exposure: how far its centre has gone, and how much farther its
// right and its lower edge, since what swings also turns a little. In cells.
struct LampWay {
    std::array<float, 6> steps{}; // x and y of the three

    // Brings the lamp back. `cells` is how many of them a pixel of the image stands for, in both directions.
    cv::Mat move(const cv::Mat& image, float cells = 1) const;
};

// Both pictures (CV_32FC1) show the lamp in the middle, with `reach` cells more on every side: so far it may have gone.
// None unless it has gone somewhere and that explains most of the difference: else something else happened there, or
// the exposures merely disagree on how large it is.
std::optional<LampWay> find_lamp_way(const cv::Mat& reference, const cv::Mat& darker, int reach);

} // namespace nyxe
