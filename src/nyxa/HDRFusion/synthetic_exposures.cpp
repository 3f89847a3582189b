/*
 * Turns each 2x2 Bayer cell into one gray pixel and encodes that gray at several gains. One entry
 * point takes 18-bit samples and the caller's gains, and interpolates its encoding; the other
 * takes 15-bit samples, derives four gains from the range and reads the table directly. Both
 * weight the brightest channel most and write 12-bit planes. Rows are independent, so they run in
 * parallel.
 */
#include "nyxa/HDRFusion/synthetic_exposures.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/bayer.h"
#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

struct Colour {
    std::int32_t r, g, b;
};

// Reads a row of Bayer cells.
template <class T> class CellRow {
public:
    // A position counts the samples of a cell row by row: 3 means second row, second column. The
    // pointers refer to the frame's own memory, so the frame must outlive this object.
    CellRow(const cv::Mat& frame, int y, const std::array<int, 4>& positions) {
        for (std::size_t channel = 0; channel < 4; ++channel)
            samples_[channel] = frame.ptr<T>(2 * y + positions[channel] / 2) + positions[channel] % 2;
    }

    // `x` counts cells, so samples of one channel lie two apart. The two greens are averaged,
    // rounding down.
    Colour operator[](int x) const {
        return {samples_[kRed][2 * x], (samples_[kGreenOnRed][2 * x] + samples_[kGreenOnBlue][2 * x]) >> 1,
                samples_[kBlue][2 * x]};
    }

private:
    const T* samples_[4];
};

// The encoding at 14 bits of input and 12 of output: fine enough that smooth shadows stay smooth.
class FineGamma {
public:
    static constexpr int kBits = 14;

    FineGamma() {
        const ToneTable& gamma = dro_gamma_lut();
        for (std::size_t i = 0; i < table_.size(); ++i) {
            // The upper 10 bits choose a table entry and the lower 4 the place between it and the
            // next. With entries 1000 and 1040 and a fraction of 8, (16000 + 320) >> 6 is 255: the
            // shift undoes the 16 and drops two bits of output.
            const std::size_t low = i >> 4;
            // The last entry has no successor, so it stands in for its own.
            const int high = gamma[std::min<std::size_t>(low + 1, 1023)];
            table_[i] =
                static_cast<std::int16_t>((gamma[low] * 16 + (high - gamma[low]) * static_cast<int>(i & 15)) >> 6);
        }
    }

    // `value` is on a scale of 0..1; more counts as 1.
    std::int16_t operator()(float value) const {
        // Limited before the cast, so that large gains can't index past the table. The value must
        // not be negative; project() sees to that for its colours.
        return table_[static_cast<std::size_t>(std::min(value * (1 << kBits), static_cast<float>((1 << kBits) - 1)))];
    }

private:
    std::array<std::int16_t, 1 << kBits> table_;
};

std::int32_t project(int r, int g, int b, const Colour& c) {
    constexpr std::int64_t kWhite = (1 << 18) - 1;
    // Weights are in 1024ths. Negative ones can push strong colours below zero: pure green of 1000
    // gives -618 in the red row, which becomes 0.
    const std::int64_t sum = std::int64_t{r} * c.r + std::int64_t{g} * c.g + std::int64_t{b} * c.b;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(sum >> 10, 0, kWhite));
}

// Of the colours as the eye sees them, leaning toward the brightest channel: that one clips first.
std::int32_t visible_luminance(const Colour& c) {
    const std::int32_t r = project(1672, -632, -16, c);
    const std::int32_t g = project(-176, 1416, -216, c);
    const std::int32_t b = project(128, -414, 1515, c);
    // The weights add up to 16, so equal channels keep their value. 1600 in one channel alone
    // gives 1000, where a plain mean would give 533.
    return (7 * std::max({r, g, b}) + 3 * (r + g + b)) >> 4;
}

SyntheticExposures make_planes(const cv::Mat& frame, std::size_t count) {
    const cv::Size half(frame.cols / 2, frame.rows / 2);
    SyntheticExposures result = {cv::Mat(half, CV_16UC1), std::vector<cv::Mat>(count)};
    // Each plane is created separately, because copies of one cv::Mat would share their pixels.
    for (cv::Mat& plane : result.planes) plane.create(half, CV_16SC1);
    return result;
}

} // namespace

SyntheticExposures hdr_frames_downsample(const cv::Mat& frame, int bayer, const std::array<float, 5>& gains) {
    QV_ASSERT(frame.type() == CV_32SC1);
    static const FineGamma gamma;
    const std::array<int, 4> positions = bayer_positions(bayer);
    SyntheticExposures result = make_planes(frame, gains.size());
    parallel_rows(frame.rows / 2, frame.cols / 2, [&](int y) {
        const CellRow<std::int32_t> cells(frame, y, positions);
        auto* luminance = result.luminance.ptr<std::uint16_t>(y);
        for (int x = 0; x < frame.cols / 2; ++x) {
            const std::int32_t value = visible_luminance(cells[x]);
            luminance[x] = static_cast<std::uint16_t>(value >> 2);
            // The gain is applied to the full 18 bits, not to the shortened luminance. 65536 is
            // 0.25 of white; a gain of 2 reads entry 8192, and a gain of 8 ends at the last entry.
            for (std::size_t k = 0; k < gains.size(); ++k)
                result.planes[k].ptr<std::int16_t>(y)[x] = gamma(static_cast<float>(value) * 0x1p-18f * gains[k]);
        }
    });
    return result;
}

SyntheticExposures raw_hdrframes_down2(const cv::Mat& frame, int bayer, float hdr_bit) {
    QV_ASSERT(frame.elemSize() == 2);
    const ToneTable& gamma = dro_gamma_lut();
    const std::array<int, 4> positions = bayer_positions(bayer);
    // In 1024ths, with 2^-5 included to get from 15 bits to a 10-bit index. At a range of 3 the
    // last gain is 294: a value of 3000 reads entry 861, against 93 in the darkest plane.
    const int gains[] = {32, static_cast<int>(1024 * std::exp2(0.33f * hdr_bit - 5)),
                         static_cast<int>(1024 * std::exp2(0.6f * hdr_bit - 5)),
                         static_cast<int>(1024 * std::exp2(hdr_bit - 5 + 0.2f))};
    SyntheticExposures result = make_planes(frame, std::size(gains));
    parallel_rows(frame.rows / 2, frame.cols / 2, [&](int y) {
        const CellRow<std::uint16_t> cells(frame, y, positions);
        auto* luminance = result.luminance.ptr<std::uint16_t>(y);
        for (int x = 0; x < frame.cols / 2; ++x) {
            const Colour c = cells[x];
            const int value = std::min((c.r + c.g + c.b + 5 * std::max({c.r, c.g, c.b})) >> 3, 32767);
            luminance[x] = static_cast<std::uint16_t>(value);
            for (std::size_t k = 0; k < std::size(gains); ++k) {
                // The product is taken in 64 bits, since a wide range makes it too large for 32.
                const auto index =
                    static_cast<std::size_t>(std::min<std::int64_t>((std::int64_t{value} * gains[k]) >> 10, 1023));
                result.planes[k].ptr<std::int16_t>(y)[x] = static_cast<std::int16_t>(gamma[index] >> 2);
            }
        }
    });
    return result;
}

} // namespace nyxe
