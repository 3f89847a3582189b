// Images to find again: blobs of all sizes, as they would look through a homography.
#pragma once

#include <opencv2/imgproc.hpp>

#include "base/homography.h"

namespace nyxe {

// Turns by `degrees` around the middle of the image, then shifts.
inline Homography hand_shake(cv::Size size, double degrees, double dx, double dy) {
    const double c = std::cos(degrees * CV_PI / 180);
    const double s = std::sin(degrees * CV_PI / 180);
    const double x = size.width / 2.0;
    const double y = size.height / 2.0;
    return {c, -s, x - c * x + s * y + dx, s, c, y - s * x - c * y + dy, 0, 0, 1};
}

// The same scene for every map: position p of the reference is found at map_point(homography, p).
inline cv::Mat textured_image(cv::Size size, const Homography& homography = kIdentity, double noise = 0) {
    cv::Mat scene(size, CV_32FC1, cv::Scalar(0));
    cv::RNG random(7);
    for (const int cell : {6, 14, 40}) {
        cv::Mat blobs(size / cell, CV_32FC1);
        random.fill(blobs, cv::RNG::UNIFORM, 0, 80);
        cv::Mat large;
        cv::resize(blobs, large, size, 0, 0, cv::INTER_CUBIC);
        scene += large;
    }
    cv::Mat seen;
    cv::warpPerspective(scene, seen, cv::Matx33d(homography.data()), size, cv::INTER_CUBIC, cv::BORDER_REFLECT_101);
    cv::Mat grain(size, CV_32FC1);
    random.fill(grain, cv::RNG::NORMAL, 0, noise);
    cv::Mat image;
    cv::Mat(seen + grain).convertTo(image, CV_8U);
    return image;
}

inline double corner_error(const Homography& found, const Homography& truth, cv::Size size) {
    double worst = 0;
    for (const cv::Point2d corner : {cv::Point2d(0, 0), cv::Point2d(size.width - 1, 0), cv::Point2d(0, size.height - 1),
                                     cv::Point2d(size.width - 1, size.height - 1)})
        worst = std::max(worst, cv::norm(map_point(found, corner) - map_point(truth, corner)));
    return worst;
}

// A camera that turns until the middle of the picture has gone this far, and rolls by `roll` degrees. The picture's far
// side grows. `focal_length` counts in widths of the picture.
inline Homography camera_turn(cv::Size size, double focal_length, cv::Point2d shift, double roll) {
    const double focus = focal_length * size.width;
    const double right = std::atan(shift.x / focus), down = std::atan(shift.y / focus), r = roll * CV_PI / 180;
    const cv::Matx33d lens(focus, 0, size.width / 2.0, 0, focus, size.height / 2.0, 0, 0, 1);
    const cv::Matx33d yaw(std::cos(right), 0, std::sin(right), 0, 1, 0, -std::sin(right), 0, std::cos(right));
    const cv::Matx33d pitch(1, 0, 0, 0, std::cos(down), std::sin(down), 0, -std::sin(down), std::cos(down));
    const cv::Matx33d turn(std::cos(r), -std::sin(r), 0, std::sin(r), std::cos(r), 0, 0, 0, 1);
    const cv::Matx33d map = lens * yaw * pitch * turn * lens.inv();
    Homography homography;
    for (std::size_t i = 0; i < 9; ++i) homography[i] = map.val[i] / map.val[8];
    return homography;
}

inline cv::Mat faint_image(cv::Size size, const Homography& map, double noise, int seed, double contrast = 0.1) {
    cv::Mat image;
    textured_image(size, map).convertTo(image, CV_32F, contrast, 20);
    cv::Mat grain(size, CV_32FC1);
    cv::RNG(static_cast<std::uint64_t>(seed)).fill(grain, cv::RNG::NORMAL, 0, noise);
    cv::Mat(image + grain).convertTo(image, CV_8U);
    return image;
}

} // namespace nyxe
