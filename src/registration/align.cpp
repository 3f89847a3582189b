#include "registration/align.h"

#include <array>
#include <cstdint>
#include <numeric>

#include <opencv2/imgproc.hpp>

#include "base/levels.h"

namespace nyxe {

namespace {

using Levels = std::array<int, 256>;

// How many pixels are at most as bright as each gray level.
Levels cumulated_histogram(const cv::Mat& image) {
    Levels counts = count_levels(image);
    std::partial_sum(counts.begin(), counts.end(), counts.begin());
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

} // namespace nyxe
