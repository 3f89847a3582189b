#include "nyxa/fusion/linear_fusion.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/deghost/doubts.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/masks.h"
#include "nyxa/fusion/complete_lights.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/tone/scale_map.h"
#include "nyxa/tone/single_bayer_hdr.h"
#include "nyxa/tone/single_raw_hdr.h"
#include "raw/raw_scale.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

constexpr int kPreFusedBits = 15;
constexpr int kFusedBits = 18;

// The tone has room for so many stops: more would take their light from the shadows. What is brighter yet comes out
// white anyway.
constexpr float kDarkest = -5;
constexpr float kDarkestUsable = -10; // nothing but noise beyond

float to_15_bits(int depth) { return std::exp2(static_cast<float>(kPreFusedBits - depth)); }

// The darkest exposure that is used becomes as bright as one that the tone has room for.
void scale_darkest(cv::Mat& samples, int depth, float ev) {
    scaleRaw(samples, samples, kPreFusedBits, to_15_bits(depth) * std::exp2(std::max(kDarkest - ev, 0.0f)));
}

std::vector<cv::Mat> exposure_weights(const AlignedBracket& bracket, const _tag_RAWImage& reference,
                                      const effect_param& tuning) {
    const cv::Mat greens =
        downsample4_G(as_mat(reference), bracket.reference().gray.size(), reference.bayer, reference.depth);
    const bool keep_people = (tuning.demosaic_mode != 0 ? tuning.use_portrait : tuning.hl_ghost_portrait) != 0;
    return calc_hl_ghost_area(bracket.exposures, greens, bracket.masks, keep_people ? bracket.people.mask : cv::Mat());
}

FusionResult judge_scene(const AlignedBracket& bracket, const effect_param& tuning) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id]:%d", bracket.reference().avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id - 1]:%d", bracket.below_reference().avg_lum_gray);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_area:%d", cv::countNonZero(bracket.masks.ghosts));
    return stands_still(bracket, tuning) ? FusionResult::kFused : FusionResult::kNotFused;
}

// Where only the darkest exposure shows all.
void log_darkest_area(const std::vector<cv::Mat>& weights) {
    const cv::Mat &middle = weights[1], &reference = weights[2];
    const int area = cv::countNonZero((reference <= 63) & (middle <= 63) & (reference <= middle));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "area_gl_host:", area);
}

// The variance that denoising leaves to an exposure that lies so many stops below another one, whose white is 1, at the
// `gain` of the capture.
float expected_noise(float stops, float gain) {
    constexpr float kPhotons = 6400; // that make a sample white at gain 1, in usual phones
    constexpr float kLeft = 1.0f / 16;
    return kLeft * std::exp2(stops) * gain / kPhotons;
}

// Whether what moves has to come from the next darker exposure: the reference is so bright that nobody could tell what
// is in its white parts, and the darker one has little noise for its own light.
bool darker_shows_moves(const AlignedBracket& bracket, float gain) {
    const int light = bracket.below_reference().avg_lum_gray;
    return bracket.reference().avg_lum_gray > 150 && static_cast<float>(light * light) > 1000 * gain;
}

// Mixes two exposures, of which the darker one has so much noise. What has moved comes from the brighter one as far as
// that isn't clipped, or else whole from the darker one.
void fuse_pair(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, float noise, int bayer,
               Method method, bool from_darker, cv::Mat& mixed) {
    if (method == Method::kPlain) return blend_by_weights(darker, brighter, weights, mixed);
    cv::Mat moved;
    if (from_darker)
        moved = moved_lights(darker, brighter, noise);
    else
        complete_lights(darker, brighter, noise, bayer);
    blend_exposures(darker, brighter, mixed, moved);
}

// How bright everything becomes. `range` is how far the darkest exposure, whose white is that of the fused frame, lies
// below the reference, in stops.
ToneSettings find_tone(const AlignedBracket& bracket, const _tag_RAWImage& merged, float range,
                       const effect_param& tuning, Method method) {
    const ToneChoice tone = choose_tone(light_of_scene(bracket, merged), tuning, method);
    return {tone.hdr_bit_offset + range, tone.tone_length, tone.tone_contrast, tuning.curve_highlight, tone.face_gamma};
}

// The merged frame may take the place of the fused one, on the same scale. Then nothing gets darker than in the frame
// itself, or what is clipped would be gray.
float least_gain(const Exposure& merged) {
    return std::exp2(static_cast<float>(kFusedBits - merged.bits)) / merged.gain;
}

// `strength` is that at gain 1.
void calm_by_gain(const _tag_RAWImage& frame, float strength) {
    cv::Mat samples = as_mat(frame);
    wavelet_denoise_raw(samples, strength * std::sqrt(std::max(frame.totalGain, 1.0f)), frame.depth);
}

} // namespace

// Lamps would come out double if the darkest of three, which no ghost search looks at, were not in place.
std::size_t darkest_used(const AlignedBracket& bracket, const effect_param& tuning) {
    if (bracket.exposures.size() < 3) return 0;
    const bool too_dark = tuning.lowlow_level > tuning.lowlow_limit || tuning.lowlow_level2 > tuning.lowlow_limit2;
    const bool useless = bracket.exposures[0].ev < kDarkestUsable || bracket.exposures[1].ev <= kDarkest;
    return too_dark || useless || !bracket.exposures[0].homography ? 1 : 0;
}

SceneLight light_of_scene(const AlignedBracket& bracket, const _tag_RAWImage& merged) {
    const FaceLight& face = bracket.people.light;
    return {bracket.reference().gray, merged.totalGain, merged.adrc_gain, merged.luxIndex,
            bracket.people.any,       face.luminance,   face.size,        face.gain};
}

void calm_darkest(const _tag_RAWImage& darkest, const effect_param& tuning) {
    calm_by_gain(darkest, 2 * tuning.wavelet_threshold); // takes two deviations of the noise in lights for it
}

void calm_merged(const _tag_RAWImage& merged) {
    calm_by_gain(merged, 0.03f); // the merge has left little noise
}

void prepare_darkest(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, int depth,
                     const effect_param& tuning) {
    if (darkest_used(bracket, tuning) != 0) return;
    cv::Mat darkest = darker[0];
    scale_darkest(darkest, depth, bracket.exposures[0].ev);
}

DarkerExposures pre_linear_fusion(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                  const _tag_RAWImage& reference, const effect_param& tuning, Method method) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    std::vector<cv::Mat> weights(bracket.exposures.size());
    if (method == Method::kPlain) weights = exposure_weights(bracket, reference, tuning);
    DarkerExposures result = {darker.back(), weights.back()};
    if (darkest_used(bracket, tuning) != 0) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "lowlow frame not fusion");
        scale_darkest(result.samples, reference.depth, bracket.exposures[1].ev);
        return result;
    }
    if (darker.size() == 1) return result;
    if (method == Method::kPlain) log_darkest_area(weights);
    const float stops = bracket.exposures[1].ev - bracket.exposures[0].ev;
    const float range = bracket.exposures[1].ev - std::max(bracket.exposures[0].ev, kDarkest);
    fuse_pair({darker[0], 1, kPreFusedBits},
              {darker[1], to_15_bits(reference.depth) * std::exp2(-range), reference.depth}, weights[1],
              expected_noise(stops, reference.totalGain), reference.bayer, method, false, result.samples);
    return result;
}

bool stands_still(const AlignedBracket& bracket, const effect_param& tuning) {
    const float most_ghosts = tuning.demosaic_mode != 0 ? 0.25f : 0.2f;
    return share_set(bracket.masks.ghosts) <= most_ghosts && exposures_match(bracket);
}

FusionResult linearfusion_vantoplus(const AlignedBracket& bracket, const DarkerExposures& darker,
                                    const _tag_RAWImage& merged, const effect_param& tuning, const Methods& methods,
                                    cv::Mat& fused, cv::Mat& output) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const FusionResult result = judge_scene(bracket, tuning);
    const float range =
        bracket.reference().ev - std::max(bracket.exposures[darkest_used(bracket, tuning)].ev, kDarkest);
    const float drc = std::max(merged.adrc_gain, 1.0f); // the merge has applied it to the reference alone
    const cv::Mat samples = as_mat(merged);
    const Exposure bright = {samples, std::exp2(static_cast<float>(kFusedBits - merged.depth) - range) / drc,
                             merged.depth};
    fused.create(samples.size(), CV_32SC1);
    if (darker.samples.empty()) {
        take_brighter_alone(bright, fused);
    } else {
        const float stops = bracket.reference().ev - bracket.below_reference().ev;
        fuse_pair({darker.samples, 1 << (kFusedBits - kPreFusedBits), kPreFusedBits}, bright, darker.weights,
                  expected_noise(stops, merged.totalGain), merged.bayer, methods.fusion,
                  darker_shows_moves(bracket, merged.totalGain), fused);
    }
    const bool plain = methods.tone == Method::kPlain;
    const bool alone = bracket.below_reference().ev < kDarkestUsable ||
                       (result == FusionResult::kNotFused && (plain || !darker_in_place(bracket)));
    const ToneSettings settings = find_tone(bracket, merged, range, tuning, methods.tone);
    if (plain) {
        if (alone) take_brighter_alone(bright, fused);
        const cv::Mat scale = find_scale_map(fused, merged.bayer, bracket.people.mask, settings);
        apply_scale_map(fused, scale, alone ? least_gain(bright) : 1, output, merged.depth);
        return result;
    }
    ToneMap tone = Single_Raw_HDR(fused, merged.bayer, bracket.people.mask, settings);
    if (alone) {
        take_brighter_alone(bright, fused);
        tone.least_gain = least_gain(bright);
    }
    apply_tone_map(fused, merged.bayer, tone, output, merged.depth);
    return result;
}

void brighten_alone(const AlignedBracket& bracket, const _tag_RAWImage& merged, const effect_param& tuning,
                    Method method, cv::Mat& output) {
    // The less light, the more the shadows are lifted, in stops.
    const float range = std::clamp((static_cast<float>(merged.luxIndex) - 350) / 250 + 0.02f, 0.02f, 1.0f);
    const float face_strength = tuning.portrait_mode != 0 ? bracket.people.light.bright_share : 0;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "hdr_bit =%f", range);
    as_mat(merged).copyTo(output);
    Single_Bayer_HDR(output, merged.bayer, merged.depth, bracket.people.mask, range, face_strength, method);
}

} // namespace nyxe
