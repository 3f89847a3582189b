#include "registration/camera_motion.h"

#include <algorithm>
#include <cmath>

namespace nyxe::registration {

namespace {

// What a shaking hand typically does, in units of the plane.
constexpr double kTurn = 0.02;
constexpr double kStretch = 0.002; // zoom and shear
constexpr double kPerspective = 0.003;
constexpr double kRigidShare = 0.1; // of the last two, when the picture is taken to be rigid
constexpr double kStep = 0.015;     // zoom, when somebody steps forward or the lens is focused
constexpr double kOtherLens = 0.07; // of the shift: how far another lens tilts the picture more or less

const Motion kZoom = {1, 0, 0, 0, 1, 0, 0, 0};

} // namespace

Homography map_of(const cv::Matx33d& matrix) {
    Homography map;
    for (std::size_t i = 0; i < map.size(); ++i) map[i] = matrix.val[i] / matrix.val[8];
    return map;
}

Motion UnitPlane::from_pixels(const Homography& homography) const {
    cv::Matx33d m = pixels_of_units().inv() * matrix_of(homography) * pixels_of_units();
    m *= 1 / m(2, 2);
    return {m(0, 0), m(0, 1), m(0, 2), m(1, 0), m(1, 1), m(1, 2), -m(2, 0), -m(2, 1)};
}

Homography UnitPlane::to_pixels(const Motion& m) const {
    const cv::Matx33d in_units(m[0], m[1], m[2], m[3], m[4], m[5], -m[6], -m[7], 1);
    return map_of(pixels_of_units() * in_units * pixels_of_units().inv());
}

std::array<cv::Point2d, 4> UnitPlane::corners() const {
    const cv::Point2d last = from_pixels(cv::Point2d(size_.width - 1, size_.height - 1));
    return {-last, {last.x, -last.y}, {-last.x, last.y}, last};
}

double UnitPlane::distance(const Motion& a, const Motion& b) const {
    double furthest = 0;
    for (const cv::Point2d& corner : corners())
        furthest = std::max(furthest, unit_ * cv::norm(move_point(a, corner) - move_point(b, corner)));
    return furthest;
}

Homography enlarged(const Homography& map, double times) {
    const double middle = 0.5 * (times - 1); // of the pixels that became the first one
    const cv::Matx33d larger(times, 0, middle, 0, times, middle, 0, 0, 1);
    return map_of(larger * matrix_of(map) * larger.inv());
}

Motion turned_camera(cv::Point2d shift, double roll) {
    // The optical axis goes there on the shortest way.
    const cv::Vec3d axis = cv::normalize(cv::Vec3d(shift.x / kFocalLength, shift.y / kFocalLength, 1));
    const double k = 1 / (1 + axis[2]);
    const cv::Matx33d turn(1 - k * axis[0] * axis[0], -k * axis[0] * axis[1], axis[0], //
                           -k * axis[0] * axis[1], 1 - k * axis[1] * axis[1], axis[1], //
                           -axis[0], -axis[1], axis[2]);
    const double c = std::cos(roll), s = std::sin(roll);
    const cv::Matx33d rolled(c, -s, 0, s, c, 0, 0, 0, 1);
    const cv::Matx33d lens(kFocalLength, 0, 0, 0, kFocalLength, 0, 0, 0, 1);
    const cv::Matx33d m = lens * turn * rolled * lens.inv() * (1 / axis[2]);
    return {m(0, 0), m(0, 1), m(0, 2), m(1, 0), m(1, 1), m(1, 2), -m(2, 0), -m(2, 1)};
}

Motion turned_camera(const Motion& about) {
    return turned_camera({about[2], about[5]}, std::atan2(about[3] - about[1], about[0] + about[4]));
}

MotionEquations::MotionEquations(double error, Freedom freedom, const Motion& expected) : error_(error) {
    expect({0, 1, 0, -1, 0, 0, 0, 0}, expected, kTurn);
    const double share = freedom == Freedom::kRigid ? kRigidShare : 1;
    expect({0, 1, 0, 1, 0, 0, 0, 0}, expected, share * kStretch);
    expect(kZoom, expected, freedom == Freedom::kRigid ? kStep : kStretch);
    expect({1, 0, 0, 0, -1, 0, 0, 0}, expected, share * kStretch);
    // Where the camera turns further than expected, the picture tilts more. Lenses differ in how much, but not in the
    // direction.
    const double tilt = freedom == Freedom::kRigid ? 1 / (kFocalLength * kFocalLength) : 0;
    const double shift = std::hypot(expected[2], expected[5]);
    const double x = shift > 0 ? expected[2] / shift : 1, y = shift > 0 ? expected[5] / shift : 0;
    expect({0, 0, -tilt * x, 0, 0, -tilt * y, x, y}, expected, share * kPerspective + kOtherLens * shift);
    expect({0, 0, tilt * y, 0, 0, -tilt * x, -y, x}, expected, share * kPerspective);
}

void MotionEquations::expect(const Motion& factors, const Motion& expected, double spread) {
    add(factors, factors.dot(expected), std::pow(error_ / spread, 2));
}

void MotionEquations::keep_size(const Motion& expected) {
    constexpr double kClear = 5; // errors
    const double grown = kZoom.dot(solve() - expected);
    const double variance = kZoom.dot(left_.inv(cv::DECOMP_CHOLESKY) * kZoom) * error_ * error_;
    if (grown * grown <= kClear * kClear * variance) expect(kZoom, expected, kRigidShare * kStretch);
}

void MotionEquations::add(const Motion& factors, double value, double weight) {
    const Motion weighted = factors * weight;
    left_ += weighted * factors.t();
    right_ += weighted * value;
}

Motion MotionEquations::solve() const { return left_.solve(right_, cv::DECOMP_CHOLESKY); }

} // namespace nyxe::registration
