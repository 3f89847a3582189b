/*
 * Builds four exposures from the aligned frames and fuses them into one Bayer frame. Bright things
 * that moved are first repaired in the reference, so that both the reference and the brighter
 * exposure made from it contain the repair. Each exposure is then split into luma and ratio, the
 * planes are fused, and the result is joined to Bayer samples again, with a tone step if the
 * tuning asks for one. Scenes that do not stand still, or that would gain nothing from a brighter
 * exposure, leave early with a copy of the reference.
 */
#include "nyxa/demosaiced/luma_fusion.h"

#include <cmath>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/demosaiced/demosaic_preprocess.h"
#include "nyxa/demosaiced/raw_hdr_fusion.h"
#include "nyxa/demosaiced/synthetic_exposure.h"
#include "nyxa/tone/raw_dro.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Bright things that moved come from the next darker exposure, which shows them whole.
void patch_highlights(const cv::Mat& moved, const cv::Mat& brightened, cv::Mat& reference) {
    // The mask is also the share of the darker exposure: at 128, samples of 1000 and 3000 give
    // (128 * 1000 + 127 * 3000) / 255 = 1996.
    parallel_rows(reference.rows, reference.cols, [&](int y) {
        const auto* mask = moved.ptr<std::uint8_t>(y);
        const auto* from = brightened.ptr<std::uint16_t>(y);
        auto* to = reference.ptr<std::uint16_t>(y);
        for (int x = 0; x < reference.cols; ++x)
            if (mask[x] != 0) to[x] = static_cast<std::uint16_t>((mask[x] * from[x] + (255 - mask[x]) * to[x]) / 255);
    });
}

} // namespace

FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, float first_gain,
                            const _tag_RAWImage& merged, const effect_param& tuning, cv::Mat& output) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    cv::Mat reference = as_mat(merged);
    if (!stands_still(bracket, tuning)) {
        reference.copyTo(output);
        return FusionResult::kNotFused;
    }
    DarkerPlanes planes = demosaic_preprocess(bracket, darker, merged, first_gain);
    constexpr int kMostEdges = 1079; // more of them tell that the darker exposure is not in place
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "hl_edge_diff:", bracket.masks.hl_edge_diff);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "fusion_num:", static_cast<int>(bracket.exposures.size()));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "ref_id:", static_cast<int>(bracket.exposures.size()) - 1);
    for (std::size_t i = 0; i < bracket.exposures.size(); ++i)
        PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[%d]:%d", static_cast<int>(i),
                          bracket.exposures[i].avg_lum_gray);
    // This has to come before `brightened` is reused below, while it still holds the darker
    // exposure at the brightness of the reference.
    if (bracket.masks.hl_edge_diff <= kMostEdges) patch_highlights(planes.hl_ghost, planes.brightened, reference);

    constexpr std::uint32_t kDim = 520;
    const float scale_ev = choose_scale_ev(bracket.reference().gray, merged.totalGain, merged.luxIndex,
                                           bracket.people.any, tuning.bright_ness);
    if (merged.luxIndex > kDim && scale_ev <= 0.01f) { // a brighter exposure would add nothing
        reference.copyTo(output);
        return FusionResult::kFused;
    }
    std::vector<LumaRatio> exposures;
    for (const cv::Mat& frame : planes.frames) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, " =%d", static_cast<int>(exposures.size()));
        exposures.push_back(bayerCvtYRatio(frame, merged.bayer));
    }
    // The two darker frames are in already, so the reference lands at index kReference and the
    // brighter exposure last, the order that the weights expect.
    exposures.push_back(bayerCvtYRatio(reference, merged.bayer));
    scaleRaw(reference, planes.brightened, kLumaBits, std::exp2(scale_ev));
    exposures.push_back(bayerCvtYRatio(planes.brightened, merged.bayer));
    planes.brightened.release();
    planes.frames.clear();

    constexpr float kHighGain = 40; // the darkest exposure is too noisy for all but the lights
    FusionSettings settings = {planes.base_ghost, planes.hl_ghost, bracket.people.mask, tuning.use_portrait != 0};
    settings.centre = tuning.curve_highlight;
    // A higher value moves the preference of the darkest exposure toward brighter pixels.
    if (first_gain > kHighGain) settings.mid_values[0] = 178;
    // The conversion fills `output` without allocating it, so on this path the caller must have
    // given it the size of the frame. The copies above do not need that.
    YRatioCvtBayer(RawHDRFusion_1(exposures, settings), output);
    if (tuning.tone_length >= 1)
        raw_dro(output, merged.bayer, merged.depth, {tuning.tone_length, tuning.tone_contrast},
                choose_tone(light_of_scene(bracket, merged), tuning, Method::kPlain).face_gamma);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return FusionResult::kFused;
}

} // namespace nyxe
