// Fuses the exposures as linear RAW frames, without demosaicing. The darkest sets the scale; each brighter one, with
// less noise, takes over where its weight map allows.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/fusion/ghost_weights.h"
#include "nyxa/fusion/single_raw_hdr.h"
#include "nyxa/raw_hdr.h"
#include "nyxa/tone/tone_choice.h"
#include "raw/raw_scale.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

constexpr int kPreFusedBits = 15;
constexpr int kFusedBits = 18;

} // namespace

void RAW_HDR::pre_linear_fusion() {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const float to_15_bits = std::exp2(static_cast<float>(kPreFusedBits - bits));
    scaleRaw(raws[0], raws[0], kPreFusedBits, to_15_bits);
    // Of three exposures the denoiser has had only the middle one.
    const bool noisy = ai_workmode == 0 || (ai_workmode == 1 && fusion_num == 3);
    if (fusion_num != 3) {
        if (noisy) wavelet_denoise_raw(raws[0], eparam.wavelet_threshold, kPreFusedBits);
        return;
    }

    // Lamps would come out double if the darkest exposure, which no ghost search looks at, were not in place.
    const bool too_dark = eparam.lowlow_level > eparam.lowlow_limit || eparam.lowlow_level2 > eparam.lowlow_limit2;
    const bool unaligned = homo_matrix[0][8] == 0;
    if (too_dark || unaligned) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "lowlow frame not fusion");
        ev[0] = ev[1];
        scaleRaw(raws[1], raws[1], kPreFusedBits, to_15_bits);
        return;
    }
    if (noisy) wavelet_denoise_raw(raws[0], eparam.wavelet_threshold, kPreFusedBits);
    const float gain = to_15_bits * std::exp2(ev[0] - ev[1]);
    blend_exposures({raws[0], 1, kPreFusedBits}, {raws[1], gain, bits}, scaled_grays[1],
                    find_moved_lights(ghost_mask, thumb_maxs[0]), bayer, raws[1]);
}

int RAW_HDR::linearfusion_vantoplus(const _tag_RAWImage& merged, cv::Mat& output, int& fusion_failed) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    QV_ASSERT(fusion_num == 2 || fusion_num == 3);
    const auto last = static_cast<std::size_t>(ref_id);
    const cv::Mat reference = as_mat(merged);

    const int ghosts = cv::countNonZero(ghost_mask);
    const double area = static_cast<double>(thumb_w) * thumb_h;
    if (ghosts > 0.2 * area || std::abs(avg_lum[last] - avg_lum[last - 1]) >= 16) {
        reference.copyTo(output);
        if (ghosts > 0.5 * area) fusion_failed = 1;
        return KEL_NYXE_MERGED_NOT_FUSED;
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id]:%d", avg_lum_gray[last]);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id - 1]:%d", avg_lum_gray[last - 1]);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_area:%d", ghosts);

    const std::size_t darkest = fusion_num == 3 && ev[0] == ev[1] ? 1 : 0; // the other may have been left out
    const float range = ev[last] - ev[0];
    const float drc = std::max(ref_adrc_gain, 1.0f); // the merge has applied it to the reference alone
    cv::Mat fused(height, width, CV_32SC1);
    const cv::Mat weights =
        settle_ghost_weights(scaled_grays[last], ghost_mask, {thumb_grays[last], thumb_maxs[last]},
                             {thumb_grays[last - 1], thumb_maxs[last - 1]}, std::exp2(ev[last] - ev[last - 1]));
    const float to_18_bits = std::exp2(static_cast<float>(kFusedBits - bits) - range) / drc;
    blend_exposures({raws[last - 1], 1 << (kFusedBits - kPreFusedBits), kPreFusedBits}, {reference, to_18_bits, bits},
                    weights, find_moved_lights(ghost_mask, thumb_maxs[darkest]), bayer, fused);
    whiten_lamps(fused, bayer, kFusedBits);

    const ToneChoice tone = choose_tone(
        {thumb_grays[last], ref_total_gain, ref_adrc_gain, ref_lux_index, face_info.face_cnt > 0, face_lum}, eparam);
    Single_Raw_HDR(
        fused, output, bayer, portrait_mask,
        {tone.hdr_bit_offset + range, tone.tone_length, tone.tone_contrast, eparam.curve_highlight, tone.face_gamma},
        bits);
    return KEL_NYXE_OK;
}

} // namespace nyxe
