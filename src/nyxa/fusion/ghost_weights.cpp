/*
 * Compares the thumbnails of two exposures in linear light and corrects the weights near ghosts
 * accordingly. Both pass through the same table and blur, then become a soft mask of change, which
 * picks one of two target weights for each pixel. The blurred ghost mask then decides how far the
 * old weight moves towards that target. All images must share one size, since rows are read at the
 * same x.
 */
#include "nyxa/fusion/ghost_weights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "base/tone_tables.h"

namespace nyxe {

namespace {

// Linear light of a thumbnail, a little smoothed against noise.
cv::Mat linear_light(const cv::Mat& thumbnail) {
    std::array<float, 256> table;
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = light_of(static_cast<std::uint8_t>(i));
    cv::Mat light(thumbnail.size(), CV_32FC1);
    parallel_rows(light.rows, light.cols, [&](int y) {
        const auto* in = thumbnail.ptr<std::uint8_t>(y);
        auto* out = light.ptr<float>(y);
        for (int x = 0; x < light.cols; ++x) out[x] = table[in[x]];
    });
    cv::blur(light, light, {5, 5});
    return light;
}

// 255 where the exposures differ visibly, with a soft rim around it.
cv::Mat changed_places(const cv::Mat& reference, const cv::Mat& darker, float gain) {
    constexpr float kVisible = 0.03f; // between the square roots, about as the eye sees brightness
    const cv::Mat a = linear_light(reference);
    const cv::Mat b = linear_light(darker);
    cv::Mat changed(reference.size(), CV_8UC1);
    parallel_rows(changed.rows, changed.cols, [&](int y) {
        for (int x = 0; x < changed.cols; ++x) {
            // The brightened darker exposure is capped at 1, where the reference clips too, or
            // every lamp would count as changed.
            const float difference = std::sqrt(a.at<float>(y, x)) - std::sqrt(std::min(b.at<float>(y, x) * gain, 1.0f));
            changed.at<std::uint8_t>(y, x) = std::abs(difference) > kVisible ? 255 : 0;
        }
    });
    cv::morphologyEx(changed, changed, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U)); // lone pixels are noise
    cv::dilate(changed, changed, cv::Mat::ones(9, 9, CV_8U));
    cv::blur(changed, changed, {5, 5});
    return changed;
}

} // namespace

cv::Mat settle_ghost_weights(const cv::Mat& weights, const cv::Mat& ghosts, const AlignedExposure& reference,
                             const AlignedExposure& darker) {
    // Without ghosts the result shares its pixels with `weights`; otherwise it is a new image.
    if (cv::countNonZero(ghosts) == 0) return weights;
    const cv::Mat changed = changed_places(reference.gray, darker.gray, std::exp2(reference.ev - darker.ev));
    cv::Mat places;
    cv::blur(ghosts, places, {9, 9});
    cv::Mat settled(weights.size(), CV_8UC1);
    parallel_rows(settled.rows, settled.cols, [&](int y) {
        const auto* weight = weights.ptr<std::uint8_t>(y);
        const auto* place = places.ptr<std::uint8_t>(y);
        const auto* moved = changed.ptr<std::uint8_t>(y);
        const auto* light = reference.brightest.ptr<std::uint8_t>(y);
        auto* out = settled.ptr<std::uint8_t>(y);
        for (int x = 0; x < settled.cols; ++x) {
            const float old = weight[x];
            // Full weight up to a brightness of 180, 64 at 205 and none from 230 on, where the
            // reference nears clipping.
            const float unclipped = 128 * std::clamp(static_cast<float>(230 - light[x]) / 50, 0.0f, 1.0f);
            // Weights up to 32 drop to 0, those from 96 on rise to 128, and 64 stays.
            const float all_or_nothing = std::clamp(2 * old - 64, 0.0f, 128.0f);
            const float still = std::max(old, unclipped);
            const float wanted = still + static_cast<float>(moved[x]) / 255 * (all_or_nothing - still);
            // With an old weight of 40, brightness 180 and place 255, an unmoved pixel gets 128
            // and a moved one 16; at place 0 it keeps 40.
            out[x] = static_cast<std::uint8_t>(old + static_cast<float>(place[x]) / 255 * (wanted - old) + 0.5f);
        }
    });
    return settled;
}

} // namespace nyxe
