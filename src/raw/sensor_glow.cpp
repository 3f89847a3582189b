#include "raw/sensor_glow.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "base/between.h"
#include "base/median.h"
#include "base/parallel.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kReach = 5; // blocks that are smoothed together

// By how much the darkest exposure is brighter in each block than its share of the brightest one tells.
cv::Mat light_without_source(const BlockMeans& darkest, const BlockMeans& brightest, float share, cv::Mat& known) {
    constexpr float kMostLight = 40; // in the darkest exposure
    constexpr float kDoubt = 1;      // of it: lamps flicker
    cv::Mat more(darkest.rows, darkest.cols, CV_32FC1);
    known.create(more.size(), CV_32FC1);
    for (int y = 0; y < more.rows; ++y)
        for (int x = 0; x < more.cols; ++x) {
            const auto block = static_cast<std::size_t>(y * darkest.cols + x);
            const float light = share * brightest.light(block);
            const float found = (darkest.light(block) - light) / (1 - share), doubt = kDoubt * std::max(light, 0.0f);
            const bool dark = light < kMostLight;
            more.at<float>(y, x) = dark ? found - std::clamp(found, -doubt, doubt) : 0.0f;
            known.at<float>(y, x) = dark ? 1.0f : 1e-3f;
        }
    cv::medianBlur(more, more, 5); // a light that the hand has moved is small beside a glow
    return more;
}

cv::Mat smooth(const cv::Mat& values) {
    cv::Mat smoothed;
    cv::GaussianBlur(values, smoothed, {kReach, kReach}, 0, 0, cv::BORDER_REPLICATE);
    return smoothed;
}

void subtract(const _tag_RAWImage& frame, const cv::Mat& glow, const BlockMeans& blocks) {
    const int size = static_cast<int>(std::lround(blocks.row_height * frame.height));
    const int clipped = static_cast<int>(clipped_level(frame.depth));
    std::vector<Between> columns;
    for (int x = 0; x < frame.width; ++x)
        columns.emplace_back(std::min(x, glow.cols * size - 1), glow.cols * size, glow.cols);
    parallel_rows(frame.height, frame.width, [&](int y) {
        const Between at(std::min(y, glow.rows * size - 1), glow.rows * size, glow.rows);
        std::vector<float> line(static_cast<std::size_t>(glow.cols));
        for (int i = 0; i < glow.cols; ++i)
            line[static_cast<std::size_t>(i)] =
                glow.at<float>(at.first, i) + at.share * (glow.at<float>(at.second, i) - glow.at<float>(at.first, i));
        std::uint16_t* row = frame.view().row(y);
        for (int x = 0; x < frame.width; ++x) {
            const Between& column = columns[static_cast<std::size_t>(x)];
            const float left = line[static_cast<std::size_t>(column.first)];
            const float more = left + column.share * (line[static_cast<std::size_t>(column.second)] - left);
            if (row[x] < clipped)
                row[x] =
                    static_cast<std::uint16_t>(std::max(static_cast<int>(static_cast<float>(row[x]) - more + 0.5f), 0));
        }
    });
}

} // namespace

bool calm_sensor_glow(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks) {
    constexpr float kLargestShare = 0.3f;
    constexpr double kLeast = 24;
    const _tag_RAWImage &darkest = frames.front(), &brightest = frames.back();
    const float share = share_of_light(darkest, brightest);
    if (!(share < kLargestShare)) return false;
    cv::Mat known;
    const cv::Mat more = light_without_source(blocks.front(), blocks.back(), share, known);
    cv::Mat glow = smooth(more) / smooth(known);

    std::vector<float> values(glow.begin<float>(), glow.end<float>());
    glow = cv::max(glow - median(values), 0);
    double most = 0;
    cv::minMaxLoc(glow, nullptr, &most);
    if (most < kLeast) return false;
    for (const _tag_RAWImage& frame : frames) subtract(frame, glow, blocks.front());
    return true;
}

} // namespace nyxe
