#include "registration/align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

namespace nyxe {

namespace {

using Levels = std::array<std::int64_t, 256>;

// How many pixels are at most as bright as each gray level.
Levels cumulated_histogram(const cv::Mat& image) {
    Levels counts{};
    for (int y = 0; y < image.rows; ++y) {
        const auto* row = image.ptr<std::uint8_t>(y);
        for (int x = 0; x < image.cols; ++x) ++counts[row[x]];
    }
    for (std::size_t i = 1; i < counts.size(); ++i) counts[i] += counts[i - 1];
    return counts;
}

} // namespace

void calcHistMatchLut(cv::Mat& image, const cv::Mat& reference) {
    const Levels from = cumulated_histogram(image);
    const Levels to = cumulated_histogram(reference);
    cv::Mat table(1, 256, CV_8UC1);
    std::size_t level = 0;
    for (std::size_t i = 0; i < from.size(); ++i) {
        // The level that holds the middle one of this level's pixels in the reference.
        const std::int64_t below = i > 0 ? from[i - 1] : 0;
        const std::int64_t middle = below + (from[i] - below + 1) / 2;
        while (level < 255 && to[level] < middle) ++level;
        table.at<std::uint8_t>(static_cast<int>(i)) = static_cast<std::uint8_t>(level);
    }
    cv::LUT(image, table, image);
}

__tag_rect get_warp_croprect(const Homography& homography, cv::Size size) {
    // Where the image's own corners come to lie: the covered part is the upright rectangle between them.
    const cv::Matx33d inverse = cv::Matx33d(homography.data()).inv();
    Homography back;
    std::copy_n(inverse.val, 9, back.begin());
    const double right = size.width - 1;
    const double bottom = size.height - 1;
    const cv::Point2d corners[4] = {map_point(back, {0, 0}), map_point(back, {right, 0}), map_point(back, {0, bottom}),
                                    map_point(back, {right, bottom})};
    constexpr double kRounding = 1e-6;
    const auto from = [](double a, double b, int end) {
        return std::clamp(static_cast<int>(std::ceil(std::max(a, b) - kRounding)), 0, end);
    };
    const auto to = [](double a, double b, int end) {
        return std::clamp(static_cast<int>(std::ceil(std::min(a, b) - kRounding)), 0, end);
    };
    return {from(corners[0].x, corners[2].x, size.width), from(corners[0].y, corners[1].y, size.height),
            to(corners[1].x, corners[3].x, size.width - 1), to(corners[2].y, corners[3].y, size.height - 1)};
}

} // namespace nyxe
