// What of a scene decides how it is shown.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// How much each place counts, 0..1 (CV_32FC1 of the mask's size). Who passes does not change the light: a street is as
// bright with people as without them. So what stands still counts, and only when hardly anything does they are the
// scene themselves. `moved` is CV_8UC1, not 0 where something moved; some of it shows up to `rim` pixels beside that.
cv::Mat weigh_still(const cv::Mat& moved, int rim);

// The scene as it may look without what passes: places that count little take on what lies around them, but lamps, from
// `lamp` on, stay. `picture` and `weights` are CV_32FC1, of any sizes.
cv::Mat without_moved(const cv::Mat& picture, const cv::Mat& weights, float lamp);

} // namespace nyxe
