#include "nyxa/fusion/linear_fusion.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/windows.h"
#include "nyxa/fusion/clipped_colours.h"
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
constexpr int kClipped = 250;         // in thumbnails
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
    return tuning.lowlow_level <= tuning.lowlow_limit && bracket.exposures[0].homography;
}

// The share of the reference's clipped lights that a darker exposure contradicts, beside what has moved: it shows
// darkness there, or lights where the reference has none.
float misplaced_lights(const AlignedBracket& bracket, const AlignedExposure& darker) {
    const AlignedExposure& reference = bracket.reference();
    const float to_reference = std::exp2(reference.ev - darker.ev) / 4095;
    int lights = 0, misplaced = 0;
    for (int y = 0; y < reference.brightest.rows; ++y) {
        const auto* bright = reference.brightest.ptr<std::uint8_t>(y);
        const auto* dark = darker.brightest.ptr<std::uint8_t>(y);
        const auto* moved = bracket.masks.ghosts.ptr<std::uint8_t>(y);
        for (int x = 0; x < reference.brightest.cols; ++x) {
            if (moved[x] != 0) continue;
            const bool lit = bright[x] >= kClipped;
            const float light = to_reference * static_cast<float>(dro_degamma_lut()[std::size_t{4} * dark[x] + 3]);
            lights += lit;
            misplaced += lit ? light < 0.5f : light > 2;
        }
    }
    return static_cast<float>(misplaced) / static_cast<float>(std::max(lights, 1));
}

float ghost_share(const AlignedBracket& bracket) {
    const cv::Mat& ghosts = bracket.masks.ghosts;
    return ghosts.empty() ? 0 : static_cast<float>(cv::countNonZero(ghosts)) / static_cast<float>(ghosts.total());
}

// Whether the exposures are equally bright after they were made so.
bool exposures_match(const AlignedBracket& bracket) {
    constexpr int kMostDifference = 16; // gray levels
    return std::abs(bracket.reference().avg_lum - bracket.below_reference().avg_lum) < kMostDifference;
}

FusionResult judge_scene(const AlignedBracket& bracket, const effect_param& tuning) {
    const float ghosts = ghost_share(bracket);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id]:%d", bracket.reference().avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id - 1]:%d", bracket.below_reference().avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_area:%d", cv::countNonZero(bracket.masks.ghosts));
    const float most_ghosts = tuning.demosaic_mode != 0 ? 0.25f : 0.2f;
    return ghosts > most_ghosts || !exposures_match(bracket) ? FusionResult::kNotFused : FusionResult::kFused;
}

// The share of what has moved that is clipped in the reference.
float clipped_ghosts(const AlignedBracket& bracket) {
    const cv::Mat& ghosts = bracket.masks.ghosts;
    const int clipped = cv::countNonZero((bracket.reference().brightest >= kClipped) & ghosts);
    return static_cast<float>(clipped) / static_cast<float>(std::max(cv::countNonZero(ghosts), 1));
}

// Whether the lights of the darker exposures can be relied on although much moves. The search for the camera's own
// motion may have followed that instead; and what is clipped cannot be told from what it passes.
bool darker_in_place(const AlignedBracket& bracket) {
    constexpr float kMostMisplaced = 0.1f;
    constexpr float kMostClipped = 0.25f;
    const AlignedExposure& darker = bracket.below_reference();
    return exposures_match(bracket) && darker.homography && clipped_ghosts(bracket) < kMostClipped &&
           misplaced_lights(bracket, darker) < kMostMisplaced;
}

// The share of the picture in which the merged frame shows something else than the frame that it stands on.
float different_parts(const _tag_RAWImage& reference, const _tag_RAWImage& merged, cv::Size thumbnail) {
    constexpr int kPart = 8;            // thumbnail pixels across, over which noise cancels out
    constexpr float kDifferent = 0.25f; // of the brighter one's light
    constexpr float kBlack = 64;        // of 4095: less light tells nothing
    const auto light = [&](const _tag_RAWImage& frame) {
        cv::Mat parts;
        cv::resize(downsample4_G(as_mat(frame), thumbnail, frame.bayer, frame.depth), parts, thumbnail / kPart, 0, 0,
                   cv::INTER_AREA);
        parts.convertTo(parts, CV_32F);
        return parts;
    };
    const cv::Mat single = cv::min(light(reference) * std::max(merged.adrc_gain, 1.0f), 4095), found = light(merged);
    const cv::Mat difference = cv::abs(single - found) - kDifferent * cv::max(single, found);
    return static_cast<float>(cv::countNonZero(difference > kBlack)) / static_cast<float>(difference.total());
}

// The merged frame alone, on the scale of the fused one.
void scale_alone(const cv::Mat& samples, float gain, cv::Mat& fused) {
    parallel_rows(samples.rows, samples.cols, [&](int y) {
        const auto* in = samples.ptr<std::uint16_t>(y);
        auto* out = fused.ptr<std::int32_t>(y);
        for (int x = 0; x < samples.cols; ++x) out[x] = static_cast<std::int32_t>(static_cast<float>(in[x]) * gain);
    });
}

} // namespace

bool merge_in_doubt(const AlignedBracket& bracket, const _tag_RAWImage& reference, const _tag_RAWImage& merged) {
    constexpr float kMostGhosts = 0.5f;
    constexpr float kMostParts = 0.02f;
    if (ghost_share(bracket) <= kMostGhosts) return false;
    const float different = different_parts(reference, merged, bracket.reference().gray.size());
    PRAX_qv::logPrint(PRAX_qv::kInfo, "nearly everything moved: the merged frame differs from its reference in %.1f %%",
                      100 * different);
    return different > kMostParts;
}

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
    if (noisy) wavelet_denoise_by_noise(darkest, kNoiseDeviations * tuning.wavelet_threshold, kPreFusedBits);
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
    const FusionResult result = judge_scene(bracket, tuning);
    const AlignedExposure& reference = bracket.reference();
    const AlignedExposure& darkest = bracket.exposures[darker.darkest];
    const float range = reference.ev - darkest.ev;
    const float drc = std::max(merged.adrc_gain, 1.0f); // the merge has applied it to the reference alone
    const float to_18_bits = std::exp2(static_cast<float>(kFusedBits - merged.depth) - range) / drc;
    const cv::Mat windows = find_still_windows(bracket.below_reference(), reference);
    fused.create(samples.size(), CV_32SC1);
    const Exposure dark = {darker.samples, 1 << (kFusedBits - kPreFusedBits), kPreFusedBits};
    const Exposure bright = {samples, to_18_bits, merged.depth};
    blend_for(tuning)(dark, bright,
                      settle_ghost_weights(darker.weights, bracket.masks.ghosts, reference, bracket.below_reference()),
                      find_moved_lights(bracket.masks.ghosts, windows, darkest.brightest), merged.bayer, fused);
    restore_clipped_colours(dark, bright, bracket.masks.ghosts, merged.bayer, fused);
    whiten_lamps(fused, merged.bayer, kFusedBits);

    const FaceLight& face = bracket.people.light;
    const ToneChoice tone = choose_tone({reference.gray, bracket.masks.ghosts, merged.totalGain, merged.adrc_gain,
                                         merged.luxIndex, bracket.people.any, face.luminance, face.gain},
                                        tuning);
    ToneMap map = Single_Raw_HDR(
        fused, merged.bayer, bracket.people.mask,
        {tone.hdr_bit_offset + range, tone.tone_length, tone.tone_contrast, tuning.curve_highlight, tone.face_gamma});
    if (result == FusionResult::kNotFused && !darker_in_place(bracket)) {
        scale_alone(samples, to_18_bits, fused);
        // Nothing gets darker than in the frame itself, or what is clipped would be gray.
        map.least_gain = std::exp2(static_cast<float>(kFusedBits - merged.depth)) / to_18_bits;
    }
    apply_tone_map(fused, merged.bayer, map, output, merged.depth);
    return result;
}

} // namespace nyxe
