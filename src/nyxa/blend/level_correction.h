// Keeps the coarse levels of a blend within range. Mixed exposures can leave a level with areas below black or above
// white; the level is then compressed a little and raised, and finer detail follows where exposures meet.
#pragma once

#include <opencv2/core.hpp>

#include "base/log.h"

namespace nyxe {

struct CompressionRules {
    int protection_centre;    // 8-bit brightness from which on pixels take the full compression
    float protection_falloff; // how softly it fades toward the dark, in squared levels
    float face_limit;         // most compression of a level that shows a face, on any level
    float fine_face_limit;    // the same below level 4
};

// Compresses `level` (CV_16SC1, `bits` significant bits) in place and returns its gain, at most 1. Pixels that `faces`
// (CV_8UC1 of the level's size, or empty) marks are raised without being compressed.
float axb_adjustFusion(cv::Mat& level, const cv::Mat& faces, int bits, int level_number, const CompressionRules& rules);

// 255 where both the image and its weights have an edge, else 0. Both are CV_16SC1 and of one size.
cv::Mat calc_transition_region(const cv::Mat& weights, const cv::Mat& image, int bits);

// Pulls a face that the blend has darkened back to the brightness of `reference`; `share` gives the reference's share
// of 256 for a pixel's weight and mask.
template <class Share>
void face_Keepnormal(const cv::Mat& reference, cv::Mat& fused, const cv::Mat& weights, const cv::Mat& faces,
                     double tolerance, int least_mask, Share share) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    constexpr int kFace = 33;
    std::int64_t lum_ref = 0;
    std::int64_t lum_dst = 0;
    for (int y = 0; y < fused.rows; ++y)
        for (int x = 0; x < fused.cols; ++x)
            if (faces.at<std::uint8_t>(y, x) >= kFace) {
                lum_ref += reference.at<std::int16_t>(y, x);
                lum_dst += fused.at<std::int16_t>(y, x);
            }
    PRAX_qv::logPrint(PRAX_qv::kDebug, "lum_ref=%d,lum_dst=%d", static_cast<int>(lum_ref), static_cast<int>(lum_dst));
    const bool darkened = static_cast<double>(lum_dst) * tolerance < static_cast<double>(lum_ref);
    for (int y = 0; darkened && y < fused.rows; ++y)
        for (int x = 0; x < fused.cols; ++x) {
            const int mask = faces.at<std::uint8_t>(y, x);
            if (mask < least_mask) continue;
            const int k = share(weights.at<std::uint16_t>(y, x), mask);
            auto& value = fused.at<std::int16_t>(y, x);
            value = static_cast<std::int16_t>((k * reference.at<std::int16_t>(y, x) + (256 - k) * value) >> 8);
        }
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s out", __func__);
}

} // namespace nyxe
