/*
 * Fuses four exposures: the ratios by a plain weighted mean, the lumas in a pyramid with the same
 * weights. Afterwards the fused luma gets back the details of lights, and is equalised last. The
 * fused ratio takes the place of that of the reference, and the caller's vector is emptied on the
 * way.
 */
#include "nyxa/demosaiced/raw_hdr_fusion.h"

#include <algorithm>
#include <cstdint>

#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/tone/equalise.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Into the reference's ratio plane.
void fuse_ratios(std::vector<LumaRatio>& exposures, const std::vector<cv::Mat>& weights) {
    cv::Mat& fused = exposures[kReference].ratio;
    parallel_rows(fused.rows, fused.cols, [&](int y) {
        std::array<const std::int16_t*, kFusedExposures> ratio, weight;
        for (std::size_t k = 0; k < ratio.size(); ++k) {
            ratio[k] = exposures[k].ratio.ptr<std::int16_t>(y);
            weight[k] = weights[k].ptr<std::int16_t>(y);
        }
        auto* out = fused.ptr<std::int16_t>(y);
        for (int x = 0; x < fused.cols; ++x) {
            int sum = 0;
            // The weights add up to about 1 << 14, so the shift makes this a mean and the sum fits
            // an int. The reference's ratio is read here before `out` overwrites it.
            for (std::size_t k = 0; k < ratio.size(); ++k) sum += ratio[k][x] * weight[k][x];
            out[x] = static_cast<std::int16_t>(std::clamp(sum >> kLumaBits, 0, INT16_MAX));
        }
    });
}

// Details of lights that the blend has lost: those of the darkest exposure, or of the next where something bright
// moved.
void give_back_highlights(const cv::Mat& darkest, const cv::Mat& next, const FusionSettings& masks, cv::Mat& fused) {
    constexpr int kBright = 8192, kNearlyWhite = 16000;
    parallel_rows(fused.rows, fused.cols, [&](int y) {
        const auto *dark = darkest.ptr<std::int16_t>(y), *middle = next.ptr<std::int16_t>(y);
        const auto *ghost = masks.hl_ghost.ptr<std::uint8_t>(y), *other = masks.base_ghost.ptr<std::uint8_t>(y);
        auto* out = fused.ptr<std::int16_t>(y);
        for (int x = 0; x < fused.cols; ++x) {
            int value = out[x];
            // The brighter the darkest exposure, the more of the gap is closed: about half just
            // above 8192, nearly all at white. With 12800 against 11800 it is 200 * 1000 >> 8 =
            // 781. A value that is already higher stays.
            if (ghost[x] == 0 && other[x] == 0 && dark[x] > kBright)
                value += (dark[x] >> 6) * std::max(dark[x] - value, 0) >> 8;
            // Here the mask sets the share, so the soft edge of a ghost fades out.
            if (ghost[x] != 0 && middle[x] > kNearlyWhite) value += ghost[x] * std::max(middle[x] - value, 0) >> 8;
            out[x] = static_cast<std::int16_t>(value);
        }
    });
}

} // namespace

LumaRatio RawHDRFusion_1(std::vector<LumaRatio>& exposures, const FusionSettings& settings) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "RawHDRFusion in");
    std::vector<cv::Mat> lumas;
    for (const LumaRatio& exposure : exposures) lumas.push_back(exposure.luma);
    const std::vector<cv::Mat> weights = calc_fusion_mask(lumas, settings);
    fuse_ratios(exposures, weights);
    const cv::Mat ratio = exposures[kReference].ratio;
    // This frees the ratio planes that are no longer needed. `lumas` and `ratio` share ownership
    // of theirs, which therefore survive.
    exposures.clear();

    cv::Mat fused = Laplacianblending_1(lumas, weights, settings.people, kLumaBits, settings.centre);
    give_back_highlights(lumas[0], lumas[1], settings, fused);
    constexpr std::size_t kLargeFrame = 300000000;
    equalise(fused, settings.people.empty() ? 1.2f : 1.0f, fused.total() < kLargeFrame ? 2 : 4, kLumaBits);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "RawHDRFusion out");
    return {fused, ratio};
}

} // namespace nyxe
