#include "nyxa/demosaiced/demosaic_preprocess.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/spare_memory.h"
#include "nyxa/deghost/masks.h"
#include "raw/raw_filters.h"
#include "raw/raw_scale.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

// `work` is scratch.
void calm(cv::Mat& frame, cv::Mat& work, float gain, int bits, int bayer) {
    if (gain >= 1)
        wavelet_denoise_raw(frame, std::clamp((1.5f * gain + 15) / 15, 0.5f, 4.0f), bits, NoiseTest::kEachAlone);
    else
        fastRawDenoise(frame, work, (10 * gain + 8) / 1000, bits, bayer);
}

cv::Mat brighten(const cv::Mat& frame, float gain, int bits) {
    cv::Mat result = spare_mat(frame.rows, frame.cols, CV_16UC1);
    scaleRaw(frame, result, bits, gain);
    return result;
}

// Where the darkest exposure shows another light than the reference. The search for ghosts leaves out what is very
// dark, and a lamp that moved would come out twice.
cv::Mat compare_lights(const AlignedExposure& darkest, const AlignedExposure& reference) {
    constexpr int kDifferent = 64; // gray levels, beyond the noise of a single dark frame
    cv::Mat dark, shown, difference;
    cv::blur(darkest.matched, dark, {3, 3});
    cv::blur(reference.matched, shown, {3, 3});
    cv::absdiff(dark, shown, difference);
    cv::Mat moved = difference > kDifferent;
    open_mask_cross(moved, 1);
    dilate_mask_cross(moved, 3);
    return moved;
}

} // namespace

DarkerPlanes demosaic_preprocess(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                 const _tag_RAWImage& merged, float first_gain) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const std::vector<AlignedExposure>& exposures = bracket.exposures;
    const float stops = bracket.reference().ev - bracket.below_reference().ev;
    const float drc = std::max(merged.adrc_gain, 1.0f); // the merge has applied it to the reference alone
    DarkerPlanes planes;
    planes.brightened = spare_mat(merged.height, merged.width, CV_16UC1);
    // Lamps would come out double if the darkest of three, of which the search for ghosts sees little, lay elsewhere.
    const bool three = darker.size() > 1 && exposures[0].homography;
    if (three) {
        planes.frames = darker;
        calm(planes.frames[0], planes.brightened, first_gain, merged.depth, merged.bayer);
    } else {
        // The exposure between the two that there are.
        planes.frames = {darker.back(), brighten(darker.back(), std::exp2(stops / 2), merged.depth)};
    }
    scaleRaw(darker.back(), planes.brightened, merged.depth, std::exp2(stops) * drc);

    const GhostMasks& masks = bracket.masks;
    const cv::Size size(merged.width, merged.height);
    planes.hl_ghost = soften_mask(masks.bright_ghosts, 9, size);
    const cv::Mat ghosts = masks.ghosts | compare_lights(exposures[0], bracket.reference());
    planes.base_ghost = soften_mask(ghosts & (masks.bright_ghosts == 0), 5, size);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return planes;
}

} // namespace nyxe
