// The camera's motion by corners: corners of the reference are followed into the other images, and a perspective map is
// fitted to those that agree.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"

namespace nyxe {

// Who asks: each has its own numbers of corners, levels and limits.
enum class CornerUser { kExposures, kMf, kVanto, kLumfa };

class CornerMotion {
public:
    // An 8-bit gray image. It is shared, not copied, and must stay as it is.
    CornerMotion(const cv::Mat& reference, CornerUser user);

    // The images have the size of the reference and about its brightness. The maps lead from a place of the reference
    // to the one in the image. Nothing for an image in which too few corners were found again.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images) const;

private:
    cv::Mat reference_;
    CornerUser user_;
};

} // namespace nyxe
