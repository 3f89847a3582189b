// How a picture changes when the hand that holds the camera moves: a perspective map with eight parameters, fitted by
// weighted least squares to whatever is known of it.
#pragma once

#include <algorithm>
#include <optional>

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

    // The largest length that `measure` gives for a corner of the image, in pixels.
    template <class Measure> double worst_corner(Measure&& measure) const {
        double worst = 0;
        for (const cv::Point corner : {cv::Point(0, 0), cv::Point(size_.width - 1, 0), cv::Point(0, size_.height - 1),
                                       cv::Point(size_.width - 1, size_.height - 1)})
            worst = std::max(worst, unit_ * measure(from_pixels(cv::Point2d(corner))));
        return worst;
    }

private:
    cv::Matx33d pixels_of_units() const { return {unit_, 0, centre_.x, 0, unit_, centre_.y, 0, 0, 1}; }

    cv::Size size_;
    cv::Point2d centre_;
    double unit_;
};

// How far the motion may be from what a steady hand does.
enum class Freedom {
    kRigid, // the picture shifts, turns and zooms a little
    kFull,  // it may also stretch and tilt
};

// Normal equations. They begin with what to expect before anything is seen, since points that crowd in one lit corner
// of the picture say little about turn, zoom, shear and perspective; the rest of the picture stays in place then.
class MotionEquations {
public:
    using Matrix = cv::Matx<double, 8, 8>;

    // `error` is the typical error of the values that will be added with weight 1. Values are those of the factors
    // times the motion's difference from `start`.
    explicit MotionEquations(double error, Freedom freedom = Freedom::kFull, const Motion& start = Motion::all(0));

    void add(const Motion& factors, double value, double weight = 1) { add(factors, factors, value, weight); }

    // The square of noisy factors takes the noise for knowledge. A second measurement of them, with noise of its own,
    // avoids that.
    void add(const Motion& factors, const Motion& again, double value, double weight) {
        const Motion weighted = factors * weight;
        for (int i = 0; i < 8; ++i)
            for (int j = 0; j <= i; ++j) left_(i, j) += 0.5 * (weighted[i] * again[j] + weighted[j] * again[i]);
        right_ += weighted * value;
    }

    struct Solution {
        Motion motion;
        Matrix inverse; // of the equations: how far each value moves the motion
    };
    // Nothing when two measurements of the factors contradict each other, as noise does.
    std::optional<Solution> solution() const;
    // For factors that were added once.
    Motion solve() const { return solution().value_or(Solution{start_, {}}).motion; }

private:
    Motion start_;
    Matrix left_ = Matrix::zeros(); // the lower half
    Motion right_ = Motion::all(0);
};

} // namespace nyxe::registration
