#include "burst/global_motion.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "registration/registration.h"

namespace nyxe::burst {

namespace {

constexpr int kLevels = 1024;

// How many times smaller a picture is that tells the motion well enough.
int reduction(cv::Size luminance) {
    constexpr int kMost = 1280; // pixels
    return (std::max(luminance.width, luminance.height) + kMost - 1) / kMost;
}

// Luminance as the eye sees it, 8-bit.
cv::Mat display_gray(const cv::Mat& luminance) {
    static const std::array<std::uint8_t, kLevels> curve = [] {
        std::array<std::uint8_t, kLevels> table{};
        for (int i = 0; i < kLevels; ++i) {
            const double x = static_cast<double>(i) / (kLevels - 1);
            const double y = x < 0.018 ? 4.513774668618915 * x : 1.099 * std::pow(x, 0.45) - 0.099;
            table[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(y * 255 + 0.5);
        }
        return table;
    }();
    cv::Mat gray(luminance.size(), CV_8UC1);
    for (int y = 0; y < gray.rows; ++y) {
        const auto* from = luminance.ptr<std::int16_t>(y);
        auto* to = gray.ptr<std::uint8_t>(y);
        for (int x = 0; x < gray.cols; ++x) to[x] = curve[static_cast<std::size_t>(from[x])];
    }
    return gray;
}

cv::Mat thumbnail(const cv::Mat& luminance) {
    cv::Mat gray = display_gray(luminance);
    const int times = reduction(luminance.size());
    if (times > 1) cv::resize(gray, gray, luminance.size() / times, 0, 0, cv::INTER_AREA);
    return gray;
}

} // namespace

cv::Point2d exact_motion(const Homography& map, int x, int y) {
    const double cx = x + kPatch / 2.0;
    const double cy = y + kPatch / 2.0;
    const double w = map[6] * cx + map[7] * cy + map[8];
    return {(map[0] * cx + map[1] * cy + map[2]) / w - cx, (map[3] * cx + map[4] * cy + map[5]) / w - cy};
}

Offset patch_motion(const Homography& map, int x, int y) {
    const cv::Point2d exact = exact_motion(map, x, y);
    return {static_cast<int>(std::lrint(exact.x)), static_cast<int>(std::lrint(exact.y))};
}

std::vector<std::optional<Homography>> camera_motion(const std::vector<cv::Mat>& luminance) {
    std::vector<cv::Mat> small(luminance.size());
    parallel_each(static_cast<int>(small.size()), [&](int i) {
        const auto image = static_cast<std::size_t>(i);
        small[image] = thumbnail(luminance[image]);
    });
    std::vector<std::optional<Homography>> motion = Registration(small[0]).find({small.begin() + 1, small.end()});
    for (std::optional<Homography>& map : motion)
        if (map) map = registration::enlarged(*map, reduction(luminance[0].size()));
    return motion;
}

} // namespace nyxe::burst
