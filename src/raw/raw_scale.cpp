#include "raw/raw_scale.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

// A gain to the nearest whole number. At 10 bits, where fixed point would tint the picture by a percent, nothing less
// keeps gray gray.
class RoundedGain {
public:
    RoundedGain(float gain, std::uint32_t white) : gain_(gain), white_(static_cast<float>(white)) {}

    std::uint16_t operator()(std::uint16_t sample) const {
        return static_cast<std::uint16_t>(
            static_cast<int>(std::min(static_cast<float>(sample) * gain_ + 0.5f, white_)));
    }

private:
    float gain_;
    float white_;
};

// Even and odd columns have a gain of their own, and so have even and odd rows.
template <class Gain> void scale_samples(const cv::Mat& src, cv::Mat& dst, const std::array<Gain, 4>& gains) {
    QV_ASSERT(src.size() == dst.size() && src.elemSize() == 2 && dst.elemSize() == 2);
    const auto from = view_of<const std::uint16_t>(src);
    const auto to = view_of<std::uint16_t>(dst);
    parallel_rows(from.height(), from.width(), [&](int y) {
        // One pointer in the loop, so that it runs on whole vectors also when a frame is scaled in place.
        std::uint16_t* row = to.row(y);
        const int width = from.width();
        if (row != from.row(y)) std::memcpy(row, from.row(y), static_cast<std::size_t>(width) * sizeof *row);
        const Gain even = gains[y % 2 * 2];
        const Gain odd = gains[y % 2 * 2 + 1];
        int x = 0;
        for (; x + 1 < width; x += 2) {
            row[x] = static_cast<std::uint16_t>(even(row[x]));
            row[x + 1] = static_cast<std::uint16_t>(odd(row[x + 1]));
        }
        if (x < width) row[x] = static_cast<std::uint16_t>(even(row[x]));
    });
}

void scale_samples(const cv::Mat& src, cv::Mat& dst, ClippedGain gain) {
    scale_samples<ClippedGain>(src, dst, {gain, gain, gain, gain});
}

} // namespace

void ConvertRawToCertainBit(const cv::Mat& src, cv::Mat& dst, int from_bits, int to_bits) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    if (from_bits == to_bits) return;
    scale_samples(src, dst, ClippedGain(1u << (to_bits - from_bits + 10), white_level(to_bits)));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

void scaleRaw(const cv::Mat& src, cv::Mat& dst, int bits, float gain) {
    scale_samples(src, dst, ClippedGain(static_cast<std::uint32_t>(gain_q10(std::max(gain, 0.0f))), white_level(bits)));
}

void revert_scale_colors(cv::Mat& frame, const float* wb_gains, int bayer, float scale, int bits) {
    QV_ASSERT(is_bayer_order(bayer));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "write data to the output, the address is %p\n", static_cast<void*>(frame.data));
    const std::array<float, 4> wb = bayer_spread(wb_gains, bayer);
    const auto gain = [&](std::size_t position) {
        return RoundedGain(scale / usable_gain(wb[position]), white_level(bits));
    };
    scale_samples<RoundedGain>(frame, frame, {gain(0), gain(1), gain(2), gain(3)});
}

} // namespace nyxe
