// Samples times a gain, clipped at the white level: changes of bit depth, digital gains and the output's white balance.
// Source and destination may be the same matrix. All are 16-bit, with one channel.
#pragma once

#include <algorithm>
#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe {

// min(sample * gain / 1024, white), without overflow for any gain.
class ClippedGain {
public:
    constexpr ClippedGain(std::uint32_t gain_q10, std::uint32_t white)
        : gain_(gain_q10), white_(white), largest_(UINT32_MAX / std::max(gain_q10, 1u)) {}

    // Beyond `largest_` every sample ends at the white level.
    constexpr std::uint32_t operator()(std::uint32_t sample) const {
        return std::min((std::min(sample, largest_) * gain_) >> 10, white_);
    }

private:
    std::uint32_t gain_;
    std::uint32_t white_;
    std::uint32_t largest_;
};

constexpr std::uint32_t white_level(int bits) { return (1u << bits) - 1; }

// Samples from here on are clipped: those of 10 bits, the fewest of a sensor, end here when they are brought to more.
constexpr std::uint32_t clipped_level(int bits) { return white_level(10) << (bits - 10); }

// Does nothing when the depths are equal: a separate destination is not written then.
void ConvertRawToCertainBit(const cv::Mat& src, cv::Mat& dst, int from_bits, int to_bits);

void scaleRaw(const cv::Mat& src, cv::Mat& dst, int bits, float gain);

// Takes the white-balance gains (R, G, B) out of a finished frame and brings it to the output's depth, in place.
// `scale` is the ratio between the two depths.
void revert_scale_colors(cv::Mat& frame, const float* wb_gains, int bayer, float scale, int bits);

} // namespace nyxe
