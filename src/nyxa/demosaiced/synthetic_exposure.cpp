#include "nyxa/demosaiced/synthetic_exposure.h"

#include <algorithm>
#include <array>

#include "base/log.h"
#include "nyxa/tone/tone_choice.h"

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

} // namespace

float choose_scale_ev(const cv::Mat& thumbnail, float total_gain, std::uint32_t lux_index, bool faces,
                      const effect_param& tuning) {
    const Cdf cdf = getImhist(thumbnail);
    const float dark = 2 * (cdf[64] - 0.5f * (cdf[180] - cdf[64]));
    const float stops = 0.8f + (faces ? cdf[255] - cdf[192] : std::clamp(dark, -0.1f, 0.5f));
    float scale_ev = std::max(stops + static_cast<float>(2 * tuning.bright_ness) / 100 - total_gain / 1200, 0.0f);

    constexpr float kBlackScene = 0.1f, kDimScene = 0.5f; // stops, at most
    const auto level = std::find_if(cdf.begin(), cdf.end(), [](float share) { return share >= 0.9f; });
    const int dark_range = static_cast<int>(level - cdf.begin());
    const Darkness darkness = judge_darkness(dark_range, total_gain, lux_index, tuning.dark_limits);
    scale_ev -= darkness.dim * std::max(scale_ev - kDimScene, 0.0f);
    scale_ev -= darkness.black * std::max(scale_ev - kBlackScene, 0.0f);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "dark_range=%d", dark_range);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "ev+ scale_ev=%f", scale_ev);
    return scale_ev;
}

} // namespace nyxe
