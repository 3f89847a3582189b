/*
 * Applies up to two corrections of blue to every exposure but the last, the second of them only to
 * the first exposure.
 */
#include "nyxa/denoise/blue_lights.h"

#include "base/mat.h"
#include "raw/blue_highlights.h"

namespace nyxe {

void calm_blue_lights(const std::vector<_tag_RAWImage>& frames, const std::vector<AlignedExposure>& exposures,
                      const effect_param& tuning) {
    // Unlike `size() - 1`, this cannot wrap around for an empty list.
    for (std::size_t i = 0; i + 1 < exposures.size(); ++i) {
        cv::Mat samples = as_mat(frames[i]);
        if (tuning.hl_blue_enable != 0) reduce_hl_blue(samples, exposures[i].colours, frames[i].bayer, frames[i].depth);
        if (tuning.raw_blend != 0 && i == 0) warm_blue(samples, exposures[i].colours, frames[i].bayer, frames[i].depth);
    }
}

} // namespace nyxe
