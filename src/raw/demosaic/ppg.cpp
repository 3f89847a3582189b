// Patterned pixel grouping: greens are interpolated along the direction in which the picture changes less, red and blue
// follow the greens.
#include <algorithm>
#include <cstdlib>

#include "base/parallel.h"
#include "raw/demosaic/mosaic.h"

namespace nyxe::raw {

namespace {

// The gradients of the greens reach three samples far.
constexpr int kBorder = 3;

// In `fill_opposites` the value is still twice the estimate, so that halving comes last.
struct Guess {
    int value;
    int change; // of the picture along the direction
};

// The green of the sample at `raw`, from those at distances of `d`.
Guess guess_green(const std::uint16_t* raw, std::ptrdiff_t d) {
    const int before = raw[-d], here = raw[0], after = raw[d];
    // The mean of both greens plus a quarter of the sample's second difference. Greens of 100 and
    // 120 around 200, with 180 two places away on both sides, give (420 - 180) / 2 = 120.
    const int value = (before + here + after - (raw[-2 * d] + raw[2 * d]) / 2) >> 1;
    // Compares only samples of like colour, so that a strong tint does not pass for an edge.
    const int change = 3 * (std::abs(raw[-2 * d] - here) + std::abs(raw[2 * d] - here) + std::abs(before - after)) +
                       2 * (std::abs(raw[3 * d] - after) + std::abs(raw[-3 * d] - before));
    return {std::clamp(value, std::min(before, after), std::max(before, after)), change};
}

void fill_greens(const Mosaic& mosaic, cv::Mat& rgb) {
    parallel_rows(std::max(mosaic.height() - 2 * kBorder, 0), mosaic.width(), [&](int inner) {
        const int y = inner + kBorder;
        auto* out = rgb.ptr<cv::Vec3w>(y);
        for (int x = mosaic.first_coloured(kBorder, y); x < mosaic.width() - kBorder; x += 2) {
            const std::uint16_t* raw = mosaic.row(y) + x;
            const Guess along = guess_green(raw, 1), down = guess_green(raw, mosaic.pitch());
            // Guesses read the frame and not `rgb`, so rows can be filled in any order.
            out[x][kG] = static_cast<std::uint16_t>(along.change <= down.change ? along.value : down.value);
        }
    });
}

// Red and blue at green samples.
void fill_at_greens(const Mosaic& mosaic, cv::Mat& rgb) {
    const auto pitch = static_cast<std::ptrdiff_t>(rgb.step / sizeof(cv::Vec3w));
    parallel_rows(std::max(mosaic.height() - 2, 0), mosaic.width(), [&](int inner) {
        const int y = inner + 1;
        // Needs the greens of the neighbours, from `fill_greens` or the border. It writes to green
        // samples only and reads red and blue ones, so parallel rows do not disturb each other.
        for (int x = mosaic.first_green(1, y); x < mosaic.width() - 1; x += 2) {
            cv::Vec3w* pixel = rgb.ptr<cv::Vec3w>(y) + x;
            const int beside = mosaic.colour(x + 1, y);
            const auto follow = [&](std::ptrdiff_t d, int colour) {
                const cv::Vec3w &a = pixel[-d], &b = pixel[d];
                // The pixel's green plus the mean excess of the two neighbours over theirs; `clip`
                // catches results outside 16 bits.
                pixel[0][colour] = clip((a[colour] + b[colour] + 2 * pixel[0][kG] - a[kG] - b[kG]) >> 1);
            };
            follow(1, beside);
            follow(pitch, 2 - beside);
        }
    });
}

// Blue at red samples and red at blue ones, along the diagonal that changes less.
void fill_opposites(const Mosaic& mosaic, cv::Mat& rgb) {
    const auto pitch = static_cast<std::ptrdiff_t>(rgb.step / sizeof(cv::Vec3w));
    parallel_rows(std::max(mosaic.height() - 2, 0), mosaic.width(), [&](int inner) {
        const int y = inner + 1;
        for (int x = mosaic.first_coloured(1, y); x < mosaic.width() - 1; x += 2) {
            cv::Vec3w* pixel = rgb.ptr<cv::Vec3w>(y) + x;
            const int missing = 2 - mosaic.colour(x, y);
            const auto look = [&](std::ptrdiff_t d) {
                const cv::Vec3w &a = pixel[-d], &b = pixel[d];
                const int green = pixel[0][kG];
                return Guess{a[missing] + b[missing] + 2 * green - a[kG] - b[kG],
                             std::abs(a[missing] - b[missing]) + std::abs(a[kG] - green) + std::abs(b[kG] - green)};
            };
            // Steps of a row plus or minus one pixel: from upper left to lower right, and from
            // upper right to lower left.
            const Guess falling = look(pitch + 1), rising = look(pitch - 1);
            // Both values are doubled, so one is halved and a sum of two is quartered: 400 and 440
            // with equal changes give 210.
            pixel[0][missing] = falling.change == rising.change
                                    ? clip((falling.value + rising.value) >> 2)
                                    : clip((falling.change < rising.change ? falling : rising).value >> 1);
        }
    });
}

} // namespace

// The border comes first because the later passes start one pixel from the edge and read the
// greens there. They then replace its means for red and blue, except in the outermost pixels.
void PPG_Demosaic(const Mosaic& mosaic, cv::Mat& rgb) {
    border_interpolate(mosaic, kBorder, Mean::kRounded, rgb);
    fill_greens(mosaic, rgb);
    fill_at_greens(mosaic, rgb);
    fill_opposites(mosaic, rgb);
}

} // namespace nyxe::raw
