/*
 * Averages a linear Bayer frame into a small gray copy and works out from that how the picture
 * should look. tone_picture multiplies the copy into five exposures, blends them, evens out the
 * contrast, then lifts shadows and faces in place. The order matters: blending and equalising come
 * before the reduction from 12 to 10 bits, and lift_faces after it, because its table has 1024
 * entries. exposure_gains and most_gain hold the range to the same limits, so both describe the
 * same scene.
 */
#include "nyxa/tone/toned_picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/parallel.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/blend/synthetic_exposures.h"
#include "nyxa/tone/equalise.h"
#include "nyxa/tone/local_tone.h"
#include "nyxa/tone/spline_curve.h"
#include "nyxa/tone/wide_frame.h"

namespace nyxe {

namespace {

constexpr int kExposureBits = 12;

// In a darker picture the tone curve would find no mid-tones to bend.
float within_limits(float range) { return std::clamp(range, -1.0f, 7.5f); }

// 4095 becomes 1023, the last index that the table in lift_faces has.
void reduce_to_10_bits(cv::Mat& picture) {
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) row[x] = static_cast<std::int16_t>(row[x] >> 2);
    });
}

void lift_faces(cv::Mat& picture, const cv::Mat& portrait_mask, float face_gamma) {
    const std::array<std::uint16_t, 1024> table = midtone_curve(face_gamma);
    cv::Mat mask;
    // Softens the mask before it is enlarged, so that the lift fades out around a face instead of
    // ending at a hard edge.
    cv::boxFilter(portrait_mask, mask, -1, {5, 5}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    const EnlargedPlane<std::uint8_t> shares(mask, picture.cols, picture.rows);
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        std::vector<float> scratch;
        std::vector<float> share(static_cast<std::size_t>(picture.cols));
        shares.row(y, scratch, share.data());
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) {
            const int lifted = table[static_cast<std::size_t>(row[x])];
            // The mask sets how far a sample moves to its lifted value: with 400, a lifted 480 and
            // a share of 51 of 255, it becomes 416.
            row[x] = static_cast<std::int16_t>(static_cast<float>(row[x]) + share[static_cast<std::size_t>(x)] / 255 *
                                                                                static_cast<float>(lifted - row[x]));
        }
    });
}

} // namespace

cv::Mat small_luminance(const cv::Mat& frame, int bayer, int columns, Method method) {
    const auto luminance = method == Method::kPlain ? &Cell::plain_luminance : &Cell::luminance;
    // Rounded down, so that no fewer columns come out than asked for: 2000 cells for 300 columns
    // make blocks of 6 x 6 and 333 columns. The 2 cells left over at the right are dropped.
    const int cells = std::max(frame.cols / 2 / columns, 1); // that each pixel stands for, in both directions
    cv::Mat small(frame.rows / 2 / cells, frame.cols / 2 / cells, CV_32FC1);
    parallel_rows(small.rows, 4 * cells * frame.cols, [&](int y) {
        std::vector<float> sum(static_cast<std::size_t>(small.cols));
        for (int row = cells * y; row < cells * (y + 1); ++row) {
            const CellRow line(frame, row, bayer);
            for (int x = 0; x < small.cols * cells; ++x)
                sum[static_cast<std::size_t>(x / cells)] += (line[x].*luminance)();
        }
        for (int x = 0; x < small.cols; ++x)
            small.at<float>(y, x) = sum[static_cast<std::size_t>(x)] / static_cast<float>(cells * cells);
    });
    return small;
}

std::array<float, 5> exposure_gains(float range) {
    range = within_limits(range);
    // A range of 4 gives about 1, 2.3, 6.1, 10.6 and 18.4.
    return {1, std::exp2(0.3f * range), std::exp2(0.65f * range), std::exp2(0.85f * range), std::exp2(range + 0.2f)};
}

float most_gain(float range) {
    constexpr float kMost = 148;
    // The cap takes hold from a range of about 6.7; below -0.5 the lower limit keeps the gain at
    // 1.
    return std::clamp(std::exp2(within_limits(range) + 0.5f), 1.0f, kMost);
}

cv::Mat tone_picture(const cv::Mat& luminance, const cv::Mat& base_offset, const cv::Mat& portrait_mask,
                     const ToneSettings& settings, int tiles) {
    const std::vector<cv::Mat> exposures = hdr_frames_downsample(luminance, exposure_gains(settings.range));
    cv::Mat picture = Laplacianblending_1(exposures, calc_weight_mask(exposures, kExposureBits), portrait_mask,
                                          kExposureBits, settings.protection_centre, base_offset);
    equalise(picture, portrait_mask.empty() ? 1.0f : 0.5f, tiles);
    reduce_to_10_bits(picture);
    if (settings.strength >= 1) dro_core_process(picture, {settings.strength, settings.contrast});
    // An empty mask must not get to the box filter.
    if (std::abs(settings.face_gamma - 1) > 0.01f && !portrait_mask.empty())
        lift_faces(picture, portrait_mask, settings.face_gamma);
    return picture;
}

} // namespace nyxe
