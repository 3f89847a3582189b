/*
 * Works out, on a logarithmic scale, how far each pixel has to be raised or lowered. An
 * edge-keeping pyramid average splits the levels into surroundings and detail, and a second pass
 * of it over the squared detail gives the local contrast. The surroundings are then replaced by
 * one common target, and detail is evened out by its contrast. Added to the level, the index gives
 * the new level.
 */
#include "nyxa/tone/tone_index.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr float kUnit = 1024;             // of the levels: a factor e
constexpr double kMiddle = 6346.24269365; // the level of 12 % of full scale, 1024 ln(0.12 * 4096)
constexpr float kLeastVariance = 64;      // in squared levels / 1024: fainter detail is noise

// Calls body(row of a, row of b, width) for all rows.
template <class Body> void each_row(cv::Mat& a, cv::Mat& b, Body&& body) {
    parallel_rows(a.rows, a.cols, [&](int y) { body(a.ptr<float>(y), b.ptr<float>(y), a.cols); });
}

// A side never falls below 1 pixel, as resize needs a size that is not empty.
cv::Mat halve(const cv::Mat& image) {
    cv::Mat half;
    cv::resize(image, half, {std::max(image.cols / 2, 1), std::max(image.rows / 2, 1)}, 0, 0, cv::INTER_AREA);
    return half;
}

} // namespace

cv::Mat dro_core_pyramid_smooth(const cv::Mat& image) {
    constexpr int kLeastSide = 4;
    std::vector<cv::Mat> levels = {image};
    // At least one halving takes place, so the result never shares its pixels with `image`. A side
    // of 16 goes through 8, 4 and 2 to 1.
    do {
        levels.push_back(halve(levels.back()));
    } while (std::min(levels[levels.size() - 2].cols, levels[levels.size() - 2].rows) >= kLeastSide);

    cv::Mat smooth = levels.back();
    float fine_share = 0.9f; // falls with every step toward the full size
    // From coarse to fine, the finer level's share is 0.9, 0.585, 0.38 and so on: the full size
    // adds little of its own noise.
    for (std::size_t level = levels.size() - 1; level-- > 0; fine_share *= 0.65f) {
        cv::Mat next;
        cv::GaussianBlur(smooth, smooth, {3, 3}, 0.85, 0.85, cv::BORDER_REPLICATE);
        cv::resize(smooth, next, levels[level].size(), 0, 0, cv::INTER_LINEAR);
        each_row(next, levels[level], [fine_share](float* coarse, const float* fine, int width) {
            for (int x = 0; x < width; ++x) coarse[x] += fine_share * (fine[x] - coarse[x]);
        });
        smooth = next;
    }
    return smooth;
}

cv::Mat dro_core_tone_index(cv::Mat& levels) {
    const double mean = cv::mean(levels)[0];
    // Halfway from the mean to the middle, plus half a unit: a mean of 4000 gives about 5685.
    const auto target = static_cast<float>(mean + (kMiddle - mean) * 0.5 + kUnit / 2);

    cv::Mat surroundings = dro_core_pyramid_smooth(levels);
    cv::Mat variance(levels.size(), CV_32FC1);
    parallel_rows(levels.rows, levels.cols, [&](int y) {
        const auto* level = levels.ptr<float>(y);
        const auto* around = surroundings.ptr<float>(y);
        auto* out = variance.ptr<float>(y);
        for (int x = 0; x < levels.cols; ++x) {
            const float detail = level[x] - around[x];
            out[x] = std::min(detail * detail / kUnit, 32767.0f);
        }
    });
    cv::Mat deviation = dro_core_pyramid_smooth(variance);
    each_row(deviation, deviation, [](float* row, const float*, int width) {
        // Back from variance to levels. The least variance makes this 256 or more, so the division
        // below is never by zero.
        for (int x = 0; x < width; ++x) row[x] = std::sqrt((row[x] + kLeastVariance) * kUnit);
    });
    // The geometric mean of the average deviation and one unit: an average of 256 gives 512, which
    // doubles detail of that strength.
    const auto usual = static_cast<float>(std::sqrt(cv::mean(deviation)[0] * kUnit));

    parallel_rows(levels.rows, levels.cols, [&](int y) {
        const auto* level = levels.ptr<float>(y);
        const auto* around = surroundings.ptr<float>(y);
        auto* index = deviation.ptr<float>(y);
        // index[x] still holds the deviation when it is read. Level 3000 in surroundings of 2900,
        // with usual 512, deviation 256 and target 5685, gives 200 + 5685 - 3000 = 2885.
        for (int x = 0; x < levels.cols; ++x) index[x] = (level[x] - around[x]) * usual / index[x] + target - level[x];
    });
    return deviation;
}

} // namespace nyxe
