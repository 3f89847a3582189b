// Finds how far a picture has moved as a whole, wherever that is: the start that exact methods need. It works on small
// images, in which even a very dark scene shows more than noise.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe::registration {

class ShiftSearch {
public:
    // Gray levels, CV_32FC1, about 100 pixels long.
    explicit ShiftSearch(const cv::Mat& reference);

    // Pixels from the reference to the image. In pure noise it is anything.
    cv::Point2d find(const cv::Mat& image) const;

private:
    cv::Mat spectrum(const cv::Mat& image) const;

    cv::Mat window_;
    cv::Mat reference_; // its spectrum
};

} // namespace nyxe::registration
