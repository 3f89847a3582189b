/*
 * Either brightens the merged reference alone, when the tuning asks for one exposure, or hands the
 * whole bracket to the linear fusion.
 */
#include "nyxa/fusion/demosaiced_fusion.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/tone/single_bayer_hdr.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

constexpr float kFilterStrength = 0.03f; // at gain 1: the merge has left little noise

// The less light, the more the shadows are lifted, in stops.
float range_by_light(std::uint32_t lux_index) {
    // Converted to float first, as an unsigned index below 350 would wrap around. An index of 475
    // gives 0.52; the ends are reached at 350 and 595.
    return std::clamp((static_cast<float>(lux_index) - 350) / 250 + 0.02f, 0.02f, 1.0f);
}

} // namespace

void calm_merged(const _tag_RAWImage& merged) {
    cv::Mat samples = as_mat(merged);
    // Grows with the root of the gain: 0.06 at gain 4. Gains below 1 count as 1.
    wavelet_denoise_raw(samples, kFilterStrength * std::sqrt(std::max(merged.totalGain, 1.0f)), merged.depth);
}

FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const DarkerExposures& darker, const _tag_RAWImage& merged,
                            const effect_param& tuning, cv::Mat& fused, cv::Mat& output) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    if (tuning.one_exposure != 0) {
        const float hdr_bit = range_by_light(merged.luxIndex);
        PRAX_qv::logPrint(PRAX_qv::kDebug, "hdr_bit =%f", hdr_bit);
        // A copy, as the brightening works in place. `fused` stays untouched on this path.
        as_mat(merged).copyTo(output);
        const float face_strength = tuning.portrait_mode != 0 ? bracket.people.light.bright_share : 0;
        Single_Bayer_HDR(output, merged.bayer, merged.depth, bracket.people.mask, hdr_bit, face_strength);
        return FusionResult::kFused;
    }
    return linearfusion_vantoplus(bracket, darker, merged, tuning, fused, output);
}

} // namespace nyxe
