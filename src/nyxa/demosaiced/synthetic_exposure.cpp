/*
 * Turns a gray thumbnail into a number of stops. A cumulative histogram tells how much of the
 * picture is dark or bright, and from it comes what the scene or its faces ask for. The tuning
 * shifts that and gain takes away from it, then two limits for dark scenes at high gain have the
 * last word.
 */
#include "nyxa/demosaiced/synthetic_exposure.h"

#include <algorithm>
#include <array>

#include "base/levels.h"
#include "base/log.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

namespace {

using Cdf = std::array<float, 256>; // the share of the picture up to each level

Cdf getImhist(const cv::Mat& thumbnail) {
    const std::array<int, 256> count = count_levels(thumbnail);
    Cdf cdf{};
    int sum = 0;
    for (std::size_t i = 0; i < cdf.size(); ++i)
        cdf[i] = static_cast<float>(sum += count[i]) / static_cast<float>(thumbnail.total());
    return cdf;
}

float asked_by_scene(const Cdf& cdf) {
    // This is 3 * cdf[64] - cdf[180]: shares of 0.4 and 0.9 make 0.3, which gives 1.1 stops. The
    // result stays between 0.7 and 1.3.
    const float dark = 2 * (cdf[64] - 0.5f * (cdf[180] - cdf[64]));
    return dark < -0.1f ? 0.7f : std::min(dark, 0.5f) + 0.8f;
}

} // namespace

float choose_scale_ev(const cv::Mat& thumbnail, float total_gain, std::uint32_t lux_index, bool faces,
                      int bright_ness) {
    constexpr DarkLimits kLimits;
    constexpr float kBlackScene = 0.1f, kDimScene = 0.5f; // stops
    const Cdf cdf = getImhist(thumbnail);
    const auto level = std::find_if(cdf.begin(), cdf.end(), [](float share) { return share >= 0.9f; });
    const int dark_range = static_cast<int>(level - cdf.begin());
    PRAX_qv::logPrint(PRAX_qv::kDebug, "dark_range=%d", dark_range);

    const float asked = faces ? cdf[255] - cdf[192] + 0.8f : asked_by_scene(cdf);
    float scale_ev = std::max(asked + static_cast<float>(2 * bright_ness) / 100 - total_gain / 1200, 0.0f);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "ev+ scale_ev=%f", scale_ev);
    if (dark_range <= kLimits.black_range && total_gain > kLimits.black_gain) scale_ev = kBlackScene;
    // The smaller value wins, so the 0.1 of a black scene is not raised to 0.5.
    if (dark_range <= kLimits.dim_range && lux_index >= kLimits.lux_index && total_gain > kLimits.dim_gain)
        scale_ev = std::min(scale_ev, kDimScene);
    return scale_ev;
}

} // namespace nyxe
