#include "nyxa/tone/single_raw_hdr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/blend/synthetic_exposures.h"
#include "nyxa/tone/equalise.h"
#include "nyxa/tone/even_tone.h"
#include "nyxa/tone/local_tone.h"
#include "nyxa/tone/spline_curve.h"
#include "nyxa/tone/tone_map.h"
#include "nyxa/tone/wide_frame.h"

namespace nyxe {

namespace {

constexpr int kExposureBits = 12;

// The frame in gray, small, for all decisions about tone: CV_32FC1, 1 = white.
cv::Mat small_luminance(const cv::Mat& frame, int bayer) {
    constexpr int kColumns = 512;
    const int cells = std::max(frame.cols / 2 / kColumns, 1); // that each pixel stands for, in both directions
    cv::Mat small(frame.rows / 2 / cells, frame.cols / 2 / cells, CV_32FC1);
    parallel_rows(small.rows, 4 * cells * frame.cols, [&](int y) {
        std::vector<float> sum(static_cast<std::size_t>(small.cols));
        for (int row = cells * y; row < cells * (y + 1); ++row) {
            const CellRow line(frame, row, bayer);
            for (int x = 0; x < small.cols * cells; ++x)
                sum[static_cast<std::size_t>(x / cells)] += line[x].luminance();
        }
        for (int x = 0; x < small.cols; ++x)
            small.at<float>(y, x) = sum[static_cast<std::size_t>(x)] / static_cast<float>(cells * cells);
    });
    return small;
}

void reduce_to_10_bits(cv::Mat& picture) {
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) row[x] = static_cast<std::int16_t>(row[x] >> 2);
    });
}

void lift_faces(cv::Mat& picture, const cv::Mat& portrait_mask, float face_gamma) {
    const std::array<std::uint16_t, 1024> table = midtone_curve(face_gamma);
    cv::Mat mask;
    cv::boxFilter(portrait_mask, mask, -1, {5, 5}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    const EnlargedPlane<std::uint8_t> shares(mask, picture.cols, picture.rows);
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        std::vector<float> scratch;
        std::vector<float> share(static_cast<std::size_t>(picture.cols));
        shares.row(y, scratch, share.data());
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) {
            const int lifted = table[static_cast<std::size_t>(row[x])];
            row[x] = static_cast<std::int16_t>(static_cast<float>(row[x]) + share[static_cast<std::size_t>(x)] / 255 *
                                                                                static_cast<float>(lifted - row[x]));
        }
    });
}

} // namespace

ToneMap Single_Raw_HDR(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings) {
    QV_ASSERT(source.type() == CV_32SC1);
    constexpr std::size_t kLargeFrame = 100000000;
    constexpr float kMostGain = 148;
    constexpr float kLeastRange = -1; // in a darker picture the tone curve would find no mid-tones to bend
    const float range = std::clamp(settings.range, kLeastRange, 7.5f);
    const std::array<float, 5> gains = {1, std::exp2(0.3f * range), std::exp2(0.65f * range), std::exp2(0.85f * range),
                                        std::exp2(range + 0.2f)};

    const cv::Mat luminance = small_luminance(source, bayer);
    const std::vector<cv::Mat> exposures = hdr_frames_downsample(luminance, gains);
    cv::Mat picture =
        Laplacianblending_1(exposures, calc_weight_mask(exposures, kExposureBits), portrait_mask, kExposureBits,
                            settings.protection_centre, even_tone_offsets(luminance, gains));
    equalise(picture, portrait_mask.empty() ? 1.0f : 0.5f, source.total() < kLargeFrame ? 2 : 4);
    reduce_to_10_bits(picture);
    if (settings.strength >= 1) dro_core_process(picture, {settings.strength, settings.contrast});
    if (std::abs(settings.face_gamma - 1) > 0.01f && !portrait_mask.empty())
        lift_faces(picture, portrait_mask, settings.face_gamma);

    const float most_gain = std::clamp(std::exp2(range + 0.5f), 1.0f, kMostGain);
    return fit_tone_map(luminance, picture, most_gain, portrait_mask);
}

} // namespace nyxe
