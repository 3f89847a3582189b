/*
 * Picks a threshold from the total gain of the frame and runs the wavelet denoiser on its samples
 * in place.
 */
#include "nyxa/denoise/soft_calming.h"

#include <algorithm>

#include "base/mat.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

// The tuning value only selects a line. Gain 1 gives 1.0 on the first and 0.5 on the second; they
// level off at gains 26 and 36.
float threshold_for(float gain, const effect_param& tuning) {
    return tuning.wavelet_threshold > 1 ? std::clamp((3 * gain + 12) / 15, 0.25f, 6.0f)
                                        : std::clamp((1.5f * gain + 6) / 15, 0.25f, 4.0f);
}

} // namespace

void calm_softly(const _tag_RAWImage& darkest, const effect_param& tuning) {
    cv::Mat samples = as_mat(darkest);
    wavelet_denoise_raw(samples, threshold_for(darkest.totalGain, tuning), darkest.depth, NoiseTest::kEachAlone);
}

} // namespace nyxe
