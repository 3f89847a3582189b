// The camera's motion by corners: corners of the reference are followed into the other images, and a perspective map is
// fitted to those that agree.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "registration/track.h"

namespace nyxe {

// Who asks: each has its own numbers of corners, levels and limits, and its own small pictures.
enum class CornerUser {
    kExposures, // gray thumbnails of a quarter of the frame's size. Three corners that agree are enough for a shift
    kMf,        // luminance on the gamma curve, a quarter of the frame's size
    kVanto,     // luminance of a quarter of the frame's size, or an eighth for frames of 20 million samples and more
    kLumfa,     // luminance on the gamma curve, a quarter of the frame's size. Brightness need not be matched
    kRescue,    // any picture in which the search of the whole has found nothing
};

class CornerMotion {
public:
    // An 8-bit gray image. It is shared, not copied, and must stay as it is.
    CornerMotion(const cv::Mat& reference, CornerUser user);

    // The images have the size of the reference and about its brightness: calcHistMatchLut brings them there. The maps
    // lead from a place of the reference to the one in the image, both in pixels of these images;
    // registration::enlarged takes them to larger ones. Nothing for an image in which too few corners were found again.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images) const;

private:
    CornerUser user_;
    registration::CornerTracker tracker_;
};

} // namespace nyxe
