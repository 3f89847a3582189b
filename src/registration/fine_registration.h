// Brings a known camera motion to a fraction of a pixel. Corners and edges find the motion; here every pixel of the
// picture has its say, as far as it shows more than noise, so that faint texture in the dark counts too.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "registration/camera_motion.h"

namespace nyxe {

// Brightness in units of its noise: CV_32FC1 images, each half the size of the one before, whose noise has a variance
// of 1 all over.
using NoisePyramid = std::vector<cv::Mat>;

NoisePyramid noise_pyramid(const cv::Mat& image, int levels);

// The pixel of level 0 that the middle of pixel `p` of a level covers, and back.
inline cv::Point2d from_level(cv::Point2d p, int level) {
    const double scale = 1 << level;
    return p * scale + cv::Point2d(0.5, 0.5) * (scale - 1);
}
inline cv::Point2d to_level(cv::Point2d p, int level) {
    const double scale = 1 << level;
    return (p - cv::Point2d(0.5, 0.5) * (scale - 1)) / scale;
}

class FineRegistration {
public:
    explicit FineRegistration(NoisePyramid reference);

    // Improves `start`, a map between images of level 0 that is typically `start_error` pixels off; the coarsest level
    // must show no more than a few pixels of that. Several frames may be refined at once.
    Homography refine(const NoisePyramid& frame, const Homography& start, double start_error) const;

private:
    struct Tile;

    std::vector<Tile> compare(int level, const cv::Mat& frame, const Motion& motion) const;
    MotionEquations weigh(const std::vector<Tile>& tiles, const MotionEquations& known, double scale,
                          const Motion& compared, Motion& motion) const;

    NoisePyramid reference_;
    UnitPlane plane_;
};

} // namespace nyxe
