// Finds how far the camera has turned, wherever that is: the start that exact methods need. It works on small images,
// in which even a very dark scene shows more than noise.
#pragma once

#include <opencv2/core.hpp>

#include "registration/camera_motion.h"
#include "registration/picture_tiles.h"
#include "registration/ways.h"

namespace nyxe::registration {

class ShiftSearch {
public:
    explicit ShiftSearch(const NoisePyramid& reference);

    // The ways that parts of the frame's picture go; none when noise could look like that.
    Ways find(const NoisePyramid& frame) const;

private:
    enum class Details { kAll, kClearest };
    cv::Mat details(const cv::Mat& picture, Details which = Details::kAll) const;
    cv::Mat spectrum(const cv::Mat& details, double roll) const;

    struct Match {
        double roll; // of the frame against the reference, in radians
        double highest;
        cv::Mat_<float> scores; // of each shift, as a multiple of the typical score
    };
    Match match(const cv::Mat& details, double roll) const;
    static Match compare(const cv::Mat& frame, const cv::Mat& reference, double roll); // of their spectra
    Match best_match(const cv::Mat& details) const;

    UnitPlane full_, plane_; // of level 0 and of the overview
    // When the camera turns, the border of the picture shifts further than its middle. Seen as on the inside of a
    // sphere, all of it shifts nearly alike. These tell where the picture shows what the sphere does.
    cv::Mat from_x_, from_y_;
    cv::Mat window_;
    cv::Mat reference_, spectrum_; // the overview
};

} // namespace nyxe::registration
