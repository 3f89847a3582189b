/*
 * Splits what the two greens record in 32 by 32 cells into the part they share and the part they
 * do not, wave by wave. A frame is described once by greens_of; each GreenPatch then reads its
 * cells, takes the mean off, fades the borders, transforms both greens in one go and adds up their
 * products by band. Which wave belongs to which band comes from a table that is built at first use
 * and shared by all patches. The bands hold sums, so a mean per wave needs a division by counts().
 */
#include "raw/green_patch.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include <opencv2/core.hpp>

#include "base/bayer.h"

namespace nyxe {

namespace {

constexpr int kPatch = GreenPatch::kSide;
constexpr int kLengths = 4;
constexpr int kDirections = 4;
constexpr int kBands = GreenPatch::kBands;
static_assert(kBands == kLengths * kDirections);

// The waves of a patch by length and direction. Of each pair that differs only in its sign there is one.
struct WaveTable {
    struct Wave {
        // x is wrapped to a column of the transform, so -3 is stored as 29; y is never negative.
        int x, y, band;
        float cosine, sine; // of the way between the two greens
    };
    std::vector<Wave> waves;
    GreenPatch::Bands counts{};
    GreenPatch::Bands fineness{};
    std::array<float, kPatch> window;

    WaveTable() {
        constexpr double kPi = std::numbers::pi;
        constexpr double kSlowest = 1.5, kFinest = kPatch / 2; // periods a patch; slower ones hardly suffer from blur
        for (int y = 0; y < kPatch / 2; ++y)
            for (int x = -kPatch / 2 + 1; x < kPatch / 2; ++x) {
                const double periods = std::hypot(x, y);
                if ((y == 0 && x < 0) || periods < kSlowest || periods >= kFinest) continue;
                // Waves of 16 periods or more are skipped above, so the length stays below 4. For
                // x = 6, y = 8 there are 10 periods: 8.5 / 14.5 * 4 gives length 2, 53 degrees
                // give direction 1, and the band is 2 * 4 + 1 = 9.
                const int length = static_cast<int>((periods - kSlowest) / (kFinest - kSlowest) * kLengths);
                // Angles near 180 degrees round to 4 and fold back to 0, since they run almost
                // like those near 0.
                const int direction = static_cast<int>(std::atan2(y, x) / kPi * kDirections + 0.5) % kDirections;
                const int band = length * kDirections + direction;
                const double way = kPi * (x + y) / kPatch; // half a cell to the right and down
                waves.push_back({(x + kPatch) % kPatch, y, band, static_cast<float>(std::cos(way)),
                                 static_cast<float>(std::sin(way))});
                counts[static_cast<std::size_t>(band)] += 1;
                fineness[static_cast<std::size_t>(band)] += periods / kFinest;
            }
        for (std::size_t band = 0; band < kBands; ++band) fineness[band] /= counts[band];
        // The transform takes the patch as repeating: without the fading, a jump from one border
        // to the other would look like waves.
        for (std::size_t i = 0; i < kPatch; ++i)
            window[i] = static_cast<float>(std::pow(std::sin(kPi * (static_cast<double>(i) + 0.5) / kPatch), 2));
    }
};

const WaveTable& table() {
    // Built once even if several threads ask at the same time, and only read afterwards.
    static const WaveTable table;
    return table;
}

} // namespace

GreenSamples greens_of(const _tag_RAWImage& frame) {
    const std::array<int, 4> at = bayer_positions(frame.bayer);
    // The greens lie diagonally in a cell, so the smaller position is in its first row and equals
    // the column, 0 or 1. Samples are read as signed and have to stay below 32768.
    return {{reinterpret_cast<const std::int16_t*>(frame.data), frame.width, frame.height, frame.step},
            std::min(at[kGreenOnRed], at[kGreenOnBlue]),
            static_cast<int>(frame.black_level[at[kGreenOnRed]]),
            (1 << frame.depth) - 1};
}

const GreenPatch::Bands& GreenPatch::counts() { return table().counts; }
const GreenPatch::Bands& GreenPatch::fineness() { return table().fineness; }

GreenPatch::GreenPatch(const GreenSamples& greens, const cv::Point& at) {
    const WaveTable& known = table();
    // With black 64 and white 1023 the limit is 927. A brighter sample only sets the flag; the
    // bands are filled all the same.
    const auto white = static_cast<int>(0.9 * (greens.white - greens.black)) + greens.black;
    cv::Mat_<cv::Vec2f> cells(kPatch, kPatch);
    int brightest = 0;
    cv::Vec2f sums;
    for (int y = 0; y < kPatch; ++y) {
        const std::int16_t* upper = greens.frame.row(2 * (at.y + y)) + 2 * at.x + greens.first;
        // Always one column right of the upper green, which the table's half cell relies on. If
        // `first` is 1, the last sample read is in column 2 * at.x + 64, just right of the patch,
        // and the frame must still have it.
        const std::int16_t* lower = greens.frame.row(2 * (at.y + y) + 1) + 2 * at.x + greens.first + 1;
        for (int x = 0; x < kPatch; ++x) {
            brightest = std::max<int>({brightest, upper[2 * x], lower[2 * x]});
            cells(y, x) = cv::Vec2f(upper[2 * x], lower[2 * x]);
            sums += cells(y, x);
        }
    }
    clipped = brightest > white;
    const cv::Vec2f mean = sums / (kPatch * kPatch);
    light = (mean[0] + mean[1]) / 2 - static_cast<float>(greens.black);
    for (int y = 0; y < kPatch; ++y)
        for (int x = 0; x < kPatch; ++x)
            cells(y, x) = (cells(y, x) - mean) *
                          (known.window[static_cast<std::size_t>(y)] * known.window[static_cast<std::size_t>(x)]);

    // Both greens at once, as the real and the imaginary part: a wave and its opposite tell them apart.
    cv::dft(cells, cells);
    for (const WaveTable::Wave& wave : known.waves) {
        const cv::Vec2f& a = cells(wave.y, wave.x);
        const cv::Vec2f& b = cells((kPatch - wave.y) % kPatch, (kPatch - wave.x) % kPatch);
        const float all = a.dot(a), opposite = b.dot(b);
        // With U and L as the transforms of the upper and lower green, a is U + iL and b is the
        // conjugate of U - iL. So the first term holds the real part of U times the conjugate of
        // L, the second its imaginary part, and cosine and sine undo the shift between the greens.
        // Chance can make the result negative.
        const float common = wave.cosine * (a[1] * b[0] + a[0] * b[1]) / 2 - wave.sine * (all - opposite) / 4;
        const auto band = static_cast<std::size_t>(wave.band);
        structure[band] += common;
        // A quarter of both strengths is the mean strength of one green, scene and noise together.
        noise[band] += (all + opposite) / 4 - common;
    }
}

} // namespace nyxe
