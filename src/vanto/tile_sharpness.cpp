#include "vanto/tile_sharpness.h"

#include <algorithm>
#include <cmath>

#include "base/mat.h"
#include "raw/sharpness_ratio.h"

namespace nyxe::vanto {

namespace {

// About as displays show light, black at 0.
raw::ToneGuide display_tone() {
    raw::ToneGuide tone;
    const auto last = static_cast<float>(tone.curve.size() - 1);
    for (std::size_t i = 0; i < tone.curve.size(); ++i)
        tone.curve[i] = static_cast<std::uint8_t>(255 * std::pow(static_cast<float>(i) / last, 0.45f) + 0.5f);
    return tone;
}

} // namespace

cv::Mat sharpness_of(const FrameTile& tile, const RawLayout& layout) {
    static const raw::ToneGuide tone = display_tone();
    cv::Mat samples(kTileSamples, kTileSamples, CV_16UC1);
    for (int y = 0; y < kTileSamples; ++y)
        for (int x = 0; x < kTileSamples; ++x)
            samples.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(std::max(tile.samples[y][x] / kSampleUnit, 0));
    const int bayer = layout.green == 0 ? ZBP_GRBG : ZBP_RGGB;
    return raw::block_sharpness(raw::BuildGreenBoxGuide(view_of<const std::uint16_t>(samples), tone, bayer));
}

void favour_sharp_frames(const cv::Mat& sharpness, const cv::Mat& reference, BlockPlane& weights) {
    const cv::Mat ratios = raw::BuildSharpnessRatioMap(sharpness, reference);
    for (int y = 0; y < kTileBlocks; ++y)
        for (int x = 0; x < kTileBlocks; ++x)
            weights[y][x] *= static_cast<float>(ratios.at<std::uint8_t>(y, x)) / raw::kSameSharpness;
}

} // namespace nyxe::vanto
