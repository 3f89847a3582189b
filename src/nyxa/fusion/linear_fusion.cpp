#include "nyxa/fusion/linear_fusion.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/windows.h"
#include "nyxa/fusion/colour_blend.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/fusion/ghost_weights.h"
#include "nyxa/tone/single_raw_hdr.h"
#include "nyxa/tone/tone_choice.h"
#include "raw/raw_scale.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

constexpr int kPreFusedBits = 15;
constexpr int kFusedBits = 18;
constexpr float kNoiseDeviations = 3; // detail below this is taken for noise

auto* blend_for(const effect_param& tuning) { return tuning.demosaic_mode != 0 ? blend_colours : blend_exposures; }

std::vector<cv::Mat> exposure_weights(const AlignedBracket& bracket, const _tag_RAWImage& reference,
                                      const effect_param& tuning) {
    const cv::Mat greens =
        downsample4_G(as_mat(reference), bracket.reference().gray.size(), reference.bayer, reference.depth);
    const bool keep_people = (tuning.demosaic_mode != 0 ? tuning.use_portrait : tuning.hl_ghost_portrait) != 0;
    return calc_hl_ghost_area(bracket.exposures, greens, bracket.masks, keep_people ? bracket.people.mask : cv::Mat());
}

// Lamps would come out double if the darkest of three exposures, which no ghost search looks at, were not in place.
bool use_darkest(const AlignedBracket& bracket, const effect_param& tuning) {
    if (bracket.exposures.size() < 3) return true;
    const bool too_dark = tuning.lowlow_level > tuning.lowlow_limit || tuning.lowlow_level2 > tuning.lowlow_limit2;
    return !too_dark && bracket.exposures[0].homography;
}

FusionResult judge_scene(const AlignedBracket& bracket, const effect_param& tuning) {
    constexpr int kMostDifference = 16; // gray levels, after both were made equally bright
    const AlignedExposure& reference = bracket.reference();
    const AlignedExposure& below = bracket.below_reference();
    const int ghosts = cv::countNonZero(bracket.masks.ghosts);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id]:%d", reference.avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id - 1]:%d", below.avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_area:%d", ghosts);
    const auto area = static_cast<double>(bracket.masks.ghosts.total());
    if (ghosts > 0.5 * area) return FusionResult::kFailed;
    const bool differ = std::abs(reference.avg_lum - below.avg_lum) >= kMostDifference;
    const double most_ghosts = tuning.demosaic_mode != 0 ? 0.25 : 0.2;
    return ghosts > most_ghosts * area || differ ? FusionResult::kNotFused : FusionResult::kFused;
}

} // namespace

DarkerExposures pre_linear_fusion(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                  const _tag_RAWImage& reference, const effect_param& tuning, bool noisy) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const std::vector<cv::Mat> weights = exposure_weights(bracket, reference, tuning);
    const float to_15_bits = std::exp2(static_cast<float>(kPreFusedBits - reference.depth));
    DarkerExposures result = {darker.back(), 0, weights.back()};
    if (!use_darkest(bracket, tuning)) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "lowlow frame not fusion");
        result.darkest = 1;
        scaleRaw(result.samples, result.samples, kPreFusedBits, to_15_bits);
        return result;
    }

    cv::Mat darkest = darker[0];
    scaleRaw(darkest, darkest, kPreFusedBits, to_15_bits);
    if (noisy) wavelet_denoise_by_noise(darkest, kNoiseDeviations, kPreFusedBits);
    if (darker.size() == 1) return result;
    const cv::Mat windows = find_still_windows(bracket.exposures[0], bracket.exposures[1]);
    const float gain = to_15_bits * std::exp2(bracket.exposures[0].ev - bracket.exposures[1].ev);
    blend_for(tuning)({darkest, 1, kPreFusedBits}, {darker[1], gain, reference.depth}, weights[1],
                      find_moved_lights(bracket.masks.ghosts, windows, bracket.exposures[0].brightest), reference.bayer,
                      result.samples);
    return result;
}

FusionResult linearfusion_vantoplus(const AlignedBracket& bracket, const DarkerExposures& darker,
                                    const _tag_RAWImage& merged, const effect_param& tuning, cv::Mat& fused,
                                    cv::Mat& output) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const cv::Mat samples = as_mat(merged);
    if (const FusionResult result = judge_scene(bracket, tuning); result != FusionResult::kFused) {
        samples.copyTo(output);
        return result;
    }

    const AlignedExposure& reference = bracket.reference();
    const AlignedExposure& darkest = bracket.exposures[darker.darkest];
    const float range = reference.ev - darkest.ev;
    const float drc = std::max(merged.adrc_gain, 1.0f); // the merge has applied it to the reference alone
    const float to_18_bits = std::exp2(static_cast<float>(kFusedBits - merged.depth) - range) / drc;
    const cv::Mat windows = find_still_windows(bracket.below_reference(), reference);
    fused.create(samples.size(), CV_32SC1);
    blend_for(tuning)({darker.samples, 1 << (kFusedBits - kPreFusedBits), kPreFusedBits},
                      {samples, to_18_bits, merged.depth},
                      settle_ghost_weights(darker.weights, bracket.masks.ghosts, reference, bracket.below_reference()),
                      find_moved_lights(bracket.masks.ghosts, windows, darkest.brightest), merged.bayer, fused);
    whiten_lamps(fused, merged.bayer, kFusedBits);

    const FaceLight& face = bracket.people.light;
    const ToneChoice tone = choose_tone({reference.gray, merged.totalGain, merged.adrc_gain, merged.luxIndex,
                                         bracket.people.any, face.luminance, face.gain},
                                        tuning);
    Single_Raw_HDR(
        fused, output, merged.bayer, bracket.people.mask,
        {tone.hdr_bit_offset + range, tone.tone_length, tone.tone_contrast, tuning.curve_highlight, tone.face_gamma},
        merged.depth);
    return FusionResult::kFused;
}

} // namespace nyxe
