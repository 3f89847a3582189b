// Whether two pictures of a scene are equally bright, whatever moved while they were taken.
#pragma once

#include "simulator/measure.h"

namespace nyxe::sim {

// How bright the areas of a frame are, in a picture and in truth.
struct Brightness {
    Brightness() = default;
    // `truth` is that of the frame which the picture stands on.
    Brightness(const Picture& picture, const cv::Mat& truth);

    cv::Mat shown;
    cv::Mat real;
};

// By what share `picture` is brighter than `other` where both show the same: the median; not a number when they never
// do. `from` and `to` pick a part of these places, of which 0 is the darkest and 1 the brightest.
double brighter(const Brightness& picture, const Brightness& other, double from = 0, double to = 1);

} // namespace nyxe::sim
