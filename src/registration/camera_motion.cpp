#include "registration/camera_motion.h"

#include <cmath>

namespace nyxe::registration {

namespace {

// What a shaking hand typically does, in units of the plane.
constexpr double kTurn = 0.02;
constexpr double kStretch = 0.002; // zoom and shear
constexpr double kPerspective = 0.003;
constexpr double kRigidShare = 0.1; // of the last two, when the picture is taken to be rigid

} // namespace

Motion UnitPlane::from_pixels(const Homography& homography) const {
    cv::Matx33d m = pixels_of_units().inv() * cv::Matx33d(homography.data()) * pixels_of_units();
    m *= 1 / m(2, 2);
    return {m(0, 0), m(0, 1), m(0, 2), m(1, 0), m(1, 1), m(1, 2), -m(2, 0), -m(2, 1)};
}

Homography UnitPlane::to_pixels(const Motion& m) const {
    const cv::Matx33d in_units(m[0], m[1], m[2], m[3], m[4], m[5], -m[6], -m[7], 1);
    const cv::Matx33d h = pixels_of_units() * in_units * pixels_of_units().inv();
    Homography result;
    for (int i = 0; i < 9; ++i) result[static_cast<std::size_t>(i)] = h.val[i] / h.val[8];
    return result;
}

MotionEquations::MotionEquations(double error, Freedom freedom, const Motion& start) : start_(start) {
    const auto expect = [&](const Motion& factors, double value, double spread) {
        add(factors, value - factors.dot(start), std::pow(error / spread, 2));
    };
    const double share = freedom == Freedom::kRigid ? kRigidShare : 1;
    expect({0, 1, 0, -1, 0, 0, 0, 0}, 0, kTurn);
    expect({0, 1, 0, 1, 0, 0, 0, 0}, 0, share * kStretch);
    expect({1, 0, 0, 0, 1, 0, 0, 0}, 2, share * kStretch);
    expect({1, 0, 0, 0, -1, 0, 0, 0}, 0, share * kStretch);
    expect({0, 0, 0, 0, 0, 0, 1, 0}, 0, share * kPerspective);
    expect({0, 0, 0, 0, 0, 0, 0, 1}, 0, share * kPerspective);
}

std::optional<MotionEquations::Solution> MotionEquations::solution() const {
    Matrix both = left_;
    for (int i = 0; i < 8; ++i)
        for (int j = 0; j < i; ++j) both(j, i) = both(i, j);
    bool solved = false;
    const Matrix inverse = both.inv(cv::DECOMP_CHOLESKY, &solved);
    if (!solved) return std::nullopt;
    return Solution{start_ + inverse * right_, inverse};
}

} // namespace nyxe::registration
