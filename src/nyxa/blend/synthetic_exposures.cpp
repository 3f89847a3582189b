/*
 * Makes several gamma-encoded exposures of a single linear picture by multiplying it with gains
 * and reading a tone curve. One path takes a gray float picture and interpolates the curve to
 * 16384 steps; the other halves a Bayer frame, mixes one luminance from each 2x2 cell and reads
 * the 1024 steps directly. Both allocate their planes first and then fill them in parallel by
 * rows, so that tasks share only what they read.
 */
#include "nyxa/blend/synthetic_exposures.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/bayer.h"
#include "base/log.h"
#include "base/parallel.h"
#include "base/tone_tables.h"

namespace nyxe {

namespace {

// The encoding at 14 bits of input and 12 of output: fine enough that smooth shadows stay smooth.
class FineGamma {
public:
    FineGamma() {
        const ToneTable& gamma = dro_gamma_lut();
        for (std::size_t i = 0; i < table_.size(); ++i) {
            const std::size_t low = i >> 4;
            const int high = gamma[std::min<std::size_t>(low + 1, 1023)];
            // The weights 16 - f and f make the sum 16 times too large; the shift by 6 undoes that
            // and drops two more bits. Entry 24 has low = 1 and f = 8, so it is the mean of
            // gamma[1] and gamma[2], divided by 4.
            table_[i] =
                static_cast<std::int16_t>((gamma[low] * 16 + (high - gamma[low]) * static_cast<int>(i & 15)) >> 6);
        }
    }

    // `value` is 0 or more; from 1 on it counts as white.
    std::int16_t operator()(float value) const {
        // 0.5 reads entry 8192; 1.0 would read 16384, one past the end, and is held at 16383.
        return table_[static_cast<std::size_t>(std::min(value * kSize, static_cast<float>(kSize - 1)))];
    }

private:
    static constexpr int kSize = 1 << 14;

    std::array<std::int16_t, kSize> table_;
};

} // namespace

std::vector<cv::Mat> hdr_frames_downsample(const cv::Mat& luminance, const std::array<float, 5>& gains) {
    static const FineGamma gamma;
    std::vector<cv::Mat> planes(gains.size());
    for (cv::Mat& plane : planes) plane.create(luminance.size(), CV_16SC1);
    parallel_rows(luminance.rows, luminance.cols, [&](int y) {
        const auto* in = luminance.ptr<float>(y);
        for (std::size_t k = 0; k < gains.size(); ++k) {
            auto* out = planes[k].ptr<std::int16_t>(y);
            for (int x = 0; x < luminance.cols; ++x) out[x] = gamma(in[x] * gains[k]);
        }
    });
    return planes;
}

VirtualExposures raw_hdrframes_down2(const cv::Mat& frame, int bayer, float hdr_bit) {
    QV_ASSERT(frame.elemSize() == 2);
    const ToneTable& gamma = dro_gamma_lut();
    const std::array<int, 4> at = bayer_positions(bayer);
    // In units of 1/1024: for hdr_bit = 5 they are 32, 100, 256 and 1176. The first spreads the
    // luminance over the whole table, as (32767 * 32) >> 10 is 1023; larger ones reach its end
    // sooner. The product can exceed 32 bits when hdr_bit is above about 10.8.
    const std::int64_t gains[] = {32, static_cast<int>(1024 * std::exp2(0.33f * hdr_bit - 5)),
                                  static_cast<int>(1024 * std::exp2(0.6f * hdr_bit - 5)),
                                  static_cast<int>(1024 * std::exp2(hdr_bit - 5 + 0.2f))};
    VirtualExposures exposures = {cv::Mat(frame.rows / 2, frame.cols / 2, CV_16UC1), {}};
    exposures.planes.resize(std::size(gains));
    for (cv::Mat& plane : exposures.planes) plane.create(exposures.luminance.size(), CV_16SC1);
    parallel_rows(frame.rows / 2, frame.cols / 2, [&](int y) {
        const std::uint16_t* rows[2] = {frame.ptr<std::uint16_t>(2 * y), frame.ptr<std::uint16_t>(2 * y + 1)};
        for (int x = 0; x < frame.cols / 2; ++x) {
            const auto sample = [&](BayerChannel channel) { return rows[at[channel] / 2][2 * x + at[channel] % 2]; };
            const int r = sample(kRed);
            const int g = (sample(kGreenOnRed) + sample(kGreenOnBlue)) >> 1;
            const int b = sample(kBlue);
            // The weights add up to 8, so gray keeps its value, while r = 8000 with g = b = 0
            // gives 6000.
            const int value = std::min((r + g + b + 5 * std::max({r, g, b})) >> 3, 32767);
            exposures.luminance.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(value);
            for (std::size_t k = 0; k < std::size(gains); ++k) {
                const auto index = static_cast<std::size_t>(std::min<std::int64_t>((value * gains[k]) >> 10, 1023));
                exposures.planes[k].at<std::int16_t>(y, x) = static_cast<std::int16_t>(gamma[index] >> 2);
            }
        }
    });
    return exposures;
}

} // namespace nyxe
