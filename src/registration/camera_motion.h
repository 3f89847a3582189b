// How a picture changes when the hand that holds the camera moves: a perspective map with eight parameters, fitted by
// weighted least squares to whatever is known of it.
#pragma once

#include <algorithm>
#include <array>

#include <opencv2/core.hpp>

#include "base/homography.h"

namespace nyxe::registration {

// a b tx, c d ty, px py: x' = (a x + b y + tx) / (1 - px x - py y), y' likewise.
using Motion = cv::Vec<double, 8>;
const Motion kNoMotion = {1, 0, 0, 0, 1, 0, 0, 0};

inline cv::Point2d move_point(const Motion& m, cv::Point2d p) {
    const double w = 1 - m[6] * p.x - m[7] * p.y;
    return {(m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w};
}

// How far a place moves in a direction with each number of the motion.
inline Motion shift_factors(const Motion& m, cv::Point2d place, cv::Point2d direction) {
    const double tilt = direction.dot(move_point(m, place));
    return {direction.x * place.x, direction.x * place.y, direction.x,    direction.y * place.x,
            direction.y * place.y, direction.y,           place.x * tilt, place.y * tilt};
}

inline cv::Matx33d matrix_of(const Homography& map) { return cv::Matx33d(map.data()); }
Homography map_of(const cv::Matx33d& matrix);

// Coordinates of -1..1 over the longer side of the image, which keep the equations well conditioned.
class UnitPlane {
public:
    explicit UnitPlane(cv::Size size)
        : size_(size), centre_(0.5 * (size.width - 1), 0.5 * (size.height - 1)),
          unit_(0.5 * std::max(size.width, size.height)) {}

    double unit() const { return unit_; } // in pixels
    cv::Point2d from_pixels(cv::Point2d p) const { return (p - centre_) / unit_; }
    cv::Point2d to_pixels(cv::Point2d p) const { return p * unit_ + centre_; }
    Motion from_pixels(const Homography& homography) const;
    Homography to_pixels(const Motion& motion) const;

    std::array<cv::Point2d, 4> corners() const; // of the image, in units

    // How far apart two motions take a corner of the image at most, in pixels.
    double distance(const Motion& a, const Motion& b) const;

private:
    cv::Matx33d pixels_of_units() const { return {unit_, 0, centre_.x, 0, unit_, centre_.y, 0, 0, 1}; }

    cv::Size size_;
    cv::Point2d centre_;
    double unit_;
};

constexpr double kFocalLength = 1.5; // in units of the plane: that of most phones' main cameras

// What that camera sees when it rolls by `roll` radians and turns until the middle of the picture has gone this far.
Motion turned_camera(cv::Point2d shift, double roll = 0);

// The same for a camera that does about this.
Motion turned_camera(const Motion& about);

// The same map between images that are so many times larger.
Homography enlarged(const Homography& map, double times);

// How far the picture may depart from what is expected.
enum class Freedom {
    kRigid, // it shifts and rolls, tilts as the camera turns, and grows when it steps forward
    kFull,  // it may also stretch and tilt by itself
};

// Normal equations. They begin with what to expect before anything is seen, since points that crowd in one lit corner
// of the picture say little about turn, zoom, shear and perspective.
class MotionEquations {
public:
    // `error` is the typical error of the values that will be added with weight 1. The motion will be about the
    // `expected` one.
    MotionEquations(double error, Freedom freedom, const Motion& expected);

    // The product of the factors and the motion is `value`.
    void add(const Motion& factors, double value, double weight = 1);

    // Few hands step forward or back: unless the values clearly say so, the picture is as large as expected.
    void keep_size(const Motion& expected);

    Motion solve() const;

private:
    void expect(const Motion& factors, const Motion& expected, double spread);

    double error_;
    cv::Matx<double, 8, 8> left_ = cv::Matx<double, 8, 8>::zeros();
    Motion right_ = Motion::all(0);
};

} // namespace nyxe::registration
