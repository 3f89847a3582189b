// Finds how far the camera has turned, wherever that is: the start that exact methods need. It works on small images,
// in which even a very dark scene shows more than noise.
#pragma once

#include <optional>

#include <opencv2/core.hpp>

#include "registration/camera_motion.h"

namespace nyxe::registration {

class ShiftSearch {
public:
    // Gray levels, CV_32FC1, about 100 pixels long.
    explicit ShiftSearch(const cv::Mat& reference);

    // Exact to about a pixel. Nothing when noise could look like that.
    std::optional<Motion> find(const cv::Mat& image) const;

private:
    cv::Mat spectrum(const cv::Mat& image) const;

    UnitPlane plane_;
    // When the camera turns, the border of the picture shifts further than its middle. Seen as on the inside of a
    // sphere, all of it shifts nearly alike. These tell where the picture shows what the sphere does.
    cv::Mat from_x_, from_y_;
    cv::Mat window_;
    cv::Mat reference_; // its spectrum
};

} // namespace nyxe::registration
