#include "nyxa/demosaiced/raw_hdr_fusion.h"

#include <algorithm>
#include <cstdint>

#include "base/enlarged_rows.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/tone/equalise.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Into the reference's ratio plane. An exposure that clips has lost the colour: it comes from the others, as far as
// they count.
void fuse_ratios(std::vector<LumaRatio>& exposures, const std::vector<cv::Mat>& weights) {
    constexpr float kWhite = white_level(kLumaBits);
    constexpr float kRight = 0.8f * kWhite, kClipped = 0.92f * kWhite, kLeast = 0.05f;
    cv::Mat& fused = exposures[kReference].ratio;
    parallel_rows(fused.rows, fused.cols, [&](int y) {
        std::vector<float> sum(static_cast<std::size_t>(fused.cols)), count(sum.size(), 1e-3f);
        for (std::size_t k = 0; k < exposures.size(); ++k) {
            if (exposures[k].ratio.empty()) continue;
            const auto *ratio = exposures[k].ratio.ptr<std::int16_t>(y), *luma = exposures[k].luma.ptr<std::int16_t>(y);
            const auto* weight = weights[k].ptr<std::int16_t>(y);
            for (std::size_t x = 0; x < sum.size(); ++x) {
                const float known = (kClipped - static_cast<float>(luma[x])) * (1 / (kClipped - kRight));
                const float share = static_cast<float>(weight[x] + 1) * std::min(std::max(known, kLeast), 1.0f);
                sum[x] += share * static_cast<float>(ratio[x]);
                count[x] += share;
            }
        }
        auto* out = fused.ptr<std::int16_t>(y);
        for (std::size_t x = 0; x < sum.size(); ++x)
            out[x] = static_cast<std::int16_t>(static_cast<int>(sum[x] / count[x] + 0.5f));
    });
}

// Details of lights that the blend has lost: those of the darkest exposure, or where something moved the reference's.
void give_back_highlights(const cv::Mat& darkest, const cv::Mat& reference, const cv::Mat& moved, cv::Mat& fused) {
    constexpr int kBright = 8192, kNearlyWhite = 16000;
    const EnlargedPlane<std::uint8_t> ghosts(moved, fused.cols, fused.rows);
    parallel_ranges(fused.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, ghost(static_cast<std::size_t>(fused.cols));
        for (int y = begin; y < end; ++y) {
            ghosts.row(y, scratch, ghost.data());
            const auto *dark = darkest.ptr<std::int16_t>(y), *shown = reference.ptr<std::int16_t>(y);
            auto* out = fused.ptr<std::int16_t>(y);
            for (int x = 0; x < fused.cols; ++x) {
                const int share = static_cast<int>(ghost[static_cast<std::size_t>(x)]);
                int value = out[x];
                if (share == 0 && dark[x] > kBright) value += (dark[x] >> 6) * std::max(dark[x] - value, 0) >> 8;
                if (share > 0 && shown[x] > kNearlyWhite) value += share * std::max(shown[x] - value, 0) / 255;
                out[x] = static_cast<std::int16_t>(value);
            }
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
    exposures.clear();

    constexpr int kCoarsestSide = 64; // windows would darken the wall around them
    cv::Mat fused = Laplacianblending_1(lumas, weights, settings.people, kLumaBits, settings.centre, {}, kCoarsestSide);
    give_back_highlights(lumas[0], lumas[kReference], settings.ghosts, fused);
    constexpr std::size_t kLargeFrame = 300000000;
    // At full strength, 1.2, smooth walls would show a quarter more noise.
    equalise(fused, settings.people.empty() ? 0.3f : 0.25f, fused.total() < kLargeFrame ? 2 : 4, kLumaBits);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "RawHDRFusion out");
    return {fused, ratio};
}

} // namespace nyxe
