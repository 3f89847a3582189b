// Fuses the exposures as linear RAW frames, without demosaicing. The darkest sets the scale; each brighter one, with
// less noise, takes over where its weight map allows.
#pragma once

#include <cstddef>
#include <vector>

#include <opencv2/core.hpp>

#include "base/methods.h"
#include "base/records.h"
#include "nyxa/deghost/aligned_bracket.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/tone/tone_choice.h"

namespace nyxe {

// The exposures below the reference as one frame, and how it meets the reference.
struct DarkerExposures {
    cv::Mat samples; // CV_16UC1, 15 bits; white is that of the darkest one that is of use
    cv::Mat weights; // of the reference against them, for a plain blend: 0..128, thumbnail size
};

// Takes the noise of the darkest exposure, which no denoiser has seen. That comes before it is moved: what lies between
// two samples has less noise, but blotches as strong as before.
void calm_darkest(const _tag_RAWImage& darkest, const effect_param& tuning);

// Takes noise of the merged frame: in some camera states the tuning has left it more than in others.
void calm_merged(const _tag_RAWImage& merged);

// `darker` are the aligned frames below the reference, whose samples are rewritten. Brings the darkest to its scale,
// which can be done before people are found.
void prepare_darkest(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, int depth,
                     const effect_param& tuning);

// `reference` is its own frame.
DarkerExposures pre_linear_fusion(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                  const _tag_RAWImage& reference, const effect_param& tuning,
                                  Method method = Method::kBest);

// The darkest exposure that is of use.
std::size_t darkest_used(const AlignedBracket& bracket, const effect_param& tuning);

// What decides how bright the picture becomes.
SceneLight light_of_scene(const AlignedBracket& bracket, const _tag_RAWImage& merged);

// Whether so little has moved and changed that the exposures can be fused.
bool stands_still(const AlignedBracket& bracket, const effect_param& tuning);

enum class FusionResult {
    kFused,
    // Much has moved or changed: the picture is the merged reference. The darker exposures still show in the lights
    // that stood still, if there is no doubt that they are in place.
    kNotFused
};

// Fuses the merged reference with them and tone-maps the result into `output`, a 16-bit matrix of its size. However
// much has moved, the picture is equally bright. `darker` may be empty where none of them can show; its samples are
// used up. `fused` is memory to work in: a 32-bit matrix of that size, which is made when it isn't there.
FusionResult linearfusion_vantoplus(const AlignedBracket& bracket, const DarkerExposures& darker,
                                    const _tag_RAWImage& merged, const effect_param& tuning, const Methods& methods,
                                    cv::Mat& fused, cv::Mat& output);

// For scenes that want a single exposure: brightens the merged reference into `output`.
void brighten_alone(const AlignedBracket& bracket, const _tag_RAWImage& merged, const effect_param& tuning,
                    Method method, cv::Mat& output);

} // namespace nyxe
