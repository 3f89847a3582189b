/*
 * Brightens a Bayer frame locally without tone-mapping its samples directly. A luminance thumbnail
 * is encoded to 10 bits, goes through dro_core_process and, if wanted, a midtone curve, and is
 * decoded again. The ratio of the result to the untouched thumbnail is the gain map, which
 * apply_gain_map stretches over the frame. As the four colours of a place get nearly the same
 * gain, hues hold until samples reach white.
 */
#include "nyxa/tone/raw_dro.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "base/bayer.h"
#include "base/log.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/tone/gain_map.h"
#include "nyxa/tone/spline_curve.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Has to be even, so that every block starts at the same place in the 2 x 2 colour pattern.
constexpr int kBlock = 4; // samples of the frame for one pixel of the thumbnail, in both directions

// 12-bit luminance that leans toward the brightest channel; a gray frame comes out at twice its brightness.
cv::Mat downsample(const cv::Mat& frame, int bayer, int bits) {
    const std::array<int, 4> channels = bayer_channels(bayer);
    cv::Mat thumbnail(frame.rows / kBlock, frame.cols / kBlock, CV_16SC1);
    parallel_rows(thumbnail.rows, kBlock * frame.cols, [&](int y) {
        for (int x = 0; x < thumbnail.cols; ++x) {
            std::array<int, 4> sum{};
            for (int row = 0; row < kBlock; ++row) {
                const auto* in = frame.ptr<std::uint16_t>(kBlock * y + row) + kBlock * x;
                for (int column = 0; column < kBlock; ++column)
                    sum[static_cast<std::size_t>(channels[row % 2 * 2 + column % 2])] += in[column];
            }
            // A block has eight green samples but four red and four blue, so green is halved to
            // match.
            const int green = (sum[kGreenOnRed] + sum[kGreenOnBlue]) / 2;
            const int brightest = std::max({sum[kRed], green, sum[kBlue]});
            // A gray 10-bit block of 100 has sums of 400, so 3200 >> 2 gives 800, where 400 would
            // be its 12-bit value. From half of white on, gray blocks thus end at 4095. `bits`
            // must be at least 8 for the shift.
            const int value = (sum[kRed] + green + sum[kBlue] + 5 * brightest) >> (bits - 8);
            thumbnail.at<std::int16_t>(y, x) = static_cast<std::int16_t>(std::min(value, 4095));
        }
    });
    return thumbnail;
}

// Replaces every value by table[value >> shift].
template <class Table> cv::Mat look_up(const cv::Mat& image, const Table& table, int shift) {
    // The result is a new image, as raw_dro still needs the luminance after encoding it.
    cv::Mat result(image.size(), CV_16SC1);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x)
            result.at<std::int16_t>(y, x) =
                static_cast<std::int16_t>(table[static_cast<std::size_t>(image.at<std::int16_t>(y, x) >> shift)]);
    return result;
}

cv::Mat gain_map(const cv::Mat& before, const cv::Mat& after) {
    constexpr float kMostGain = 32;
    cv::Mat gain(before.size(), CV_32FC1);
    for (int y = 0; y < gain.rows; ++y)
        for (int x = 0; x < gain.cols; ++x) {
            const int from = before.at<std::int16_t>(y, x);
            const int to = after.at<std::int16_t>(y, x);
            // Black would divide by zero and keeps its samples. The lower limit means that the
            // frame is never darkened: 200 to 500 gives 2.5, but 200 to 150 gives 1.
            gain.at<float>(y, x) =
                from == 0 ? 1 : std::clamp(static_cast<float>(to) / static_cast<float>(from), 1.0f, kMostGain);
        }
    return gain;
}

} // namespace

void raw_dro(cv::Mat& frame, int bayer, int bits, const dro_core_param& tone, float face_gamma) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    QV_ASSERT(frame.elemSize() == 2);
    const cv::Mat luminance = downsample(frame, bayer, bits);
    ToneTable encode = dro_gamma_lut();
    // Brings the entries down to the 10-bit codes that dro_core_process takes.
    for (std::uint16_t& value : encode) value >>= 4;
    cv::Mat picture = look_up(luminance, encode, 2);
    dro_core_process(picture, tone);
    // Comes after the local tone, so that it bends the codes already adjusted and ends up in the
    // same gain map. A gamma of 1.005 is skipped as having no visible effect.
    if (std::abs(face_gamma - 1) > 0.01f) picture = look_up(picture, midtone_curve(face_gamma), 0);

    // Both sides have to be linear here, since the gains multiply the frame's linear samples.
    const cv::Mat gain = gain_map(luminance, look_up(picture, dro_degamma_lut(), 0));
    apply_gain_map(frame, gain, static_cast<float>(white_level(bits)));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

} // namespace nyxe
