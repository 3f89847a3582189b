#include "nyxa/demosaiced/luma_fusion.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/doubts.h"
#include "nyxa/demosaiced/raw_hdr_fusion.h"
#include "nyxa/demosaiced/synthetic_exposure.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/tone/raw_dro.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// The brightest lights of a thumbnail, in stops above its white.
float measure_lights(const cv::Mat& thumbnail) {
    constexpr int kLeast = 10000; // one of so many pixels is light enough
    const std::array<int, 256> count = count_levels(thumbnail);
    std::size_t level = count.size();
    for (int above = 0; level > 1 && above <= static_cast<int>(thumbnail.total()) / kLeast;) above += count[--level];
    return std::min(std::log2(light_of(static_cast<std::uint8_t>(level))), 0.0f);
}

// How far the lights of the scene lie above the reference's white, in stops; below 0 when it is darker than it could
// be.
float range_of_lights(const AlignedBracket& bracket, const effect_param& tuning) {
    constexpr float kWhiter = 0.3f; // or lamps would show the noise of a single dark frame
    const AlignedExposure &reference = bracket.reference(), &darkest = bracket.exposures[darkest_used(bracket, tuning)];
    const float shown = measure_lights(reference.brightest);
    if (shown < -kWhiter) return shown;
    return std::max(reference.ev - darkest.ev + std::min(measure_lights(darkest.brightest) - kWhiter, 0.0f), 0.0f);
}

// A darker frame at the exposure that lies so many stops below the reference.
Exposure choose_frame(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, float stops,
                      const effect_param& tuning) {
    const float next = bracket.reference().ev - bracket.below_reference().ev;
    const std::size_t darkest = darkest_used(bracket, tuning);
    const float most = bracket.reference().ev - bracket.exposures[darkest].ev;
    // The one next to the reference has less noise, but clips earlier.
    return next >= stops ? Exposure{darker.back(), std::exp2(next - stops), kLumaBits}
                         : Exposure{darker[darkest], std::exp2(most - stops), kLumaBits};
}

// The scene at an exposure below the reference, of which a darker one knows what the reference clips.
LumaRatio complete_exposure(const Exposure& darker, const Exposure& reference, int bayer) {
    cv::Mat mixed(reference.samples.size(), CV_32SC1), samples;
    blend_exposures(darker, reference, mixed);
    cv::min(mixed, static_cast<double>(white_level(kLumaBits)), mixed);
    mixed.convertTo(samples, CV_16U);
    return bayerCvtYRatio(samples, bayer);
}

// The scene from the exposure that shows its brightest lights white to one that opens the shadows. `darker` is empty
// when the reference clips nothing: then it knows all.
std::vector<LumaRatio> split_exposures(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                       const _tag_RAWImage& merged, float scale_ev, const effect_param& tuning) {
    const cv::Mat samples = as_mat(merged);
    const LumaRatio reference = bayerCvtYRatio(samples, merged.bayer);
    const float range = range_of_lights(bracket, tuning);
    const float drc = std::max(merged.adrc_gain, 1.0f); // the merge has applied it to the reference alone
    std::vector<LumaRatio> exposures;
    for (const float stops : {range, range / 2}) {
        const float gain = std::exp2(-stops) / drc;
        if (range < 0)
            exposures.push_back({expose_luma(reference.luma, std::clamp(gain, 1.0f, std::exp2(scale_ev))), {}});
        else if (darker.empty())
            exposures.push_back({expose_luma(reference.luma, gain), {}});
        else
            exposures.push_back(complete_exposure(choose_frame(bracket, darker, stops, tuning),
                                                  {samples, gain, kLumaBits}, merged.bayer));
    }
    exposures.push_back(range < 0 ? LumaRatio{exposures[0].luma, reference.ratio} : reference);
    exposures.push_back({expose_luma(reference.luma, std::exp2(scale_ev)), {}});
    return exposures;
}

// Where the darker exposures cannot stand in for the lights that the reference clips: something moved, and they show
// less than white there.
cv::Mat find_ghosts(const AlignedBracket& bracket, bool still, const std::vector<LumaRatio>& exposures, float gain) {
    const cv::Mat& moved = bracket.masks.ghosts;
    if (!still && !darker_in_place(bracket)) return cv::Mat(moved.size(), CV_8UC1, cv::Scalar(255));
    const GammaTable& codes = build_gamma_lut();
    const int white = static_cast<int>(codes.size()) - 1;
    cv::Mat shown, darkest, ghosts;
    cv::resize(exposures[kReference].luma, shown, moved.size(), 0, 0, cv::INTER_AREA);
    cv::resize(exposures[0].luma, darkest, moved.size(), 0, 0, cv::INTER_AREA);
    const int expected = codes[static_cast<std::size_t>(0.7f * std::min(gain, 1.0f) * static_cast<float>(white))];
    ghosts = moved & (shown > 0.9 * white) & (darkest < expected);
    cv::dilate(ghosts, ghosts, {});
    cv::boxFilter(ghosts, ghosts, CV_8U, {3, 3});
    return ghosts;
}

// Lifts the mid-tones of people alone: a face in the shade is dark beside what is around it.
void lift_people(const cv::Mat& mask, float face_gamma, cv::Mat& luma) {
    if (mask.empty() || std::abs(face_gamma - 1) < 0.01f) return;
    const float white = static_cast<float>(white_level(kLumaBits));
    const EnlargedPlane<std::uint8_t> people(mask, luma.cols, luma.rows);
    parallel_ranges(luma.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, share(static_cast<std::size_t>(luma.cols));
        for (int y = begin; y < end; ++y) {
            people.row(y, scratch, share.data());
            auto* row = luma.ptr<std::int16_t>(y);
            for (int x = 0; x < luma.cols; ++x) {
                const float value = row[x];
                const float lift = 2 * (face_gamma - 1) * value * (1 - value / white); // none for black and white
                row[x] =
                    static_cast<std::int16_t>(std::min(value + share[static_cast<std::size_t>(x)] / 255 * lift, white));
            }
        }
    });
}

} // namespace

FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                            const _tag_RAWImage& merged, const effect_param& tuning, cv::Mat& output) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    constexpr float kHighGain = 40;
    const bool still = stands_still(bracket, tuning);
    const float scale_ev =
        choose_scale_ev(bracket.reference().gray, merged.totalGain, merged.luxIndex, bracket.people.any, tuning);
    std::vector<LumaRatio> exposures = split_exposures(bracket, darker, merged, scale_ev, tuning);
    const float darkest_gain = std::exp2(-range_of_lights(bracket, tuning)) / std::max(merged.adrc_gain, 1.0f);
    const FusionSettings settings = {find_ghosts(bracket, still, exposures, darkest_gain), bracket.people.mask,
                                     tuning.use_portrait != 0, merged.totalGain > kHighGain, tuning.curve_highlight};
    LumaRatio fused = RawHDRFusion_1(exposures, settings);
    lift_people(bracket.people.mask, choose_tone(light_of_scene(bracket, merged), tuning).face_gamma, fused.luma);
    YRatioCvtBayer(fused, output);
    if (tuning.tone_length >= 1)
        raw_dro(output, merged.bayer, merged.depth, {tuning.tone_length, tuning.tone_contrast}, 1);
    return still ? FusionResult::kFused : FusionResult::kNotFused;
}

} // namespace nyxe
