// Where pictures of one scene lie on each other. Every pixel of the picture has its say, as far as it shows more than
// noise, so that faint texture in the dark counts too.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "registration/picture_tiles.h"
#include "registration/ways.h"

namespace nyxe::registration {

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

class TileRegistration {
public:
    explicit TileRegistration(NoisePyramid reference);

    const NoisePyramid& pictures() const { return tiles_.pictures(); }
    const UnitPlane& plane() const { return tiles_.plane(); }

    // From level 0 of the reference to that of the frame. Improves what is known to about a pixel of the overview.
    // Nothing when the frame shows no scene that lies there. Several frames may be refined at once. Levels before
    // `finest` are not looked at.
    std::optional<Homography> refine(const NoisePyramid& frame, const Start& start, int finest = 0) const;

    // What `map` leaves: the way from where it expects a pixel of level 0 to where the frame shows it.
    LocalShifts follow(const NoisePyramid& frame, const Homography& map) const;

private:
    // What the picture tells about the motion in one place: the product of both is `value`.
    struct Clue {
        Motion factors;
        double value, variance;
    };
    std::vector<Clue> look(int finest, const NoisePyramid& frame, const Motion& motion, const cv::Mat& passing) const;
    MotionEquations expect(const Motion& motion, const Motion& start) const;
    static double sway(const std::vector<Clue>& clues, const Motion& motion);
    static MotionEquations weigh(const std::vector<Clue>& clues, const MotionEquations& expected);

    void follow_tile(int level, const cv::Mat& frame, const Homography& map, cv::Point place, cv::Point2f& shift) const;

    PictureTiles tiles_;
};

} // namespace nyxe::registration
