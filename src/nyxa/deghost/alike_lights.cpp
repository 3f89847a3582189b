/*
 * Measures a light that two exposures show and estimates its colour from lights that look alike.
 * look_at_light averages a light's clipped cells into a SeenLight; colour_of_alike compares such
 * records and blends the colours of those close to the given one.
 */
#include "nyxa/deghost/alike_lights.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "nyxa/deghost/hidden_lights.h"

namespace nyxe {

SeenLight look_at_light(const cv::Mat& reference, const cv::Mat& own, const cv::Mat& darker) {
    SeenLight light;
    // The tiny start values keep the divisions below finite: without a clipped cell both means
    // come out as zero.
    float cells = 1e-6f, weights = 1e-6f;
    for (int y = 0; y < own.rows; ++y)
        for (int x = 0; x < own.cols; ++x) {
            const auto &bright = reference.at<cv::Vec4f>(y, x), &dark = darker.at<cv::Vec4f>(y, x);
            const float most = std::max({bright[0], bright[1], bright[2], bright[3]});
            if (own.at<std::uint8_t>(y, x) == 0 || most < kClippedLight) continue;
            for (int i = 0; i < 4; ++i) light.clipped[i] += std::min(bright[i], 1.0f);
            ++cells;
            const float weight = dark[0] + dark[1] + dark[2] + dark[3]; // its edges tell less
            light.colour += weight * dark;
            weights += weight;
        }
    light.clipped /= cells;
    light.colour /= weights;
    return light;
}

cv::Vec4f colour_of_alike(const SeenLight& light, const std::vector<SeenLight>& shown) {
    constexpr float kDifferent = 0.1f;
    constexpr float kWhite = 0.92f; // of the brightest colour: what clips in all of them may have any
    cv::Vec4f sum = cv::Vec4f::all(0);
    float total = 0;
    const auto [least, most] = std::minmax_element(light.clipped.val, light.clipped.val + 4);
    // Positions of 1, 0.97, 0.95 and 1 give 0.95 > 0.92, so black is returned before any light is
    // compared.
    if (*least > kWhite * *most) return sum;
    for (const SeenLight& other : shown) {
        float difference = 0;
        for (int i = 0; i < 4; ++i) difference = std::max(difference, std::abs(other.clipped[i] - light.clipped[i]));
        // The worst of the four positions decides: 0.05 apart weighs 0.5, and from 0.1 on nothing.
        const float weight = std::max(1 - difference / kDifferent, 0.0f);
        sum += weight * other.colour;
        total += weight;
    }
    return total > 0 ? sum / total : sum;
}

} // namespace nyxe
