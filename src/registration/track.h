// The feature tracker: corner points of one reference image, followed into other images of the same size.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "registration/descriptor.h"
#include "registration/harris.h"
#include "registration/optical_flow.h"

namespace nyxe::registration {

// One point of the scene in both images.
struct PointPair {
    cv::Point2f reference;
    cv::Point2f frame;
};

// What is known of the reference. Tracking only reads it, so several frames may be tracked at once.
struct ReferenceFeatures {
    std::vector<ReferenceLevel> levels;
    std::vector<cv::Point> points;
    std::vector<Descriptor> descriptors;
};

// `image` is an 8-bit gray image; it is shared, not copied, and must stay as it is.
ReferenceFeatures track_features(const cv::Mat& image);

// Finds the points again in `image`, which has the size of the reference and about its brightness. A point counts only
// when its surroundings look alike in both. `guess` says where the search starts.
std::vector<PointPair> track_frame(const ReferenceFeatures& reference, const cv::Mat& image,
                                   const Homography& guess = kIdentity);

} // namespace nyxe::registration
