// Brings a known camera motion to a fraction of a pixel. Corners and edges find the motion; here every pixel of the
// picture has its say, as far as it shows more than noise, so that faint texture in the dark counts too.
#pragma once

#include <array>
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

// How far parts of the picture depart from the camera's motion: near things shift more than the background, and the
// rows of a rolling shutter are not taken at one time.
class LocalShifts {
public:
    LocalShifts() = default;
    explicit LocalShifts(cv::Size tiles) : shifts_(cv::Mat::zeros(tiles, CV_32FC2)) {}

    // At a pixel of the image, in its pixels.
    cv::Point2d at(cv::Point2d p) const;

    // The same for an image of twice the size with this many tiles.
    LocalShifts doubled(cv::Size tiles) const;

    cv::Size tiles() const { return shifts_.size(); }
    cv::Point2f& tile(int x, int y) { return shifts_.at<cv::Point2f>(y, x); }

private:
    cv::Mat shifts_; // CV_32FC2, for the middle of each tile
};

// Where another frame shows what the reference shows at a pixel.
struct PictureMotion {
    Homography camera = kIdentity;
    LocalShifts shifts;

    cv::Point2d operator()(cv::Point2d p) const { return map_point(camera, p) + shifts.at(p); }
};

class FineRegistration {
public:
    explicit FineRegistration(NoisePyramid reference);

    // Improves `start`, a map between images of level 0 that is typically `start_error` pixels off; the coarsest level
    // must show no more than a few pixels of that. Several frames may be refined at once.
    Homography refine(const NoisePyramid& frame, const Homography& start, double start_error) const;

    // What `map` leaves: the way from where it expects a pixel of level 0 to where the frame shows it.
    LocalShifts follow(const NoisePyramid& frame, const Homography& map) const;

private:
    struct Tile;
    struct Sight;

    static std::array<Sight, 2> look(const Tile& tile, double usual_misfit);
    static double usual_misfit(const std::vector<Tile>& tiles);

    cv::Size tiles(int level) const;
    Tile compare(int level, const cv::Mat& frame, const Motion& motion, cv::Point place, cv::Point2d shift) const;
    std::vector<Tile> compare_all(int level, const cv::Mat& frame, const Motion& motion) const;
    void follow_tile(int level, const cv::Mat& frame, const Motion& motion, cv::Point place, cv::Point2f& shift) const;
    MotionEquations weigh(const std::vector<Tile>& tiles, const MotionEquations& known, double scale,
                          const Motion& compared, Motion& motion) const;

    NoisePyramid reference_;
    UnitPlane plane_;
};

} // namespace nyxe
