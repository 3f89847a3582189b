// Follows one point of a reference image into another image of the same scene, to a sixteenth of a pixel.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/pyramid.h"

namespace nyxe::registration {

struct ReferenceLevel {
    cv::Mat image;
    Gradients gradients;
};

// Searches from the coarsest level down. Returns where the point lies in the frame, or nothing when the surroundings of
// the point do not settle it or the search runs out of the image.
std::optional<cv::Point2f> calcOnePointOffsetXY(const std::vector<ReferenceLevel>& reference,
                                                const std::vector<cv::Mat>& frame, cv::Point2f point);

} // namespace nyxe::registration
