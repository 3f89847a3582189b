// Corner points by their product of gradients: the strongest of their surroundings, placed to a part of a pixel and
// followed into other images.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::registration {

// Strongest first, `most` of them at most, spread over the 8-bit image. None when there are hardly any.
std::vector<cv::Point2f> lumfa_select_corners(const cv::Mat& image, int most);

// The levels on which peaks are followed, those of the reference with their gradients.
std::vector<cv::Mat> flow_pyramid(const cv::Mat& image, bool reference);

// Where a peak of the reference lies in the frame, or nothing when it leaves the picture.
std::optional<cv::Point2f> follow_peak(const std::vector<cv::Mat>& reference, const std::vector<cv::Mat>& frame,
                                       cv::Point2f peak);

} // namespace nyxe::registration
