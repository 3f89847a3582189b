#include "nyxa/denoise/soft_calming.h"

#include <algorithm>

#include "base/mat.h"
#include "base/spare_memory.h"
#include "raw/raw_filters.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

float threshold_for(float gain, const effect_param& tuning) {
    if (tuning.demosaic_mode != 0) return std::clamp((1.5f * gain + 15) / 15, 0.5f, 4.0f);
    return tuning.wavelet_threshold > 1 ? std::clamp((3 * gain + 12) / 15, 0.25f, 6.0f)
                                        : std::clamp((1.5f * gain + 6) / 15, 0.25f, 4.0f);
}

} // namespace

void calm_softly(const _tag_RAWImage& darkest, const effect_param& tuning) {
    cv::Mat samples = as_mat(darkest);
    const float gain = darkest.totalGain;
    if (tuning.demosaic_mode != 0 && gain < 1) { // hardly any noise
        cv::Mat work = spare_mat();
        fastRawDenoise(samples, work, (10 * gain + 8) / 1000, darkest.depth, darkest.bayer);
        return;
    }
    wavelet_denoise_raw(samples, threshold_for(gain, tuning), darkest.depth, NoiseTest::kEachAlone);
}

} // namespace nyxe
