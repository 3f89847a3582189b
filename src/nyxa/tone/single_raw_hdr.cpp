/*
 * Tones a luminance copy of 512 columns and fits a gain map between the copy and its toned
 * picture; the frame itself is only read.
 */
#include "nyxa/tone/single_raw_hdr.h"

#include "base/log.h"
#include "nyxa/tone/even_tone.h"

namespace nyxe {

ToneMap Single_Raw_HDR(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings) {
    QV_ASSERT(source.type() == CV_32SC1);
    constexpr int kColumns = 512;
    const cv::Mat luminance = small_luminance(source, bayer, kColumns);
    // The tiles follow the pixel count of the full frame, not the copy's.
    const cv::Mat picture = tone_picture(luminance, even_tone_offsets(luminance, exposure_gains(settings.range)),
                                         portrait_mask, settings, contrast_tiles(source.total()));
    return fit_tone_map(luminance, picture, most_gain(settings.range), portrait_mask);
}

} // namespace nyxe
