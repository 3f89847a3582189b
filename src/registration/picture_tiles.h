// The picture in tiles, each of which tells how far another frame lies beside the place where it is expected there:
// Lucas-Kanade tracking, with all pixels of a tile and with an eye on what is noise.
#pragma once

#include <array>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/camera_motion.h"

namespace nyxe::registration {

// Brightness in units of its noise: CV_32FC1 images, each half the size of the one before, whose noise has a variance
// of 1 all over. The last one is about 100 pixels long: in the darkest scenes, nothing finer shows more than noise.
using NoisePyramid = std::vector<cv::Mat>;

NoisePyramid noise_pyramid(const cv::Mat& image);

// The level on which people who pass can be told from what stands still.
inline int overview_level(const NoisePyramid& pyramid) {
    constexpr int kEnough = 150; // pixels
    const int last = static_cast<int>(pyramid.size()) - 1;
    return last > 0 && std::max(pyramid.back().cols, pyramid.back().rows) < kEnough ? last - 1 : last;
}
inline const cv::Mat& overview(const NoisePyramid& pyramid) {
    return pyramid[static_cast<std::size_t>(overview_level(pyramid))];
}

// The pixel of level 0 that the middle of pixel `p` of a level covers, and back.
inline cv::Point2d from_level(cv::Point2d p, int level) {
    const double scale = 1 << level;
    return p * scale + cv::Point2d(0.5, 0.5) * (scale - 1);
}
inline cv::Point2d to_level(cv::Point2d p, int level) {
    const double scale = 1 << level;
    return (p - cv::Point2d(0.5, 0.5) * (scale - 1)) * (1 / scale);
}

constexpr int kPictureTile = 32; // pixels

// The first pixel of a tile of the grid, and the middle of a tile. Pixels at the border have no slope.
inline cv::Point corner_of(cv::Point tile) { return tile * kPictureTile + cv::Point(1, 1); }
inline cv::Point2d middle_from(cv::Point corner) {
    return cv::Point2d(corner) + cv::Point2d(1, 1) * (0.5 * (kPictureTile - 1));
}
inline cv::Point2d middle_of(cv::Point tile) { return middle_from(corner_of(tile)); }

// How far the frame lies away in one direction.
struct Sight {
    cv::Point2d direction;
    double shift;    // in pixels along it
    double variance; // of the shift; 0 when nothing is known
};

// What a tile tells about how far the frame lies beside the place where the motion expects it.
struct PictureTile {
    cv::Point2d centre; // in units of the plane
    // Sums over its pixels: of the slopes that both pictures show on average, multiplied, and times the differences.
    double xx = 0, xy = 0, yy = 0;
    double x_more = 0, y_more = 0;
    double noise = 0;  // how much of xx and of yy is noise: the two pictures slope differently by as much
    double misfit = 0; // the variance of the differences
    double count = 0;  // of pixels; 0 for an empty tile

    // A tile knows its shift well in the direction of its steepest slopes and less well across it. `usual_misfit` is
    // the least that the differences are expected to vary by.
    std::array<Sight, 2> look(double usual_misfit) const;
};

class PictureTiles {
public:
    explicit PictureTiles(NoisePyramid reference);

    const NoisePyramid& pictures() const { return reference_; }
    int levels() const { return static_cast<int>(reference_.size()); }
    const UnitPlane& plane() const { return plane_; }
    cv::Size grid(int level) const;

    // `map` leads from pixels of level 0 to the frame's. The frame is read where it expects the tile with this first
    // pixel, and `shift` pixels away from there. A tile of which it shows less than half comes back empty.
    // Pixels that are `passing` are left out.
    PictureTile compare(int level, const cv::Mat& frame, const Homography& map, cv::Point corner, cv::Point2d shift,
                        const cv::Mat& passing = {}) const;

    // Tiles that cover the whole picture, without the empty ones.
    std::vector<PictureTile> compare_all(int level, const cv::Mat& frame, const Homography& map,
                                         const cv::Mat& passing) const;

private:
    NoisePyramid reference_;
    UnitPlane plane_;
};

} // namespace nyxe::registration
