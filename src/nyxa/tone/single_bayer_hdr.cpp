/*
 * Makes several exposures from one frame, blends them, and brightens the frame by the ratio of the
 * blend to its own luminance. The ratio is taken on the small pictures, smoothed, and only then
 * applied to the frame in place.
 */
#include "nyxa/tone/single_bayer_hdr.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/blend/synthetic_exposures.h"
#include "nyxa/tone/gain_map.h"
#include "raw/raw_scale.h"

namespace nyxe {

void Single_Bayer_HDR(cv::Mat& frame, int bayer, int bits, const cv::Mat& portrait_mask, float hdr_bit,
                      float face_strength, Method method) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    constexpr int kExposureBits = 12;
    constexpr float kMostGain = 64;
    cv::Mat scaled = frame;
    if (method != Method::kPlain) {
        // A matrix of its own, since the frame's values are needed unscaled at the end. Ten bits
        // are multiplied by 32, and `bits` may be 15 at most.
        scaled = cv::Mat(frame.size(), CV_16UC1);
        scaleRaw(frame, scaled, 15, static_cast<float>(1 << (15 - bits)));
    }
    const auto [luminance, exposures] = raw_hdrframes_down2(scaled, bayer, hdr_bit);
    const cv::Mat picture = Laplacianblending(exposures, calc_weight_mask(exposures, kExposureBits), portrait_mask,
                                              kExposureBits, face_strength, method);
    cv::Mat gain(picture.size(), CV_32FC1);
    // `light` gives the structured binding a name that a C++17 lambda may capture.
    parallel_rows(gain.rows, gain.cols, [&, &light = luminance](int y) {
        const auto* from = light.ptr<std::uint16_t>(y);
        const auto* to = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < gain.cols; ++x) {
            // The 12-bit picture has four levels per table entry; 8 takes the 12-bit linear result
            // to 15 bits. An entry of 1000 over a luminance of 2000 gives gain 4.
            const float wanted = 8.0f * static_cast<float>(dro_degamma_lut()[static_cast<std::size_t>(to[x] >> 2)]);
            gain.at<float>(y, x) = std::clamp(wanted / std::max(static_cast<float>(from[x]), 1.0f), 1.0f, kMostGain);
        }
    });
    cv::blur(gain, gain, {3, 3});
    apply_gain_map(frame, gain, static_cast<float>(white_level(bits)));
}

} // namespace nyxe
