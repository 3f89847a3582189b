/*
 * Measures the mean light of groups of four by four samples, smooths these means and multiplies
 * the frame by the ratio of smoothed to measured. The constructor of Specks does all the
 * measuring, so even_out_specks only has to apply the gains, interpolated between group centres.
 */
#include "nyxa/denoise/specks.h"

#include <algorithm>
#include <cstdint>

#include "base/between.h"
#include "base/parallel.h"
#include "nyxa/denoise/noisy_areas.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kSide = 4; // samples of a group: a vector has those of two

class Specks {
public:
    Specks(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
        : cols_((denoised.width + kSide - 1) / kSide), rows_((denoised.height + kSide - 1) / kSide),
          light_(cols_, rows_), gains_(cols_, rows_) {
        parallel_each(rows_, [&](int y) {
            for (int x = 0; x < cols_; x += 2) measure_two(noisy.view(), denoised.view(), std::min(x, cols_ - 2), y);
            light_.end_row(y);
        });
        // Must come before calm_light, which replaces the values in light_: the measured means are
        // the divisors below. kBlack keeps them at 16 or more.
        gains_ = light_.value;
        constexpr float kFarthest = 0.5f; // deviations squared: fine textures differ by little more
        calm_light(light_, cols_, rows_, kFarthest);
        parallel_each(rows_, [&](int y) {
            for (int x = 0; x < cols_; ++x) gains_.row(y)[x] = light_.value.row(y)[x] / gains_.row(y)[x];
            // gains_of reads one group before the first, so the ends need their repeated values.
            gains_.end_row(y);
        });
    }

    // What the light of a row is multiplied by, for eight samples at a time.
    auto gains_of(int y) const {
        const auto [above, below, share] = Between(y, rows_ * kSide, rows_);
        // The pointers are copied into the lambda, which is used after this call has returned.
        // They point into gains_, so Specks has to outlive it.
        const auto gain = [upper = gains_.row(above), lower = gains_.row(below), down = share](int x) {
            return upper[x] + down * (lower[x] - upper[x]);
        };
        return [gain](int i) {
            // Four samples lie between two group centres, the first half a sample past the left
            // one: 0.5 / 4 = 0.125.
            constexpr Lanes8 kShares = {0.125f, 0.375f, 0.625f, 0.875f, 0.125f, 0.375f, 0.625f, 0.875f};
            const float a = gain(2 * i - 1), b = gain(2 * i), c = gain(2 * i + 1);
            const Lanes8 left = {a, a, a, a, b, b, b, b}, right = {b, b, b, b, c, c, c, c};
            return left + kShares * (right - left);
        };
    }

private:
    // The last groups reach back into those before them.
    void measure_two(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, int x, int y) {
        constexpr float kCount = kSide * kSide, kRounding = 0.1f;
        // A frame 18 wide has five groups; the last two are read from sample 10 instead of 12, so
        // the vector ends at 18. Frames need at least eight columns and four rows.
        const int left = std::min(x * kSide, denoised.width() - 2 * kSide);
        const int top = std::min(y * kSide, denoised.height() - kSide);
        Lanes8 sums = {}, squares = {};
        for (int line = top; line < top + kSide; ++line) {
            const Lanes8 samples = to_lanes(vld1q_u16(denoised.row(line) + left));
            const Lanes8 taken = to_lanes(vld1q_u16(noisy.row(line) + left)) - samples;
            sums += samples;
            squares += taken * taken;
        }
        const auto total = [](Lanes8 lanes, int from) {
            return lanes[from] + lanes[from + 1] + lanes[from + 2] + lanes[from + 3];
        };
        for (const int i : {0, 1}) {
            light_.value.row(y)[x + i] = total(sums, kSide * i) / kCount + kBlack;
            // Divided by 16 once for the variance of a sample and again for that of the mean. If 4
            // was taken from each sample, that is 256 / 256 + 0.1 = 1.1. The addend keeps apart()
            // from dividing by zero where nothing was taken.
            light_.noise.row(y)[x + i] = total(squares, kSide * i) / (kCount * kCount) + kRounding;
        }
    }

    int cols_;
    int rows_;
    NoisyAreas light_;
    NoisyAreas::Plane gains_;
};

} // namespace

void even_out_specks(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Specks specks(noisy, denoised);
    multiply_light(denoised, kSide / 2, [&](int y) { return specks.gains_of(y); });
}

} // namespace nyxe
