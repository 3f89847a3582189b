/*
 * Shrinks Bayer frames to small 8-bit pictures through a tone table. The versions by 4 and by 8
 * share one template: it sums the samples of each colour, subtracts black, applies balance and
 * gain, and mixes the toned colours. The version by 2 takes one small pixel from each cell's two
 * greens and leaves balance and gain out. Each output row depends on its own input rows alone, so
 * rows run in parallel.
 */
#include "vanto/raw_downscale.h"

#include <algorithm>
#include <cstddef>

#include "base/bayer.h"
#include "base/parallel.h"
#include "vanto/tone_tables.h"

namespace nyxe::vanto {

namespace {

constexpr std::uint32_t kUsualTone = 4098;

// The blocks cover whole pairs of small pixels; what is left at the right and at the bottom is not looked at.
cv::Mat small_picture(View<const std::uint16_t> frame, int factor) {
    // With factor 8, 3000 rows give 3000 / 16 * 2 = 374, which cover 2992.
    return cv::Mat(frame.height() / (2 * factor) * 2, frame.width() / (2 * factor) * 2, CV_8UC1);
}

int tone_of_level(const ToneTable& tone, int level) {
    // Noise below black gives negative levels, and gain can push bright ones past the table.
    return tone[static_cast<std::size_t>(std::clamp(level, 0, 1023))];
}

template <int kFactor> cv::Mat downscale(View<const std::uint16_t> frame, const RawLight& light) {
    constexpr int kCells = kFactor * kFactor / 4;
    // Gives the place of each channel in the cell, so the sums can be gathered without knowing the
    // pattern.
    const std::array<int, 4> at = bayer_positions(light.bayer);
    const auto black = [&](BayerChannel channel) { return light.black[static_cast<std::size_t>(at[channel])]; };
    const auto balance = [&](BayerChannel channel) {
        return static_cast<int>(light.balance[static_cast<std::size_t>(at[channel])] * 1024 + 0.5f);
    };
    // Black is subtracted from whole sums, so it counts once for each sample in them, and green
    // has two kinds.
    const int blacks[3] = {kCells * black(kRed), kCells * (black(kGreenOnRed) + black(kGreenOnBlue)),
                           kCells * black(kBlue)};
    const int red = balance(kRed), blue = balance(kBlue);
    // A whole number from 1 to 4096: 2.6 becomes 3.
    const int gain = static_cast<int>(std::clamp(light.gain, 1.0f, 4096.0f) + 0.5f);
    const int shift = light.depth - (kFactor == 4 ? 10 : 8); // brings the sum of a colour's samples to 12 bits
    // With factor 4 and 10-bit samples the shift is 0, and 1 << (shift - 1) would be undefined, so
    // that factor has fixed values.
    const int half = kFactor == 4 ? 0 : 1 << (shift - 1), half_green = kFactor == 4 ? 1 : 1 << shift;
    const ToneTable& tone = SelectToneCurve(kUsualTone);
    cv::Mat small = small_picture(frame, kFactor);
    parallel_rows(small.rows, kFactor * frame.width(), [&](int y) {
        std::uint8_t* out = small.ptr(y);
        for (int x = 0; x < small.cols; ++x) {
            int sums[4] = {};
            for (int i = 0; i < kFactor; i += 2) {
                const std::uint16_t* upper = frame.row(kFactor * y + i) + kFactor * x;
                const std::uint16_t* lower = frame.row(kFactor * y + i + 1) + kFactor * x;
                for (int j = 0; j < kFactor; j += 2) {
                    sums[0] += upper[j];
                    sums[1] += upper[j + 1];
                    sums[2] += lower[j];
                    sums[3] += lower[j + 1];
                }
            }
            // Red and blue are now in 12 bits. Their balance has 1024 as 1.0, so the later shift
            // by 12 also brings them to 10 bits: 400 with balance 2 gives 200. Green has twice the
            // samples and shifts by one more.
            const int r = (sums[at[kRed]] - blacks[0] + half) >> shift;
            const int g = (sums[at[kGreenOnRed]] + sums[at[kGreenOnBlue]] - blacks[1] + half_green) >> (shift + 1);
            const int b = (sums[at[kBlue]] - blacks[2] + half) >> shift;
            // Greens count four times as bright: in the dark, where it matters, they show the most.
            const int luma = 19235 * tone_of_level(tone, g * gain) +
                             9798 * tone_of_level(tone, ((red * r + 2048) >> 12) * gain) +
                             3736 * tone_of_level(tone, ((blue * b + 2048) >> 12) * gain);
            // The weights add up to about 2^15, so the shift by 21 divides the mixed tone by 64. A
            // tone of 16383 would round to 256, hence the limit.
            out[x] = static_cast<std::uint8_t>(std::min((luma + (1 << 20)) >> 21, 255));
        }
    });
    return small;
}

} // namespace

cv::Mat DownscaleRawBy2(View<const std::uint16_t> frame, const RawLight& light) {
    const std::array<int, 4> at = bayer_positions(light.bayer);
    // Positions 0 and 1 are the cell's first row, 2 and 3 its second. The smaller one is thus the
    // upper green, and the other less 2 is its column in the lower row.
    const int upper = std::min(at[kGreenOnRed], at[kGreenOnBlue]), lower = std::max(at[kGreenOnRed], at[kGreenOnBlue]);
    const int black = light.black[static_cast<std::size_t>(upper)] + light.black[static_cast<std::size_t>(lower)];
    // Brings the sum of two greens to 10 bits: 12-bit samples add up to 13 bits and shift by 3,
    // with 4 for rounding. The depth must be at least 10.
    const int half = 1 << (light.depth - 10), shift = light.depth - 9;
    const ToneTable& tone = SelectToneCurve(kUsualTone);
    cv::Mat small = small_picture(frame, 2);
    parallel_rows(small.rows, 2 * frame.width(), [&](int y) {
        const std::uint16_t *above = frame.row(2 * y) + upper, *below = frame.row(2 * y + 1) + lower - 2;
        std::uint8_t* out = small.ptr(y);
        for (int x = 0; x < small.cols; ++x) {
            const int level = (half - black + above[2 * x] + below[2 * x]) >> shift;
            out[x] = static_cast<std::uint8_t>(tone_of_level(tone, level) >> 6);
        }
    });
    return small;
}

cv::Mat DownscaleRawBy4(View<const std::uint16_t> frame, const RawLight& light) { return downscale<4>(frame, light); }
cv::Mat DownscaleRawBy8(View<const std::uint16_t> frame, const RawLight& light) { return downscale<8>(frame, light); }

} // namespace nyxe::vanto
