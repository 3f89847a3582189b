// People who pass take parts of the picture along, sometimes most of what it shows clearly. Then several motions are in
// it, and only one is the camera's.
#pragma once

#include <cstddef>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"

namespace nyxe::registration {

// Where a frame lies, as far as it is known before anything is measured exactly.
struct Start {
    Homography camera = kIdentity; // between images of level 0, exact to about a pixel of the coarsest level
    cv::Mat others; // CV_32FC1, of the coarsest level: how little remains of each pixel's difference when it goes
                    // another way than the camera; empty when there is none
};

// `reference` and `frame` are of the coarsest level, on which `ways` lead from one to the other. Parts of the picture
// may follow each of them; the first one is the most striking. Tells which one is the camera's.
std::size_t camera_way(const cv::Mat& reference, const cv::Mat& frame, const std::vector<Homography>& ways,
                       cv::Mat& others);

// The pixels of the reference that clearly go another way than the camera: CV_8UC1, or empty when there are no others.
cv::Mat passing(const cv::Mat& reference, const cv::Mat& frame, const Homography& camera, const cv::Mat& others);

} // namespace nyxe::registration
